/*
 * Runs the implements store against a server made of a table of answers by method name. Before
 * each test the store, the route and the answers are set afresh, and each call is noted with its
 * argument, so a test can check both what the state holds and what was asked. To change the
 * server's behaviour, a test overwrites an entry of the answers before it dispatches an action.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { act, stateOf } from '../../platform/browser.ts'
import { Failure } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import implementsStore from './implementsStore.ts'

/**
 * vi.mock is lifted above the imports, so whatever its factory uses has to be hoisted with it.
 */
const go = vi.hoisted(() => vi.fn())
const route = vi.hoisted(() => ({ name: 'implements', params: {} as { id?: string } }))
// The real store parts are put together one by one, and only the routing is replaced, so no router
// is needed.
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  ...(await import('../../platform/store/browser/store.ts')),
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
  currentRoute: () => route,
  pathFor: (name: string) => name,
  // Moves the route as well as noting the call, so code that looks at the current page afterwards
  // sees the new one.
  goInstead: (name: string) => {
    route.name = name
    go(name)
  },
}))

/**
 * Gives requests that an action started without awaiting them 5 ms to reach the state.
 */
const settled = () => new Promise(resolve => setTimeout(resolve, 5))

let answers: Record<string, unknown>
let sent: [string, unknown][]
/**
 * Arguments of the calls of one method, in the order they were sent; an empty list means that it
 * was never asked.
 */
const asked = (name: string) => sent.filter(([called]) => called === name).map(([, argument]) => argument)
const TIMELINE = 'Kelmora_Activities_GetImplementsTimeline'

const work = (_id: string, activity_type: string, from: string, to: string, more: object = {}) => ({
  _id,
  activity_type,
  from_date: new Date(`2026-05-04T${from}`),
  to_date: new Date(`2026-05-04T${to}`),
  implements: ['plough'],
  ...more,
})
const did = (id: string, activity_type: string, sums: object) => ({ _id: { implements: id, activity_type }, ...sums })

beforeEach(() => {
  freshStores({ implementsStore })
  route.name = 'implements'
  go.mockClear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  sent = []
  answers = {
    Kelmora_MImplements_GetAllImplements: [
      { _id: 'plough', name: 'Pluh' },
      { _id: 'roller', name: 'Válce' },
    ],
    Kelmora_Machines_GetAllMachines: [
      { _id: 'zetor', name: 'Zetor', tracker_id: 'T1' },
      { _id: 'avia', name: 'Avia', tracker_id: '' },
    ],
    Orvana_User_Me: { _id: 'eva' },
    [TIMELINE]: [
      work('b', 'transport', '12:00', '13:00'),
      work('a', 'tilling_2', '08:00', '10:30', { implements: ['plough', 'roller'] }),
    ],
    Orvana_Activities_GetStatisticsForImplements: [
      did('plough', 'transport', { totalCoveredArea: 9, totalDuration: 1, totalDistance: 9000 }),
      did('plough', 'tilling_2', { totalCoveredArea: 3.5, totalDuration: 9 }),
      did('roller', 'tilling_2', { totalCoveredArea: 3.5, totalDuration: 9 }),
    ],
  }
  // The call is noted before it is answered, so refused calls count too. An Error in the table is
  // thrown as the server's failure, and a name without an entry answers undefined.
  setRoad(async ({ name }, [argument]) => {
    sent.push([name, argument])
    const answer = answers[name]
    if (answer instanceof Error) throw answer
    return answer
  })
})

test('implements come with what they did, and a drive works no land', async () => {
  await act('implementsStore/fetchData')
  await settled()
  const { items, onlineMachines, timelineActivitiesCount, fetchingData, fetchingStatistics, fetchingTimeline } =
    stateOf('implementsStore')
  const ploughed = { totalCoveredArea: 3.5, totalDuration: 9 }
  // The plough has 3.5 hectares, not 12.5: the 9 of its transport stay out of the sum but remain
  // in the statistics. Its activities keep the order of the answer, and the work done with both
  // implements stands under each of them.
  expect(items).toMatchObject([
    {
      _id: 'plough',
      ...ploughed,
      activities: [{ _id: 'b' }, { _id: 'a' }],
      statistics: { tilling_2: ploughed, transport: { totalDistance: 9000, totalCoveredArea: 9 } },
    },
    { _id: 'roller', ...ploughed, activities: [{ _id: 'a' }] },
  ])
  // The other machine has an empty tracker_id, so it cannot see a chip.
  expect(onlineMachines).toEqual(['zetor'])
  // Two works, though three are listed under the implements: a shared one counts once.
  expect(timelineActivitiesCount).toBe(2)
  expect([fetchingData, fetchingStatistics, fetchingTimeline]).toEqual([false, false, false])
})

test('a farm without implements asks for no work, which would be that of the whole farm', async () => {
  answers['Kelmora_MImplements_GetAllImplements'] = []
  await act('implementsStore/fetchData')
  await settled()
  expect(asked(TIMELINE)).toEqual([])
})

test('a reload keeps what is shown of the work, but nothing that was emptied in a record', async () => {
  answers['Kelmora_MImplements_GetAllImplements'] = [{ _id: 'plough', name: 'Pluh', width: 3 }]
  await act('implementsStore/fetchData')
  await settled()
  // The second record has no width at all, so merging it over the old one would leave the 3
  // standing.
  answers['Kelmora_MImplements_GetAllImplements'] = [{ _id: 'plough', name: 'Pluh' }]
  // With the statistics failing, the 3.5 checked below can only come from the first load.
  answers['Orvana_Activities_GetStatisticsForImplements'] = new Failure(500, 'away')
  await act('implementsStore/fetchData')
  await settled()
  const [plough] = stateOf('implementsStore').items
  expect(plough).toMatchObject({ totalCoveredArea: 3.5 })
  expect(plough).not.toHaveProperty('width')
})

test.each([
  ['submitItem', { name: 'Brány', activity_type: 'tilling_5' }, 'Orvana_MImplements_Submit'],
  ['deleteItem', 'plough', 'Orvana_MImplements_Remove'],
  ['createBasicSet', undefined, 'Orvana_MImplements_CreateDefaultSet'],
] as const)('%s tells its outcome, and reloads the list only when it is done', async (action, payload, method) => {
  // The same action runs twice, first refused and then accepted. The calls are not cleared in
  // between, so a single request for the list shows that the refusal caused none.
  const list = 'Kelmora_MImplements_GetAllImplements'
  const refusal = new Failure(601, 'common.unauthorized')
  answers[method] = refusal
  expect(await act(`implementsStore/${action}`, payload as never)).toBe(false)
  expect(stateOf('implementsStore')).toMatchObject({ refusal, changingOrder: false })
  expect(asked(list)).toHaveLength(0)
  answers[method] = 'done'
  expect(await act(`implementsStore/${action}`, payload as never)).toBe(true)
  expect(asked(list)).toHaveLength(1)
})

test('whoever deletes an implement on its page comes back to the list, unless he reads of another by then', async () => {
  // The order of the cases matters, because the calls of go add up over the loop: the page of the
  // roller must leave none before that of the plough leaves one. The route is set anew in each
  // pass, as going to the list changes its name.
  for (const [id, left] of [
    ['roller', []],
    ['plough', [['implements']]],
  ] as const) {
    Object.assign(route, { name: 'implements.edit', params: { id } })
    await act('implementsStore/deleteItem', 'plough')
    expect(go.mock.calls).toEqual(left)
  }
})

test('whoever thinks better of a deletion leaves no complaint', async () => {
  // A cancelled call still ends in false like a refusal, but nothing is written to the console.
  answers['Orvana_MImplements_Remove'] = new Failure('link.cancelled', 'shell.connection.notSent')
  expect(await act('implementsStore/deleteItem', 'plough')).toBe(false)
  expect(console.error).not.toHaveBeenCalled()
})
