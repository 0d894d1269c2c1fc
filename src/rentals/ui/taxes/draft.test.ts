// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { TaxDraftsApi } from '../../data/taxDrafts.ts'
import { useTaxDraft } from './draft.ts'

const keep = vi.spyOn(TaxDraftsApi.keep, 'call')
const drop = vi.spyOn(TaxDraftsApi.drop, 'call')
beforeEach(() => {
  vi.useFakeTimers()
  // The reset forgets earlier calls, so counts start from zero in each test; the answer is set
  // after it, since a reset would wipe it.
  keep.mockReset().mockResolvedValue(undefined)
  drop.mockReset().mockResolvedValue(undefined)
})
afterEach(() => vi.useRealTimers())

const nothing = { head: {}, parcels: {}, buildings: {}, areas: {} }
/**
 * The scope gives onScopeDispose something to register with, and stopping it stands for leaving
 * the page.
 */
function begin(mayKeep = true) {
  const scope = effectScope()
  const opened = { taxPeriod: 2026, isStored: false, places: [], ...nothing }
  return { scope, draft: scope.run(() => useTaxDraft(opened, () => mayKeep))! }
}
const sent = () => keep.mock.calls.map(([{ head, parcels }]) => [head, parcels])
/**
 * Longer than the 500 ms the draft waits; the async form also lets the promises of the sending
 * settle.
 */
const pause = () => vi.advanceTimersByTimeAsync(600)

test('what is typed in one go is kept in one go', async () => {
  const { draft } = begin()
  draft.changeHead({ phone: '6' })
  draft.changeHead({ phone: '60' })
  draft.change('parcels', { _id: 'p', builtArea: 20 }, { builtArea: null })
  // 500 equals the record, so no typed value remains and the field goes by its name in asRecorded,
  // while 20 against null goes as a value.
  draft.change('parcels', { _id: 'p', overlay_area: 500 }, { overlay_area: 500 })
  // Saving shows from the first change, before any request, because a running timer already counts
  // as unsent.
  expect([draft.isSaving.value, keep.mock.calls.length]).toEqual([true, 0])
  await pause()
  expect(sent()).toEqual([[{ phone: '60' }, [{ _id: 'p', builtArea: 20, asRecorded: ['overlay_area'] }]]])
  expect([draft.isSaving.value, draft.state.isStored]).toEqual([false, true])
})

test('what could not be kept goes with the next change, unless that is newer', async () => {
  const { draft } = begin()
  keep.mockRejectedValueOnce(new Error('plný disk'))
  draft.changeHead({ phone: '1', email: 'a@b.cz' })
  await pause()
  expect([!!draft.state.failure, draft.state.isStored]).toEqual([true, false])
  draft.changeHead({ phone: '2' })
  await pause()
  // The phone that failed as 1 gives way to 2, while the email, untouched since, is sent again.
  expect(sent().at(-1)).toEqual([{ phone: '2', email: 'a@b.cz' }, []])
  expect(draft.state.failure).toBe('')
})

test('what another device types is shown, under what was typed here since', async () => {
  const { draft } = begin()
  draft.change('parcels', { _id: 'p', builtArea: 20 })
  await pause()
  draft.change('parcels', { _id: 'p', builtArea: 30 })
  // 30 is still waiting here, so it is laid over the kept 20; overlay_area comes from the server
  // alone, so it is shown but not sent back below.
  draft.follow({ ...nothing, parcels: { p: { _id: 'p', builtArea: 20, overlay_area: 500 } } })
  expect(draft.typed.value.parcels).toEqual({ p: { _id: 'p', builtArea: 30, overlay_area: 500 } })
  await pause()
  expect(sent().at(-1)).toEqual([{}, [{ _id: 'p', builtArea: 30 }]])
})

test.each<[string, boolean, (draft: ReturnType<typeof begin>) => unknown, number]>([
  ['leaving the page keeps it at once', true, ({ scope }) => scope.stop(), 1],
  ['throwing it away keeps nothing', true, ({ draft }) => draft.drop(), 0],
  ['whoever may only look keeps nothing', false, ({ scope }) => scope.stop(), 0],
])('%s', async (_, mayKeep, end, times) => {
  const begun = begin(mayKeep)
  begun.draft.changeHead({ phone: '1' })
  await end(begun)
  expect(keep).toHaveBeenCalledTimes(times)
  // A timer left running would fire within this pause and raise the count.
  await pause()
  expect(keep).toHaveBeenCalledTimes(times)
})
