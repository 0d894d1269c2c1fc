/*
 * Runs the attendance calls against a test server, with people of one farm and one stranger, and
 * compares hours and pay with sums worked out by hand. The tests share one database and run in
 * order: each keeps to its own dates, so that their works don't mix. Rates stay from one test to
 * the next; petr's 200 an hour for the whole of 2026, set in the first, is what the later sums for
 * May and June count on.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Activities, ActivitiesApi, type Activity, type ActivityDraft } from '../../activities/data/activities.ts'
import '../../activities/server/index.ts'
import { endOfDay, localInstant, utcMidnight } from '../../core/data/dates.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { Users } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { WorkedHours } from '../data/attendance.ts'
import type { Attendance } from '../data/attendancePay.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/** The farm's administrator, a driver who sees his own work alone, one who looks after machines, and another farm. */
let jana: Client, petr: Client, vera: Client, karel: Client
// jana comes first because the others are put into her company, whose id is read from her stored
// user. karel is given no company of hers, which makes him the outsider.
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const farm = Users.findOne(jana.userId)!.companyId!
  // Roles are kept per company, under its id, so the same id stands in both places.
  const into = (...roles: string[]) => ({ companyId: farm, roles: { [farm]: roles } })
  petr = await server.person('petr@farma.cz', into('activities.owner.view', 'business_economy.view'))
  vera = await server.person('vera@farma.cz', into('machines.view', 'machines.edit'))
  karel = await server.person('karel@statek.cz')
})
afterAll(() => server.close())

/**
 * Both ends are instants of local time, and the last day counts to its end.
 */
const MARCH = { from: localInstant('2026-03-01'), to: endOfDay('2026-03-31') }
const APRIL = { from: localInstant('2026-04-01'), to: endOfDay('2026-04-30') }

/** "2026-03-10 06:00" to so many hours later. */
function work(begin: string, hours: number, more: ActivityDraft = {}): ActivityDraft {
  // Cut by position: "2026-03-10 06:00" gives the day "2026-03-10" and the time "06:00", so both
  // must be written with all their digits.
  const from_date = localInstant(begin.slice(0, 10), begin.slice(11))
  // Adds hours that really pass, at 3,600,000 ms each, not hours on the clock.
  const to_date = new Date(from_date.getTime() + hours * 3_600_000)
  // `more` comes last and so wins over the defaults; an explicit `driver_id: undefined` takes petr
  // off the work.
  return { activity_type: 'tilling', driver_id: petr.userId, done: true, from_date, to_date, ...more }
}
/**
 * Gives back the ids in the order of the works, which lets a test take them apart by position. The
 * record belongs to the farm of whoever writes it, not to that of the driver.
 */
const write = (by: Client, ...works: ActivityDraft[]) =>
  asUser(by.userId, () => works.map(each => Activities.direct.insert(each as never)))
/**
 * The days of validity are midnights in UTC, unlike the local instants of the works, and both the
 * first and the last day count. Without an activity type the key is left out altogether, and the
 * rate holds for work of any type.
 */
const rate = (by: Client, of: Client, price: number, from: string, to: string, activity_type?: string) =>
  by.call('Orvana_Users_SaveHourlyPrice', {
    user_id: of.userId,
    price,
    valid_from: utcMidnight(from),
    valid_to: utcMidnight(to),
    ...(activity_type && { activity_type }),
  })
const recordsOf = (by: Client, person: Client, period = MARCH) =>
  by.call<Attendance[]>('Orvana_Users_AttendanceListGetRecords', { userId: person.userId, ...period })
/**
 * Makes the list a lookup from person to [hours, pay], so that the order of people doesn't matter.
 * Pay is undefined when the answer leaves it out.
 */
const sums = async (by: Client, period = MARCH) =>
  Object.fromEntries(
    (await by.call<WorkedHours[]>('Orvana_Users_AttendanceGetWorkedHours', period)).map(
      ({ userId, duration_in_hours, pay }) => [userId, [duration_in_hours, pay]],
    ),
  )

test('what counts, whom it is paid to, and who may see it', async () => {
  const tractor = asUser(jana.userId, () => Machines.direct.insert({ name: 'Zetor' } as never))
  // The harvest from 8 to 12 lies within the transport from 6 to 18, so the transport keeps 12 - 4
  // = 8 hours. petr is both driver and coworker of the harvest and is still paid for it once.
  write(
    jana,
    work('2026-03-10 06:00', 12, { activity_type: 'transport', machine_id: tractor }),
    work('2026-03-10 08:00', 4, { activity_type: 'harvesting', coworkers: [vera.userId!, petr.userId!] }),
    // the herd stays, and whoever has brought it doesn't
    work('2026-03-02 08:00', 20 * 24, { activity_type: 'pasturing', coworkers: [vera.userId!] }),
    // begun on the last day, and left for other work after midnight
    work('2026-03-31 22:00', 6),
    work('2026-04-01 02:00', 4, { activity_type: 'harvesting' }),
    ...[
      { archived: new Date() },
      { is_not_confirmed: true },
      { planned: true, done: false },
      { private_track: true },
    ].map(more => work('2026-03-12 06:00', 8, more)),
  )
  // One of these names petr, but it is karel's record: it must not show in jana's sums, and in
  // karel's it has no pay, as his farm has no rate for petr.
  write(karel, work('2026-03-13 06:00', 8, { driver_id: karel.userId }), work('2026-03-13 06:00', 8))
  await rate(jana, petr, 200, '2026-01-01', '2026-12-31')
  // Overlaps the general rate of the year and has to win over it for harvesting in March.
  await rate(vera, petr, 300, '2026-03-01', '2026-03-31', 'harvesting')
  // Valid for a single day, the one on which vera helps with the harvest.
  await rate(jana, vera, 100, '2026-03-10', '2026-03-10')

  const records = await recordsOf(jana, petr)
  expect(records.map(({ activity_type, duration, machine }) => [activity_type, duration / 60, machine])).toEqual([
    ['transport', 8, 'Zetor'],
    ['harvesting', 4, undefined],
    ['tilling', 4, undefined],
  ])
  // petr: 1600 + 1200 + 800 = 3600 for 16 hours. The tilling begun on 31 March counts 4 of its 6
  // hours, since harvesting starts at 2:00, and all of them fall to March, where it began. vera: 4
  // hours at 100.
  const march = { [petr.userId!]: [16, 8 * 200 + 4 * 300 + 4 * 200], [vera.userId!]: [4, 400] }
  expect(await sums(jana)).toEqual(march)
  expect(await sums(vera)).toEqual(march)
  // the rate for harvest has ended with March
  expect(await sums(jana, APRIL)).toEqual({ [petr.userId!]: [4, 800] })

  expect(await recordsOf(petr, petr)).toEqual(records)
  expect(await sums(petr)).toEqual({ [petr.userId!]: march[petr.userId!] })
  // another farm may name whom it likes: it learns and changes nothing here
  expect(await sums(karel)).toEqual({ [karel.userId!]: [8, 0], [petr.userId!]: [8, 0] })
  const rates = { user_id: vera.userId }
  await expect(recordsOf(petr, vera)).rejects.toMatchObject({ error: 601 })
  await expect(petr.call('Orvana_Users_GetHourlyPrices', rates)).rejects.toMatchObject({ error: 601 })
  await petr.follow('Orvana_Users_AllHourlyPrices')
  // Two rates, the general one and that for harvesting, both his own; vera's doesn't reach him.
  expect(petr.all('Orvana.Users.HourlyPrices').map(each => each['user_id'])).toEqual([petr.userId, petr.userId])
})

// `sees` steers what is expected: everybody's hours, hours with pay, or nothing of other people.
// The third row shows that a role for one machine takes away the view of others' hours.
test.each([
  { who: 'who looks at machines sees hours without money', roles: ['machines.view'], sees: 'hours' },
  { who: 'who counts costs sees wages', roles: ['business_economy.view'], sees: 'wages' },
  { who: 'who is limited to a machine sees his own', roles: ['machines.edit', 'machine.zetor'], sees: 'his own' },
  { who: 'who gives rights sees his own', roles: ['user_roles.edit'], sees: 'his own' },
])('$who', async ({ roles, sees }) => {
  const companyId = Users.findOne(jana.userId)!.companyId!
  const ota = await server.person(`${roles.join('-')}@farma.cz`, { companyId, roles: { [companyId]: roles } })
  await rate(jana, ota, 150, '2026-01-01', '2026-12-31')
  // Two hours for the new person and three for petr, on a day that no other test uses.
  write(jana, work('2026-05-04 06:00', 2, { driver_id: ota.userId }), work('2026-05-04 06:00', 3))
  const may = { from: localInstant('2026-05-04'), to: endOfDay('2026-05-04') }
  // One's own pay shows in each row: 2 hours at 150 are 300. petr's 3 hours come to 600 where
  // wages may be seen, and lack the pay where hours alone may.
  expect(await sums(ota, may)).toEqual({
    [ota.userId!]: [2, 300],
    ...(sees !== 'his own' && { [petr.userId!]: [3, sees === 'wages' ? 600 : undefined] }),
  })
  // Must not throw for any of the rows: one's own rates stay readable.
  await ota.call('Orvana_Users_GetHourlyPrices', { user_id: ota.userId })
  // Functions, not promises, so that no call starts before the loop below reaches it and a refusal
  // is caught there.
  const asked = [
    [() => recordsOf(ota, petr), sees !== 'his own'],
    [() => ota.call('Orvana_Users_GetHourlyPrices', { user_id: petr.userId }), sees === 'wages'],
    // nobody raises his own wage who may not know that of others
    [() => rate(ota, ota, 900, '2026-01-01', '2026-12-31'), false],
  ] as const
  for (const [ask, isSeen] of asked)
    if (isSeen) await ask()
    else await expect(ask()).rejects.toMatchObject({ error: 601 })
  // The next row writes to the same day; without this petr would have 6 hours there instead of 3.
  Activities.remove({ from_date: { $gte: may.from, $lte: may.to } })
})

test('merged work is paid as it was, until somebody says otherwise in the record', async () => {
  const ivan = await server.person('ivan@farma.cz', { companyId: Users.findOne(jana.userId)!.companyId! })
  const june = { from: localInstant('2026-06-01'), to: endOfDay('2026-06-30') }
  // The last work has no driver. Its 2 hours belong to nobody and must not turn up in any sum,
  // before or after merging.
  const [monday, tuesday, veras, hired] = write(
    jana,
    ...[
      work('2026-06-01 06:00', 8),
      work('2026-06-02 06:00', 8, { activity_type: 'tilling' }),
      work('2026-06-02 14:00', 4, { driver_id: vera.userId }),
      work('2026-06-04 06:00', 2, { driver_id: undefined }),
    ].map(each => ({ ...each, closed: each.to_date! })),
  )
  // a track that a machine has proposed names nobody
  const [track] = write(jana, {
    ...work('2026-06-03 06:00', 1, { activity_type: 'scout_undecided' }),
    driver_id: undefined,
    is_not_confirmed: true,
    closed: new Date(),
  } as ActivityDraft)
  // Merges through the server's method and then looks up the record that came of it by the first
  // id. `archived: null` passes over records that have been archived.
  const merge = async (...ids: (string | undefined)[]) => {
    await jana.call(ActivitiesApi.mergeActivities.name, { ids })
    return Activities.findOne({ merged_from: ids[0], archived: null })!._id
  }
  // petr has 8 + 8 hours at 200. vera gets 0 because her rate held on 10 March alone.
  const apart = { [petr.userId!]: [16, 3200], [vera.userId!]: [4, 0] }
  expect(await sums(jana, june)).toEqual(apart)
  const days = await merge(monday, tuesday, hired)
  expect(await sums(jana, june)).toEqual(apart)
  // The track now counts: its hour goes to petr, 17 hours and 3400 in all, while the hired 2 hours
  // remain nobody's.
  const all = await merge(days, veras, track)
  expect(await sums(jana, june)).toEqual({ ...apart, [petr.userId!]: [17, 3400] })
  // Three separate works, not one stretch from 1 to 3 June. The next check asks from 2 June, after
  // the merged record began, and still finds 8 + 1 hours.
  expect((await recordsOf(jana, petr, june)).map(({ duration }) => duration / 60)).toEqual([8, 8, 1])
  // the second day alone
  expect(await sums(jana, { ...june, from: localInstant('2026-06-02') })).toMatchObject({ [petr.userId!]: [9, 1800] })

  // nobody has worked in the nights between, whatever was put right in the record
  const change = ($set: Partial<Activity>) => asUser(jana.userId, () => Activities.update(all, { $set }))
  // The last work ended at 7:00, so the new end adds one hour, to 18. The added coworker gets
  // petr's hours but not vera's 4, and no pay for want of a rate.
  change({ to_date: localInstant('2026-06-03', '08:00'), coworkers: [ivan.userId!] })
  const longer = { [petr.userId!]: [18, 3600], [vera.userId!]: [4, 0], [ivan.userId!]: [18, 0] }
  expect(await sums(jana, june)).toEqual(longer)
  expect(await sums(jana, { ...june, from: localInstant('2026-06-02') })).toEqual({
    [petr.userId!]: [10, 2000],
    [vera.userId!]: [4, 0],
    [ivan.userId!]: [10, 0],
  })
  expect(await sums(vera, june)).toEqual(longer)
  change({ coworkers: [] })

  // An end before the later works began leaves a single stretch from 6:00 to 16:00, so 10 hours at
  // 200. The works of the later days are gone, vera's included.
  const end = localInstant('2026-06-01', '16:00')
  asUser(jana.userId, () => Activities.update(all, { $set: { to_date: end } }))
  expect(await sums(jana, june)).toEqual({ [petr.userId!]: [10, 2000] })
})

// The rates change at midnight before the spring change and after the autumn one. Work that begins
// at 23:30 runs into the next day, yet is paid wholly at the rate of the day on which it began.
test('a rate holds by the days of the farm, also on those on which the clocks change', async () => {
  const driver = await server.person('ota@farma.cz', { companyId: Users.findOne(jana.userId)!.companyId! })
  await rate(jana, driver, 100, '2026-01-01', '2026-03-28')
  await rate(jana, driver, 200, '2026-03-29', '2026-10-25')
  await rate(jana, driver, 300, '2026-10-26', '2026-12-31')
  const his = { driver_id: driver.userId }
  write(
    jana,
    work('2026-03-28 23:30', 1, his),
    work('2026-03-29 00:30', 1, his),
    work('2026-10-25 23:30', 1, his),
    work('2026-10-26 00:30', 1, his),
  )
  // Asks for one day at a time and picks the driver, as jana's sums cover the whole farm.
  const paid = async (day: string) => (await sums(jana, { from: localInstant(day), to: endOfDay(day) }))[driver.userId!]
  expect(await Promise.all(['2026-03-28', '2026-03-29', '2026-10-25', '2026-10-26'].map(paid))).toEqual([
    [1, 100],
    [1, 200],
    [1, 200],
    [1, 300],
  ])
})

// Each row spoils one field of a good rate: a negative price, one too high, a mistyped year, an
// end before the beginning, an unknown activity.
test.each([
  ['price', { price: -1 }],
  ['price', { price: 250_000 }],
  ['valid_from', { valid_from: utcMidnight('0202-01-01') }],
  ['valid_to', { valid_to: utcMidnight('2025-12-31') }],
  ['activity_type', { activity_type: 'zametání' }],
])('a rate that can not be meant is told at its field: %s %j', async (name, slip) => {
  const days = { valid_from: utcMidnight('2026-01-01'), valid_to: utcMidnight('2026-12-31') }
  const saved = jana.call('Orvana_Users_SaveHourlyPrice', { user_id: vera.userId, price: 200, ...days, ...slip })
  // An array here has to match in length too, so exactly one field may be complained of.
  await expect(saved).rejects.toMatchObject({ details: [{ name }] })
})

test('the work of somebody who has left can still be paid', async () => {
  const companyId = Users.findOne(jana.userId)!.companyId!
  const iva = await server.person('iva@farma.cz', { companyId, roles: { [companyId]: [] } })
  write(jana, work('2026-07-01 06:00', 5, { driver_id: iva.userId }))
  await rate(jana, iva, 100, '2026-01-01', '2026-12-31')
  // The work and the rate were stored before this and must outlast it.
  await jana.call('Orvana_Users_DeleteUserInCompany', { _id: iva.userId })
  const july = { from: localInstant('2026-07-01'), to: endOfDay('2026-07-31') }
  expect(await sums(jana, july)).toEqual({ [iva.userId!]: [5, 500] })
  // what was agreed for the harvest had been forgotten
  await rate(jana, iva, 130, '2026-07-01', '2026-07-31')
  // 5 hours at 130: the rate for July wins over that of the whole year, which still holds.
  expect(await sums(jana, july)).toEqual({ [iva.userId!]: [5, 650] })
  // 404 and not 601: to another farm this person doesn't exist.
  await expect(rate(karel, iva, 1, '2026-07-01', '2026-07-31')).rejects.toMatchObject({ error: 404 })
  const ids = [iva.userId, vera.userId, karel.userId]
  // Of the three ids, vera still belongs to the farm and karel never did, so one name comes back.
  expect(await jana.call('Orvana_Users_Former', ids)).toMatchObject([{ _id: iva.userId, profile: { name: 'iva' } }])
  expect(await karel.call('Orvana_Users_Former', ids)).toEqual([])
})

test('rates: two people at one, and those that are nobody’s here', async () => {
  const [own] = await jana.call<{ _id: string }[]>('Orvana_Users_GetHourlyPrices', { user_id: vera.userId })
  const stored = { ...own, price: 100 }
  const save = (by: Client, price: number, more = {}) =>
    by.call('Orvana_Users_SaveHourlyPrice', { ...stored, price, ...more })
  // `before` says what the writer had seen. It agrees with the stored 100, so 120 is saved.
  await save(jana, 120, { before: { price: 100 } })
  // vera still goes by 100. She is refused and told the price that holds now, instead of
  // overwriting it unawares.
  await expect(save(vera, 130, { before: { price: 100 } })).rejects.toMatchObject({ details: { now: { price: 120 } } })
  await expect(save(petr, 500)).rejects.toMatchObject({ error: 601 })
  await expect(save(karel, 500)).rejects.toMatchObject({ error: 404 })
  const remove = (by: Client) => by.call('Orvana_Users_DeleteHourlyPrice', { _id: own!._id })
  await expect(remove(karel)).rejects.toMatchObject({ error: 404 })
  await remove(jana)
  // A second removal finds nothing, the same answer as for a rate of another farm.
  await expect(remove(jana)).rejects.toMatchObject({ error: 404 })
})
