/*
 * Checks what the lists, counts, timelines and tables of works answer, against one test server
 * whose records are shared by all the tests. Most questions go through a client's call or follow,
 * as Jana or as a colleague with narrower roles; others run directly in the server's process
 * through asJana. Expected answers name works by _id, so they depend on the works inserted at the
 * start and on what earlier tests have removed. Some tests leave records behind, such as the
 * irrigating works, so the order of the tests matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import '../../people/server/index.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { fieldDivided } from '../../fields/data/hangsOnField.ts'
import { Machines } from '../../machines/data/machines.ts'
import { asUser, transact } from '../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { type Activity, ActivitiesApi, ActivitiesHelpers, type ActivityDraft } from '../data/activities.ts'
import { Activities, CurrentActivities } from '../data/given.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let companyId: string
/**
 * Takes the month as people count it, May unless told otherwise: day(2) is 2 May 2026 and day(28,
 * 4) is 28 April, both at eight in the morning.
 */
const day = (date: number, month = 5) => new Date(2026, month - 1, date, 8)

beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  companyId = (await jana.call<{ companyId: string }>('Orvana_User_Me')).companyId
  const on = (land_area_id: string) => ({ land_areas: [{ land_area_id, covered_area: 1 }] })
  // The keys become the _id of the works. The works differ in what the queries look at: type,
  // inputs, machine, plan, period, and land given as fields or as a group. Changing one of them
  // may change expected answers in several tests.
  const works: Record<string, ActivityDraft> = {
    sowing: {
      activity_type: 'planting',
      from_date: day(2),
      to_date: day(2),
      ...on('A'),
      inputs: [{ input_type: 'fertilizer', input_id: 'urea', store_item_id: '-1' }],
    },
    long: { activity_type: 'fertilizing', from_date: day(28, 4), to_date: day(5, 6), ...on('A') },
    grazing: { activity_type: 'pasturing', from_date: day(3), to_date: day(4), ...on('A') },
    April: { activity_type: 'tilling', from_date: day(1, 4), to_date: day(30, 4), ...on('A'), machine_id: 'M' },
    plan: { activity_type: 'fertilizing', from_date: day(6), to_date: day(6), ...on('A'), planned: true },
    'done plan': {
      activity_type: 'fertilizing',
      from_date: day(7),
      to_date: day(7),
      ...on('A'),
      planned: true,
      done: true,
    },
    drive: { activity_type: 'transport', from_date: day(8), to_date: day(8), machine_id: 'M', ...on('B') },
    'old group': {
      activity_type: 'tilling',
      from_date: day(9),
      to_date: day(9),
      land_areas_groups: [{ land_areas_group_id: 'G', covered_area: 3 }],
    },
  }
  // Inserted as Jana and straight into the collections, without the checks of submitActivity, so
  // that even a work with a group and no land_areas can be stored.
  asUser(jana.userId, () => {
    for (const [_id, work] of Object.entries(works)) Activities.insert({ _id, ...work })
    FieldsGroups.insert({
      _id: 'G',
      user_id: jana.userId,
      created: day(1),
      name: 'Areál',
      land_areas: [{ land_area_id: 'B' }],
      covered_area: 3,
    })
  })
})
afterAll(() => server.close())

/**
 * Sorted by character codes, capitals first, so these strings tell which works came back but not
 * in what order. Where order matters, the tests compare arrays instead.
 */
const ids = (works: readonly { _id: string }[]) =>
  works
    .map(work => work._id)
    .sort()
    .join(', ')
/**
 * Runs the function in the server's own process with Jana as the user, where jana.call goes
 * through her client.
 */
const asJana = <R>(ask: () => R) => asUser(jana.userId, ask)

// The cases turn on the edges of the seeded works. Sowing counts as fertilised through its input,
// though its type is planting; plan doesn't, as it was never done. April ends on the 30th and so
// is missing in May, while long, from 28 April to 5 June, overlaps it. The old group has no
// land_areas and is missing from findByDates here, though the server's answer in the next test
// holds it.
test.each<[string, () => { fetch(): { _id: string }[] }, string]>([
  [
    'fertilised',
    () => Activities.findActivitiesWithInputsLandAreaIdValid('fertilizer', 'A', day(1)),
    'done plan, sowing',
  ],
  [
    'fertilised, whenever it ends',
    () => Activities.findActivitiesWithInputsLandAreaIdValid('fertilizer', 'A', day(1, 4), null),
    'done plan, long, sowing',
  ],
  [
    'grazed by their inputs alone',
    () => Activities.findActivitiesWithInputsLandAreaIdValid('pasture', 'A', day(1)),
    '',
  ],
  [
    'grazed',
    () => Activities.findActivitiesWithInputsAndFiltersLandAreaIdValid('pasture', { drivers: '-1' }, 'A', day(1)),
    'grazing',
  ],
  ['with urea', () => Activities.findByFiltersAndLandAreaIdValid({ inputs: [{ _id: 'urea' }] }, 'A', day(1)), 'sowing'],
  [
    'by one of the machines',
    () => Activities.findByFiltersAndLandAreaIdValid({ machine: 'X', machines: ['M'] }, 'A', day(1, 1)),
    'April',
  ],
  ['on a group', () => Activities.findByTypeAndLandAreasGroupIdValid('tilling', 'G', day(1)), 'old group'],
  ['in May', () => Activities.findByDates(day(1), day(31)), 'done plan, drive, grazing, long, plan, sowing'],
])('work %s', (_, ask, expected) => expect(asJana(() => ids(ask().fetch()))).toBe(expected))

// Unlike the direct query above, the answer leaves out plan and takes in works without fields.
test('all work has its costs, also without a field, but for what is still to be done', async () => {
  const feeding = { _id: 'feeding', activity_type: 'krmeni', from_date: day(10), to_date: day(10) }
  asJana(() => Activities.insert(feeding))
  const works = await jana.call<Activity[]>('Orvana_Activities_findByDates', { dateFrom: day(1), dateTo: day(31) })
  expect(ids(works)).toBe('done plan, drive, feeding, grazing, long, old group, sowing')
  // The work was inserted without land_areas; the answer fills in an empty list, so whoever sums
  // up costs can go through it without asking.
  expect(works.find(({ _id }) => _id === 'feeding')?.land_areas).toEqual([])
  asJana(() => Activities.remove('feeding'))
})

test('work is counted on a field and on the groups that hold it', async () => {
  const count = (land_area_id: string, more: object = {}) =>
    jana.call('Kelmora_Activities_GetActivitiesByFieldCount', { land_area_id, ...more })
  // Field B has two works: drive, a transport that is counted on request, and old group, which
  // reaches B through group G. Hence 1, then 2, and 0 for a field that nobody worked on.
  expect([await count('B'), await count('B', { showTransports: true }), await count('no field')]).toEqual([1, 2, 0])
  const group = { land_areas_group_id: 'G', showTransports: true, from_date: day(9), activityType: null }
  expect(await jana.call('Kelmora_Activities_GetActivitiesByFieldsGroupCount', group)).toBe(1)
  // An empty list of fields must match nothing; a query without any condition would match all
  // works.
  expect(asJana(() => Activities.find(ActivitiesHelpers.genQueryAllByField([])).count())).toBe(0)
})

test.each([
  ['GetActivitiesByFieldCount', { land_area_id: 'C' }],
  ['GetActivitiesByFieldsGroupCount', { land_areas_group_id: 'years' }],
])('%s of many years lets others in between', async (name, asked) => {
  const work = { land_areas: [{ land_area_id: 'C', covered_area: 1 }], activity_type: 'tilling' }
  // Months beyond 11 roll over into the following years, so the 60 works fall on the fifth of each
  // month from January 2019 to December 2023.
  const dates = Array.from({ length: 60 }, (_, month) => new Date(2019, month, 5, 8))
  const added = asJana(() => dates.map(date => Activities.insert({ ...work, from_date: date, to_date: date })))
  const land_areas = [{ land_area_id: 'C' }]
  asJana(() => FieldsGroups.insert({ _id: 'years', created: day(1), name: 'Roky', land_areas, covered_area: 1 }))
  let count: unknown
  // turnsDuring gives back the number of turns, so the answer itself is kept in count.
  const counting = async () => void (count = await jana.call(`Kelmora_Activities_${name}`, asked))
  expect(await turnsDuring(counting)).toBeGreaterThan(50)
  expect(count).toBe(60)
  // These are tilling works, and a later test expects exactly two of that type.
  Activities.remove({ _id: { $in: added } })
  FieldsGroups.remove('years')
})

test('whether thousands of works are the caller’s own lets others in between', async () => {
  const [from_date, me] = [new Date(2019, 0, 5, 8), jana.userId!]
  const work = { activity_type: 'tilling', from_date, to_date: from_date }
  // Odd works have Jana as the driver, even ones as the second coworker, so both ways of owning a
  // work are covered, 1500 times each.
  const whose = (i: number) => (i % 2 ? { driver_id: me } : { driver_id: 'karel', coworkers: ['eva', me] })
  const own = asJana(() =>
    transact(() => Array.from({ length: 3000 }, (_, i) => Activities.direct.insert({ ...work, ...whose(i) }))),
  )
  const other = asJana(() => Activities.direct.insert({ ...work, driver_id: 'karel' }))
  const areMine = (ids: string[]) => asJana(() => ActivitiesApi.isMy.call({ ids }))
  // A repeated id mustn't upset the answer, as it would if ids were merely counted against the
  // works found. One work of somebody else makes the whole answer false, and so does an empty
  // list.
  expect([await areMine([...own, own[0]!]), await areMine([...own, other]), await areMine([])]).toEqual([
    true,
    false,
    false,
  ])
  expect(await turnsDuring(() => areMine(own))).toBeGreaterThan(5)
  Activities.remove({ _id: { $in: [...own, other] } })
})

test('thousands of works that began at one moment let others in between', async () => {
  // With a single from_date for all 3300, no division of the period by dates can make the portions
  // smaller.
  const from_date = new Date(2018, 0, 5)
  const work = { activity_type: 'tilling', from_date, to_date: from_date, driver_id: jana.userId! }
  const on = { land_areas: [{ land_area_id: 'D', covered_area: 1 }] }
  const added = asJana(() =>
    transact(() => Array.from({ length: 3300 }, () => Activities.direct.insert({ ...work, ...on }))),
  )
  const period = { from: from_date, to: new Date(2018, 0, 6) }
  // The same period is asked with and without a limit, because the filter reads the two in
  // different ways: up to the limit through firstWorks, otherwise through whole. For the timeline
  // the limit also replaces the usual 500.
  const asked: [string, ...unknown[]][] = [
    ['Kelmora_Activities_GetStatistics', period],
    ['Kelmora_Activities_Filter', period],
    ['Kelmora_Activities_Filter', { ...period, limit: 3300 }],
    ['Kelmora_Activities_GetTimeline', { ...period, limit: 3300 }],
    ['Kelmora_Activities_GetActivitiesByFieldCount', { land_area_id: 'D' }],
    ['Orvana_Activities_GetPageByName', period, { by: 'field', desc: false }],
    ['Orvana_Users_AttendanceGetWorkedHours', period],
  ]
  const answers: unknown[] = []
  const turns: number[] = []
  // One question at a time, so that turns and answers keep the order of asked and each number
  // belongs to one question.
  for (const [name, ...args] of asked)
    turns.push(await turnsDuring(async () => void answers.push(await jana.call(name, ...args))))
  expect(Math.min(...turns)).toBeGreaterThan(10)
  // to write out so many takes some twenty by itself
  expect(Math.min(...turns.slice(1, 4))).toBeGreaterThan(25)
  const all = { length: 3300 }
  // Each work covers 1 ha, so the statistics add up to 3300 ha. Lists of works are compared by
  // length alone, and of the worked hours nothing but an object is required.
  expect(answers).toMatchObject([[{ coveredArea: 3300 }], all, all, all, 3300, { totalItems: 3300 }, {}])
  Activities.remove({ _id: { $in: added } })
})

test('a list grows by pages, and follows what others write', async () => {
  await jana.follow('Orvana_Activities_ListFiltered', {
    limit: 2,
    sort: { from_date: -1 },
    season: 'of the page alone',
  })
  const shown = () => ids(jana.all('Kelmora.Activities') as { _id: string }[])
  // The newest two, without drive: it is of 8 May, between them, but a transport is left out
  // unless asked for.
  expect(shown()).toBe('done plan, old group')
  asJana(() => Activities.insert({ _id: 'new', activity_type: 'tilling', from_date: day(10), to_date: day(10) }))
  // The new work of 10 May takes the first place, and the limit of two pushes done plan out.
  // Changes reach the client some time after the insert, hence the wait.
  await jana.until(() => shown() === 'new, old group')
  asJana(() => Activities.remove('new'))
})

test('a list of a crop follows what others write on its land', async () => {
  const on = (land_area_id: string) => ({
    activity_type: 'spraying',
    from_date: day(11),
    to_date: day(11),
    land_areas: [{ land_area_id, covered_area: 1 }],
  })
  asJana(() => {
    // The crop is recorded on the land, not in the work, so a work on P belongs to the list
    // through its field and day.
    FieldCrops.insert({ land_area_id: 'P', crop_id: 'peas', crop_name: 'Hrách setý', valid_from: day(1) })
    Activities.insert({ _id: 'on peas', ...on('P') })
  })
  const colleague = await server.person('ivo@farma.cz', { companyId, roles: { [companyId]: ['activities.view'] } })
  await colleague.follow('Orvana_Activities_ListFiltered', { limit: 2, activityCropNames: ['Hrách setý'] })
  const shown = () => ids(colleague.all('Kelmora.Activities') as { _id: string }[])
  expect(shown()).toBe('on peas')
  asJana(() => {
    // Nothing grows on Q, so this one must stay out: the wait below ends when the list holds
    // exactly the two works on P.
    Activities.insert({ _id: 'elsewhere', ...on('Q') })
    Activities.insert({ _id: 'new on peas', ...on('P') })
  })
  await colleague.until(() => shown() === 'new on peas, on peas')
  // Both works began at the same time and the one written later comes first, so skipping one
  // leaves the older. The total counts both, whatever the page.
  const second = { limit: 1, skip: 1, activityCropNames: ['Hrách setý'] }
  expect(await colleague.call('Orvana_Activities_GetPage', second)).toEqual({ ids: ['on peas'], totalItems: 2 })
  // Archiving is an update rather than a removal, and must still take the work off a list that is
  // being followed.
  asJana(() => Activities.update('on peas', { $set: { archived: day(12) } }))
  await colleague.until(() => shown() === 'new on peas')
  asJana(() => Activities.remove({ activity_type: 'spraying' }))
})

test('a table asks for one page and learns how many records there are', async () => {
  const asked = { activityType: 'tilling', limit: 1, skip: 1 }
  // Tilling has April and old group; the newest comes first, so skipping one leaves April, while
  // the total stays 2.
  expect(await jana.call('Orvana_Activities_GetPage', asked)).toEqual({ ids: ['April'], totalItems: 2 })
})

test('a table is sorted by names as a dictionary has them, over all its pages, the nameless last', async () => {
  asJana(() => {
    const machine = { fuel_cons: [], m_implements: [] }
    // Machines and fields get the same names and ids, so sorting by either must give the same
    // order.
    for (const name of ['Čáp', 'Cukr', 'Dub']) {
      Machines.insert({ _id: name, name, ...machine })
      Fields.insert({ _id: name, name, valid_from: day(1), size: 1 })
    }
    const at = { activity_type: 'irrigating', from_date: day(1), to_date: day(1) }
    const works = ['Dub', 'Čáp', 'Cukr', 'Čáp']
    // The index goes into both the id and the day: Čáp 1 began on 2 May and Čáp 3 on 4 May, which
    // tells the two works of one name apart.
    works.forEach((name, i) => {
      const land_areas = [{ land_area_id: name, covered_area: 1 }]
      Activities.insert({
        ...at,
        _id: `${name} ${i}`,
        machine_id: name,
        land_areas,
        from_date: day(i + 1),
        to_date: day(9),
      })
    })
    Activities.insert({ ...at, _id: 'nameless' })
  })
  const page = async (by: string, desc: boolean, part: object) =>
    jana.call('Orvana_Activities_GetPageByName', { activityType: 'irrigating', ...part }, { by, desc })
  for (const by of ['machine', 'field']) {
    // Czech puts Č after C, so Cukr precedes Čáp; by character codes Čáp would end up after Dub.
    // Within one name the newer work comes first.
    expect(await page(by, false, {})).toEqual({
      ids: ['Cukr 2', 'Čáp 3', 'Čáp 1', 'Dub 0', 'nameless'],
      totalItems: 5,
    })
    // The whole order is Dub 0, Čáp 3, Čáp 1, Cukr 2, nameless. Turning it round reverses the
    // names, but neither the works of one name nor the place of the nameless.
    expect(await page(by, true, { skip: 2, limit: 2 })).toEqual({ ids: ['Čáp 1', 'Cukr 2'], totalItems: 5 })
  }
  // it isn't sorted anew for each page, but for each change
  asJana(() => Activities.remove('Dub 0'))
  // The same question was asked above with another page, so its order is already kept; unless the
  // removal drops it, Dub 0 would still come first and the total would be 5.
  expect(await page('field', true, { limit: 1 })).toEqual({ ids: ['Čáp 3'], totalItems: 4 })
})

test.each([
  ['an operator in place of a driver', { activityDriver: { $ne: null } }],
  ['an operator among the attributes', { customAttributes: { a: { $gt: '' } } }],
  ['a path among the attributes', { customAttributes: { 'a.$where': 'x' } }],
  [
    'more attributes than anybody looks by',
    { customAttributes: Object.fromEntries(Array.from({ length: 21 }, (_, i) => [`a${i}`, 'x'])) },
  ],
  ['an endless page', { limit: 1e9 }],
])('%s is refused', async (_, filter) => {
  // Each of these has to fail with 501 rather than return an empty or shortened list.
  await expect(jana.call('Kelmora_Activities_Filter', filter)).rejects.toMatchObject({ error: 501 })
})

test('machines limit what somebody sees, in every question', async () => {
  // The role machine.M narrows Eva's view to works with that machine, which April and drive have.
  const roles = { [companyId]: ['activities.view', 'machine.M'] }
  const eva = await server.person('eva@farma.cz', { companyId, roles })
  const all = { showTransportsFilter: true }
  expect(ids(await eva.call<Activity[]>('Kelmora_Activities_GetTimeline', all))).toBe('April, drive')
  expect(
    ids(await eva.call<Activity[]>('Kelmora_Activities_GetMachinesTimeline', { filters: { showTransports: true } })),
  ).toBe('April, drive')
  // Asking for another machine gives nothing, neither that machine's works nor her own.
  expect(await eva.call('Kelmora_Activities_getAllIds', { ...all, machines: ['another'] })).toEqual([])
  // Sowing has no machine, and knowing its id doesn't help her to it.
  expect(await eva.call('Orvana_Activities_GetById', 'sowing')).toBeFalsy()
})

test('the last work on a field is one that was done', async () => {
  const on = { land_areas: [{ land_area_id: 'last', covered_area: 1 }], activity_type: 'sowing' }
  asJana(() => {
    Activities.insert({ ...on, _id: 'sown', from_date: day(3) })
    // Later than the one that was sown, but planned and without done, so choosing by date alone
    // would return the wrong work.
    Activities.insert({ ...on, _id: 'to sow', from_date: day(5), planned: true })
  })
  expect(await jana.call('Orvana_Activities_GetLastForField', 'last')).toMatchObject({ _id: 'sown' })
})

test('work in progress is followed by whoever does it', async () => {
  const roles = { [companyId]: ['activities.view', 'activities.owner.view'] }
  const petr = await server.person('petr@farma.cz', { companyId, roles })
  // Makes an id laid out like a MongoDB ObjectID: the time in seconds as eight hexadecimal digits,
  // then sixteen zeros. The age of the last record can thus be set in milliseconds before now.
  const second = (age: number) => Math.floor((Date.now() - age) / 1000).toString(16) + '0'.repeat(16)
  const at = (_id: string, hour: number, more: object) =>
    CurrentActivities.insert({
      _id,
      company_id: companyId,
      from_date: day(1),
      to_date: new Date(2026, 4, 1, hour),
      ...more,
    })
  at('first', 9, { coworkers: [petr.userId], scout_covered_area: 2 })
  at('second', 10, { coworkers: [petr.userId], last_record_id: second(60_000) })
  at('not his', 11, { driver_id: 'Eva', last_record_id: second(3_600_000) })
  // The work called not his ends an hour later, at eleven, so the latest must be sought among
  // Petr's own.
  expect(await petr.call('Activities_CurrentActivities_GetLastCurrentActivity')).toMatchObject({ _id: 'second' })
  expect(await petr.call('Activities_CurrentActivities_GetCurrentActivity', { _id: 'not his' })).toBeFalsy()
  // In the order of to_date: first has no last record, second had one a minute ago, and the last
  // one an hour ago, which is too old to be online.
  expect(CurrentActivities.find({}, { sort: { to_date: 1 } }).map(work => work.isOnline())).toEqual([
    false,
    true,
    false,
  ])
  expect([jana.userId, 'somebody'].map(id => CurrentActivities.getActivityScoutCoveredArea('first', id))).toEqual([
    2, 0,
  ])
})

test('what is planned on a divided field is planned on its parts, and what was done stays', () => {
  asJana(() => {
    const on = {
      activity_type: 'tilling',
      from_date: day(12),
      to_date: day(12),
      land_areas: [{ land_area_id: 'C', covered_area: 6 }],
    }
    // Both works are planned for the day after the division and differ in done alone, so it is
    // done, not the date, that decides which of them moves to the parts.
    Activities.insert({ _id: 'to do', ...on, planned: true, done: false })
    Activities.insert({ _id: 'done', ...on, planned: true, done: true })
    const parts = [
      { _id: 'C1', size: 4 },
      { _id: 'C2', size: 2 },
    ]
    // The work covered all 6 ha of the field, so its parts take over 4 and 2 ha, and the sum stays
    // the same.
    fieldDivided({ field: { _id: 'C', size: 6 }, parts, at: day(11) })
    const fields = (id: string) =>
      Activities.findOne(id)!.land_areas!.map(area => [area.land_area_id, area.covered_area])
    expect([fields('to do'), fields('done')]).toEqual([
      [
        ['C1', 4],
        ['C2', 2],
      ],
      [['C', 6]],
    ])
  })
})
