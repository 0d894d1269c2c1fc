/*
 * Runs the machines store, and the function that shapes what a save sends, against answers kept by
 * method name. Each test starts from a fresh store and a full table of answers, then replaces
 * single entries with a failure, another value or a promise that it settles itself. What the state
 * holds afterwards, or the argument the server was given, is the outcome that is checked. The
 * order in which answers arrive matters in several tests.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { act, commit, stateOf } from '../../platform/browser.ts'
import { Failure } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import { machineChange } from './machineChange.ts'
import machinesStore from './machinesStore.ts'

/**
 * Hoisted, because the factory of vi.mock runs before the ordinary constants of the module exist.
 */
const route = vi.hoisted(() => ({ name: 'machines' }))
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  ...(await import('../../platform/store/browser/store.ts')),
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
  currentRoute: () => route,
}))

/**
 * A short real wait for the requests that go on after an action has resolved.
 */
const settled = () => new Promise(resolve => setTimeout(resolve, 5))

let answers: Record<string, unknown>
/**
 * Holds the last argument of each method and is not emptied between tests, so a test should read
 * only what it has just caused to be sent.
 */
const sent: Record<string, unknown> = {}
const work = (activity_type: string, sums: object) => ({ _id: { machine_id: 'zetor', activity_type }, ...sums })

beforeEach(() => {
  freshStores({ machinesStore })
  route.name = 'machines'
  vi.spyOn(console, 'error').mockImplementation(() => {})
  answers = {
    Kelmora_Machines_GetAllMachines: [
      { _id: 'zetor', name: 'Zetor' },
      { _id: 'fendt', name: 'Fendt' },
    ],
    Kelmora_MImplements_GetAllImplements: [],
    Orvana_Users_InCompany: [{ _id: 'eva', emails: [{ address: 'eva@farma.cz' }] }],
    Orvana_UserActivities_GetActivities: [],
    Orvana_User_Me: { _id: 'eva' },
    Orvana_Activities_GetStatisticsForMachines: [
      work('sowing', { totalCoveredArea: 4, totalCroppedCoveredArea: 3, totalFullArea: 5, totalDuration: 7 }),
      work('transport', { totalCoveredArea: 9, totalCroppedCoveredArea: 9, totalFullArea: 9, totalDuration: 9 }),
    ],
    Orvana_Activities_GetDistanceStatisticsForMachines: [
      work('sowing', { totalDistance: 2000 }),
      work('transport', { totalDistance: 500 }),
    ],
    Kelmora_Activities_GetMachinesTimeline: [{ _id: 'a', machine_id: 'zetor' }],
  }
  // The argument is stored even when the answer is an Error. A promise in the table is awaited,
  // which lets a test hold one answer back while the others arrive.
  setRoad(async ({ name }, [argument]) => {
    const answer = answers[name]
    sent[name] = argument
    if (answer instanceof Error) throw answer
    return answer instanceof Promise ? await answer : answer
  })
})

test('sums that come before the machines wait for them', async () => {
  // The empty function only gives the variable a type and a value; the promise below puts its own
  // resolve in its place at once.
  let machinesCome = (_: unknown) => {}
  const machines = answers['Kelmora_Machines_GetAllMachines']
  answers['Kelmora_Machines_GetAllMachines'] = new Promise(resolve => (machinesCome = resolve))
  const loaded = act('machinesStore/fetchData')
  // The statistics and the timeline get time to arrive while the machines are still held back.
  // Without this wait the order under test would not come about.
  await settled()
  machinesCome(machines)
  await loaded
  await settled()
  const { items, drivers, fetchingData, fetchingStatistics, fetchingTimeline } = stateOf('machinesStore')
  // The distance is 2000 of sowing and 500 of transport, while the area is 4 and not 13, as a
  // drive works no land. A machine without any rows still gets zeros and empty lists, so the table
  // has something to show and sort.
  expect(items).toMatchObject([
    {
      _id: 'zetor',
      totalTransportDistance: 500,
      totalActivityDistance: 2000,
      totalDistance: 2500,
      totalCoveredArea: 4,
      totalCroppedCoveredArea: 3,
      totalFullArea: 5,
      totalDuration: 7,
      activities: [{ _id: 'a' }],
    },
    { _id: 'fendt', totalDistance: 0, statistics: {}, activities: [] },
  ])
  // The user has no name in the answer, so the address stands for it.
  expect(drivers).toEqual([{ _id: 'eva', name: 'eva@farma.cz' }])
  expect([fetchingData, fetchingStatistics, fetchingTimeline]).toEqual([false, false, false])
})

test('an attribute of machines narrows the list, not the work that is counted', async () => {
  // The whole filters object is written at once, so the others are copied to leave them as they
  // were.
  const value = { ...stateOf('machinesStore').filters, customAttributes: { colour: ['red'] } }
  commit('machinesStore/updateField', { path: 'filters', value })
  await act('machinesStore/fetchStatistics')
  expect(sent['Orvana_Activities_GetStatisticsForMachines']).not.toHaveProperty('customAttributes')
})

test('a reload keeps what is shown of the work until the newer sums are here', async () => {
  await act('machinesStore/fetchData')
  await settled()
  // Only the statistics fail the second time; the machines load again, and their new records must
  // take over the sums of the first load.
  answers['Orvana_Activities_GetStatisticsForMachines'] = new Failure(500, 'away')
  await act('machinesStore/fetchData')
  await settled()
  expect(stateOf('machinesStore').items[0]).toMatchObject({ totalDistance: 2500, totalCoveredArea: 4 })
})

test('machines stay in sight when the link fails, but not once they may no longer be seen', async () => {
  await act('machinesStore/fetchData')
  // Both cases run on one store, so their order matters: the failed link has to leave the two
  // machines there for the refusal to remove. Loading ends in either case.
  for (const [failure, left] of [
    [new Failure(500, 'away'), 2],
    [new Failure(601, 'common.unauthorized'), 0],
  ] as const) {
    answers['Kelmora_Machines_GetAllMachines'] = failure
    await act('machinesStore/fetchData')
    expect(stateOf('machinesStore')).toMatchObject({ failure, fetchingData: false })
    expect(stateOf('machinesStore').items).toHaveLength(left)
  }
})

test('a page that stays open over midnight asks for the new yesterday', async () => {
  // Only Date is faked, so real timeouts and promises go on working. Months count from 0, which
  // makes 4 May: on the 6th at seven in the morning, yesterday begins at midnight of the 5th.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 4, 4, 12) })
  vi.setSystemTime(new Date(2026, 4, 6, 7))
  await act('machinesStore/fetchStatistics')
  vi.useRealTimers()
  expect(sent['Orvana_Activities_GetStatisticsForMachines']).toMatchObject({ dateFrom: new Date(2026, 4, 5) })
  // The defaults move along with the request; left behind, they would no longer match the filter
  // in use.
  expect(stateOf('machinesStore').defaultFilters.dateFrom).toEqual(new Date(2026, 4, 5))
})

test('a new machine is named, so that its page can be opened; of a refused one it is said why', async () => {
  const refusal = new Failure(601, 'common.unauthorized')
  answers['Kelmora_Machines_SubmitMachine'] = refusal
  expect(await act('machinesStore/submitItem', { name: 'Zetor' })).toBe(false)
  expect(stateOf('machinesStore').refusal).toEqual(refusal)
  // The server answers with the id of the new machine, and the action hands it on in place of a
  // plain true.
  answers['Kelmora_Machines_SubmitMachine'] = 'new'
  expect(await act('machinesStore/submitItem', { name: 'Zetor' })).toBe('new')
})

// Each row has a name, the edited item and what is to be sent of it. The text 12.7 is cut to 12,
// not rounded, and a word that is no number is left out, so the stored value stays. An emptied
// number goes as null, whereas an emptied detection falls back to soft.
test.each([
  [
    'what a new machine lacks',
    {},
    { default_implement_id: '', default_implement_type: 'soft', default_driver_type: 'soft' },
  ],
  ['changed fields alone', { _id: 'a', name: 'Zetor' }, { _id: 'a', name: 'Zetor' }],
  ['a date that was emptied', { _id: 'a', inspection_due_date: '' }, { _id: 'a', inspection_due_date: null }],
  [
    'numbers that were emptied',
    { _id: 'a', track_arrow_spacing: '', scout_min_activity_time: null },
    { _id: 'a', track_arrow_spacing: null, scout_min_activity_time: null },
  ],
  ['no number that is none', { _id: 'a', scout_min_activity_time: 'brzy' }, { _id: 'a' }],
  ['numbers as texts', { _id: 'a', track_arrow_spacing: '12.7' }, { _id: 'a', track_arrow_spacing: 12 }],
  ['an emptied detection', { _id: 'a', default_implement_type: '' }, { _id: 'a', default_implement_type: 'soft' }],
])('a save sends %s', (_, edited, expected) => {
  // A new machine may be sent more than the fields listed in its row. For an existing one the
  // match must be exact, since an extra field would overwrite something that nobody edited.
  expect(machineChange(edited)).toMatchObject(expected)
  if ('_id' in edited) expect(machineChange(edited)).toEqual(expected)
})
