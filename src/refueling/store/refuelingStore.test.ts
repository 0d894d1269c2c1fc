/*
 * Tests the list of fillings in the browser's store without a server: `setRoad` leads each method
 * call to a function in `answers`, looked up by name. Stores and answers are made anew before each
 * test, which then replaces the answers it cares about, runs an action and looks at the state.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { Failure } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { act, commit, stateOf } from '../../platform/store/browser/modules.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import refuelingStore, { lastMonth, type RefuelingState } from './refuelingStore.ts'

// Vitest lifts this above the imports, so the store already gets these three modules in place of
// the whole platform.
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
}))

// Where the month before is shorter, its last day is taken: 31 March goes back to 28 February.
test.each([
  ['2026-05-15', '2026-04-15'],
  ['2026-03-31', '2026-02-28'],
  ['2026-01-31', '2025-12-31'],
])('on %s the list begins with %s', (today, from) => {
  expect(lastMonth(new Date(`${today}T12:00:00`))).toEqual({ dateFrom: from, dateTo: today })
})

const FILTER = 'Orvana_Refueling_FilterRefueling'
let answers: Record<string, (argument: { filter: RefuelingState['filters'] }) => unknown>
beforeEach(() => {
  freshStores({ refuelingStore })
  answers = { [FILTER]: () => [], Kelmora_Machines_GetAllMachines: () => [{ _id: 'zetor', name: 'Zetor' }] }
  // Reads `answers` at the time of the call, so a test can replace it later; a method without an
  // answer gives an empty list.
  setRoad(async ({ name }, [argument]) => answers[name]?.(argument as never) ?? [])
})

test.each([
  ['Nafta', ['Nafta']],
  ['', []],
])('a farm whose diesel is called "%s" begins with the fuels %j', async (name, fuels) => {
  const asked = vi.fn(() => [{ _id: '1' }])
  answers = { ...answers, Orvana_Refueling_GetDieselName: () => name, [FILTER]: asked }
  await act('refuelingStore/fetchData')
  expect(asked).toHaveBeenCalledWith({ filter: expect.objectContaining({ fuel_types: fuels, show_only_paired: true }) })
  expect(stateOf('refuelingStore')).toMatchObject({
    refueling: [{ _id: '1' }],
    fetchingData: false,
    filters: { fuel_types: fuels },
    filtersItems: { machinesItems: [{ text: 'Zetor', value: 'zetor' }] },
  })
})

test('a late answer replaces no newer one', async () => {
  const waiting: ((found: unknown) => void)[] = []
  answers[FILTER] = () => new Promise(resolve => waiting.push(resolve))
  // While only paired fillings are shown, the store also asks for the others to count them, as the
  // next test shows. Those requests would get mixed up in `waiting`.
  commit('refuelingStore/write', { filters: { ...stateOf('refuelingStore').filters, show_only_paired: false } })
  const both = [act('refuelingStore/fetchRefueling'), act('refuelingStore/fetchRefueling')]
  await vi.waitFor(() => expect(waiting).toHaveLength(2))
  // The second request is answered first. When the first one's answer comes after it, the list
  // must keep the newer filling.
  waiting[1]!([{ _id: 'newer' }])
  await both[1]
  waiting[0]!([{ _id: 'older' }])
  await Promise.all(both)
  expect(stateOf('refuelingStore')).toMatchObject({ refueling: [{ _id: 'newer' }], fetchingData: false })
})

test('fillings without a machine are counted, though the list begins without them', async () => {
  const unknown = { fuel_distribution_error: 'missing_machine' }
  // Two lack a machine; the reverted one carries no such error, so `waiting` is 2 and not 3.
  const all = [{ _id: '1' }, { _id: '2', ...unknown }, { _id: '3', ...unknown }, { _id: '4', status: 'reverted' }]
  answers[FILTER] = ({ filter }) => (filter.show_only_paired ? all.slice(0, 1) : all)
  await act('refuelingStore/fetchRefueling')
  await vi.waitFor(() => expect(stateOf('refuelingStore')).toMatchObject({ refueling: [{ _id: '1' }], waiting: 2 }))
})

test('what fails leaves no former fillings under new filters, and says why', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  answers[FILTER] = () => [{ _id: '1' }]
  await act('refuelingStore/fetchRefueling')
  answers[FILTER] = () => {
    throw new Failure(601, 'common.unauthorized')
  }
  // The list still holds filling 1 from the fetch before, so an empty list shows that the failure
  // cleared it.
  await act('refuelingStore/fetchRefueling')
  expect(stateOf('refuelingStore')).toMatchObject({ refueling: [], fetchingData: false, failure: { error: 601 } })
})
