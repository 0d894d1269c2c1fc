/*
 * Drives simulated machines over a test server and checks what detection writes down. A test sets
 * up a farm, feeds positions through `drive`, calls `detect` with the moment to be taken as now,
 * and then reads the works of that person and the open records in `CurrentActivities`. Hectares
 * are reckoned apart from `detect`, so `measureSoon` or `allMeasured` has to be awaited before
 * `covered_area` means anything. One server and its data serve all the tests, which is why farms
 * carry different names and the checks keep to one person or machine.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../activities/server/index.ts'
import { Users } from '../../../accounts/data/users.ts'
import { Activities, type Activity } from '../../../activities/data/activities.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { asUser } from '../../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../../platform/testing.ts'
import { CurrentTrackers } from '../../data/currentTrackers.ts'
import { Machines } from '../../data/machines.ts'
import { wayOf } from '../simulator/ways.ts'
import { Positions, recordId } from '../units/positions.ts'
import '../index.ts'
import { detect, takeUpLeft } from './follow.ts'
import { allMeasured, measureSoon } from './measuring.ts'
import { eastOf, farmOf, MINUTE, polygon, road, sprayed, work, worksOf as works } from './testing.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

/**
 * The name becomes both the mail address and the farm, so it must differ from test to test, and
 * from row to row in the tables, or two of them would share machines and works.
 */
const farm = async (name: string) => farmOf(await server.person(`${name}@farma.cz`), name)

test('a day becomes a ride, work to be confirmed with the hectares that it covered, and the ride home', async () => {
  // Five hours back, so that even the latest moment handed to `detect` below, 120 minutes after
  // the beginning, is still in the past.
  const begun = Math.floor((Date.now() - 5 * 60 * MINUTE) / 1000) * 1000
  const { person, field, drive, _id, unit } = await farm('jana')
  const mac = 'E0:5A:9F:00:00:07'
  const pluh = await person.call<string>('Orvana_MImplements_Submit', {
    name: 'Podmítač',
    activity_type: 'tilling_1',
    width: 6,
    tracker_id: mac,
  })
  // The implement's chip goes along on every stretch. `companionsOf` names a chip only if it was
  // heard for at least a quarter of the time, so leaving it out of the hour's work would lose the
  // implement.
  drive(road, begun, begun + 5 * MINUTE, mac)
  drive(work, begun + 5 * MINUTE, begun + 65 * MINUTE, mac)

  // Only one minute has passed since the last position, so the ride to the field is finished but
  // the work is not. The work is proposed while it is still open.
  await detect(begun + 66 * MINUTE)
  const [, open] = works(person)
  expect(open).toMatchObject({
    activity_type: 'scout_undecided',
    is_not_confirmed: true,
    proposed_by_scout: true,
    machine_id: _id,
    implements: [pluh],
    land_areas: [{ land_area_id: field, visits: 1 }],
  })
  expect(open).not.toHaveProperty('closed')
  // The activity and its running record share one id. The open state shows in both: `closed` is
  // missing from the activity and false in the record.
  expect(CurrentActivities.findOne(open!._id)).toMatchObject({ closed: false, land_area_ids: [field] })

  drive(road, begun + 65 * MINUTE, begun + 70 * MINUTE, mac)
  // The last position is 50 minutes old by now, long enough for the work and the ride home both to
  // count as over.
  await detect(begun + 120 * MINUTE)
  const [there, tilled, home] = works(person)
  await measureSoon(tilled!._id)
  expect([there, home]).toMatchObject([
    {
      activity_type: 'transport',
      fuel: { consumed: 30, unit: 'l/100km' },
      to_location: { _id: field, name: 'Za humny' },
    },
    { activity_type: 'transport' },
  ])
  expect(there!.distance).toBeGreaterThan(1300)
  const done = Activities.findOne(tilled!._id)!
  // Work is closed at the moment it ended, not at the later one when `detect` noticed.
  expect(done.closed!.getTime()).toBe(done.to_date!.getTime())
  expect(done.covered_area).toBe(4.8) // the edge that the implement left out makes no difference
  expect(works(person)).toHaveLength(3)
  // The chip belongs to an implement, so it must not turn up among the people. A tracker without a
  // record counts as having nobody.
  expect(CurrentTrackers.findOne({ tracker_id: unit })?.people ?? []).toEqual([])
})

// The two numbers are milliseconds between reports, before and after noon. In the last row the
// unit reports every 61 seconds at first, just over a minute, and every 5 seconds later.
test.each([
  ['twice a minute', MINUTE / 2, MINUTE / 2],
  ['more often since noon', MINUTE / 2, 5000],
  ['once a minute by a clock that is late', MINUTE + 1000, 5000],
])('a unit that reports %s has its hectares and its track', async (often, atFirst, atLast) => {
  const begun = Math.floor((Date.now() - 120 * MINUTE) / 1000) * 1000
  // The length of the title tells the rows apart: 14, 21 and 37 letters give three farms.
  const { person, drive, unit } = await farm(`jak-casto-${often.length}`)
  const [noon, ended] = [begun + 30 * MINUTE, begun + 60 * MINUTE]
  // Both calls name the same whole span, so they tell the first and the second half of a single
  // pass over the field. Without it each call would drive the whole way in its half hour.
  drive(work, begun, noon, undefined, unit, [begun, ended], atFirst)
  drive(work, noon, ended, undefined, unit, [begun, ended], atLast)
  await detect(begun + 90 * MINUTE)
  const { _id } = works(person)[0]!
  await measureSoon(_id)
  // without an implement three metres count of each pass, which here are six apart, and rare reports cut the corners
  expect(Activities.findOne(_id)!.covered_area).toBeGreaterThan(1.7)
  // One piece of track is expected: neither rare reports nor the change of pace at noon may break
  // it up.
  expect(await person.call('Orvana_Machines_GetTrackById', _id)).toHaveLength(1)
})

test('work that somebody has deleted stays away when a position comes late', async () => {
  const now = Date.now()
  // Thirty hours back leaves room for the ride that comes 600 minutes after the beginning and
  // still has to lie before `now`.
  const begun = Math.floor((now - 30 * 60 * MINUTE) / 1000) * 1000
  const { person, drive } = await farm('hana')
  drive(road, begun, begun + 5 * MINUTE)
  drive(work, begun + 5 * MINUTE, begun + 65 * MINUTE)
  await detect(now)
  expect(works(person)).toHaveLength(2)
  await person.call('Kelmora_Activities_RemoveActivity', { id: works(person).map(({ _id }) => _id) })
  // A single second of driving, three hours before anything told so far. It makes detection look
  // again at a time whose works are deleted, and they must not come back.
  drive(road, begun - 180 * MINUTE, begun - 180 * MINUTE + 1000)
  await detect(now)
  expect(works(person)).toEqual([])
  // what the machine does later is told as ever
  drive(road, begun + 600 * MINUTE, begun + 605 * MINUTE)
  await detect(now)
  expect(works(person)).toHaveLength(1)
})

test('others have their turn while a machine that may rest for a month is followed back, however much its unit tells', async () => {
  const now = Math.floor(Date.now() / 1000) * 1000
  const { drive, _id, unit } = await farm('rest')
  // The break is given in seconds, here 30 days, so no pause in the track can stop the search for
  // the beginning early.
  Machines.update(_id, { $set: { new_activity_break_time: 30 * 24 * 3600 } })
  const reading = vi.spyOn(Positions, 'read')
  const whole = [now - 5 * MINUTE, now] as const
  // A position every 25 ms for five minutes makes about 12,000 of them, far more than one read may
  // give.
  drive(road, ...whole, undefined, unit, whole, 25)
  await detect(now)
  // This moment lies 240,005 ms after the start, between two steps of 25 ms, so it is a new
  // position inside a stretch already told, and the ride has to be followed back again.
  drive(road, now - MINUTE + 5, now - MINUTE + 6, undefined, unit, whole)
  expect(await turnsDuring(() => detect(now))).toBeGreaterThan(10)
  const lengths = reading.mock.results.map(({ value }) => (value as unknown[]).length)
  reading.mockRestore()
  // Reads stay at 1000 positions or fewer, so going through all 12,000 takes at least twelve of
  // them, with room for others in between.
  expect(Math.max(...lengths)).toBeLessThanOrEqual(1000)
  expect(CurrentActivities.findOne({ machine_id: _id })).toMatchObject({ from_date: new Date(whole[0]) })
})

test('others have their turn while a track is measured, however much its unit tells', async () => {
  const begun = Math.floor((Date.now() - 120 * MINUTE) / 1000) * 1000
  const { person, drive, unit } = await farm('long')
  const whole = [begun, begun + 60 * MINUTE] as const
  drive(work, begun, begun + 30 * MINUTE, undefined, unit, whole, 200)
  // it went to the other end of the field while its unit was silent
  const other = [begun - 210 * MINUTE, begun + 60 * MINUTE] as const
  // The longer span moves the machine along its way: after 243 of 270 minutes it is at nine
  // tenths, while the first stretch ended at half. These 27 minutes therefore cover only the last
  // tenth.
  drive(work, begun + 33 * MINUTE, begun + 60 * MINUTE, undefined, unit, other, 200)
  await detect(begun + 90 * MINUTE)
  // The measurement that `detect` set going has to be over before the spy is placed, or its reads
  // would be counted with those of the one asked for below.
  await allMeasured()
  const { _id, covered_area } = works(person)[0]!
  const reading = vi.spyOn(Positions, 'read')
  expect(await turnsDuring(() => measureSoon(_id, 'asked'))).toBeGreaterThan(10)
  const lengths = reading.mock.results.map(({ value }) => (value as unknown[]).length)
  reading.mockRestore()
  expect(Math.max(...lengths)).toBeLessThanOrEqual(1000)
  expect(covered_area).toBe(1.43)
  // Measuring again from the same positions must give the same hectares.
  expect(Activities.findOne(_id)!.covered_area).toBe(covered_area)
})

test('a driver who may see his own work alone sees the machine while he drives it', async () => {
  const { person, drive, unit } = await farm('petra')
  const companyId = Machines.findOne({ tracker_id: unit })!.company_id!
  // He has the right to view his own activities but not those of others, so the tracker can reach
  // him only through his being the driver.
  const roles = { [companyId]: ['map.view', 'activities.owner.view'] }
  const mac = 'E0:5A:9F:00:00:09'
  const profile = { trackerId: mac }
  const driver = await server.person('ridic@farma.cz', { companyId, roles })
  await person.call('Orvana_User_Me')
  asUser(person.userId, () => Users.update(driver.userId, { $set: { 'profile.trackerId': profile.trackerId } }))
  await driver.follow('Orvana_CurrentTrackers_All')
  expect(driver.all('Orvana.CurrentTrackers')).toEqual([])
  const now = Date.now()
  drive(road, now - 4 * MINUTE, now, mac)
  await detect(now)
  // What is published reaches the client some time after `detect` is done, so the test waits for
  // it instead of looking once.
  await driver.until(() => driver.all('Orvana.CurrentTrackers').length === 1)
  // Ten minutes after the last position he no longer counts as driving, and the machine has to
  // vanish from his view.
  await detect(now + 10 * MINUTE)
  await driver.until(() => !driver.all('Orvana.CurrentTrackers').length)
})

test.each([
  ['drives a ride of his last day', 0, 'soft', true],
  ['drives none after it', 2, 'soft', false],
  ['drives none after it, though he always did', 2, 'hard', false],
])('the usual driver who has left %s', async (_, daysBefore, default_driver_type, isHis) => {
  const { person, drive, _id } = await farm(`byvaly-${daysBefore}-${default_driver_type}`)
  const { companyId } = Users.findOne(person.userId)!
  const driver = await server.person(`petr-${daysBefore}-${default_driver_type}@farma.cz`, { companyId })
  const begun = Math.floor((Date.now() - 60 * MINUTE) / 1000) * 1000
  // With 0 he is marked as gone at the very moment the ride begins. The ride is still his, because
  // it falls on his last day; with 2 his last day is over.
  const deleted = new Date(begun - daysBefore * 24 * 60 * MINUTE)
  Users.update(driver.userId, { $set: { deleted, 'profile.scoutPrivateTrack': true } })
  Machines.update(_id, { $set: { default_driver_id: driver.userId, default_driver_type } })
  drive(road, begun, begun + 5 * MINUTE)
  await detect(begun + 50 * MINUTE)
  const [ride] = works(person)
  // Privacy comes from the driver's profile, so a ride without a driver is not private, though the
  // profile of the man who left still says so.
  expect([ride!.driver_id, ride!.private_track]).toEqual(isHis ? [driver.userId, true] : [undefined, false])
})

test('what a unit sends late joins the work that it belongs to', async () => {
  const begun = Math.floor((Date.now() - 8 * 60 * MINUTE) / 1000) * 1000
  const { person, drive } = await farm('karel')
  drive(sprayed, begun, begun + 20 * MINUTE)
  // The unit is silent for thirty minutes, from 20 to 50, which is enough to make two works. Once
  // the gap is filled, one work of 70 minutes must remain.
  drive(sprayed, begun + 50 * MINUTE, begun + 70 * MINUTE)
  await detect(begun + 100 * MINUTE)
  expect(works(person)).toHaveLength(2)
  drive(sprayed, begun + 20 * MINUTE, begun + 50 * MINUTE)
  await detect(begun + 101 * MINUTE)
  const [whole, ...others] = works(person)
  expect(others).toEqual([])
  expect(whole!.duration! / MINUTE).toBeCloseTo(70, 0)
})

test.each([
  ['of a proposal', {}, true],
  ['of confirmed work', { activity_type: 'spraying', is_not_confirmed: false }, true],
  ['that somebody has typed', { activity_type: 'spraying', is_not_confirmed: false, distance: 5000 }, false],
])('the kilometres %s, once the gap in a finished track is filled', async (what, torso, isLonger) => {
  const begun = Math.floor((Date.now() - 5 * 60 * MINUTE) / 1000) * 1000
  const { person, drive } = await farm(`mezera-${what.length}`)
  drive(sprayed, begun, begun + 20 * MINUTE)
  drive(sprayed, begun + 30 * MINUTE, begun + 50 * MINUTE)
  await detect(begun + 100 * MINUTE)
  const { _id } = works(person)[0]!
  Activities.update(_id, { $set: torso })
  const before = Activities.findOne(_id)!
  drive(sprayed, begun + 20 * MINUTE, begun + 30 * MINUTE)
  await detect(begun + 101 * MINUTE)
  const [{ distance, to_date } = before, ...others] = works(person)
  expect([to_date, others]).toEqual([before.to_date, []])
  // A precision of -3 allows a difference of up to 500 metres. The filled gap holds one whole
  // drive along `sprayed`, so that length is added, unless somebody has typed the distance.
  expect(distance! - before.distance!).toBeCloseTo(isLonger ? sprayed.length : 0, -3)
})

test('who may only look at work does not have its hectares written anew', async () => {
  const { person, field, _id } = await farm('pohled')
  const land_areas = [{ land_area_id: field, covered_area: 4 }]
  const times = { from_date: new Date(Date.now() - 60 * MINUTE), to_date: new Date() }
  const work = { activity_type: 'cutting', machine_id: _id, land_areas, ...times }
  const { _id: id } = await person.call<Activity>('Kelmora_Activities_SubmitActivity', work)
  const companyId = Machines.findOne(_id)!.company_id!
  const recalc = async (who: Client) => who.call('Orvana_Activities_ScheduleAreaRecalc', id)
  const looking = await server.person('divak@farma.cz', { companyId, roles: { [companyId]: ['activities.view'] } })
  await expect(recalc(looking)).rejects.toMatchObject({ error: 601 })
  const asked = looking.call('Orvana_ScoutApi_recomputeActivityDetails', { activityId: id })
  await expect(asked).rejects.toMatchObject({ error: 601 })
  // The same call goes through for the farmer, so the refusals above come from the missing right
  // and not from the activity.
  await recalc(person)
})

test('hectares that the farmer has typed outlive a new measurement, until he asks for it', async () => {
  const begun = Math.floor((Date.now() - 5 * 60 * MINUTE) / 1000) * 1000
  const { person, drive, field } = await farm('hektary')
  drive(sprayed, begun, begun + 20 * MINUTE)
  await detect(begun + 60 * MINUTE)
  const { _id } = works(person)[0]!
  // Gives the hectares in all first, then those of each field in the order of `land_areas`, once
  // no measurement is pending.
  const covered = async () => {
    await allMeasured()
    const { covered_area, land_areas } = Activities.findOne(_id)!
    return [covered_area, ...land_areas!.map(area => area.covered_area)]
  }
  const [before] = await covered()
  const change = (activityType: string) =>
    person.call('Kelmora_Activities_ChangeActivityType', { id: _id, activityType })
  const pull = async (width: number) => {
    const asked = { name: `Záběr ${width}`, activity_type: 'spraying', width }
    const implement = await person.call<string>('Orvana_MImplements_Submit', asked)
    await person.call('Kelmora_Activities_UpdateActivity', { id: _id, torso: { implements: [implement] } })
  }
  // nobody has typed anything yet
  await change('spraying')
  await pull(24)
  expect(await covered()).toEqual([4.8, 4.8])
  expect(before).toBeLessThan(4.8)

  // the same hectares in all, divided otherwise
  const beside = asUser(person.userId, () =>
    Fields.insert({ name: 'Klínek', polygon: eastOf(polygon), size: 4.8, valid_from: new Date(2020, 0, 1) }),
  )
  // 3.8 and 1 still make 4.8, so the total alone does not show that somebody has typed. The
  // division between the fields has to be kept as well.
  const land_areas = [
    { land_area_id: field, covered_area: 3.8 },
    { land_area_id: beside, covered_area: 1 },
  ]
  await person.call('Kelmora_Activities_UpdateActivity', { id: _id, torso: { land_areas } })
  // Half the width would measure fewer hectares, and the next call goes back to the full width.
  // Neither may touch what was typed.
  await pull(12)
  expect(await covered()).toEqual([4.8, 3.8, 1])
  await pull(24)
  expect(await covered()).toEqual([4.8, 3.8, 1])
  await person.call('Orvana_Activities_ScheduleAreaRecalc', _id)
  const [, worked, untouched] = await covered()
  // An explicit request replaces the typed hectares. The field beside was never worked, and
  // `closeTo` with precision 0 lets it have less than half a hectare.
  expect([worked, untouched]).toEqual([4.8, expect.closeTo(0, 0)])
})

test('work that the farmer has written down himself gets its track, and is not proposed again', async () => {
  const begun = Math.floor((Date.now() - 3 * 60 * MINUTE) / 1000) * 1000
  const { person, drive, field, _id } = await farm('eva')
  await person.call('Kelmora_Activities_SubmitActivity', {
    activity_type: 'cutting',
    machine_id: _id,
    land_areas: [{ land_area_id: field, covered_area: 4.8 }],
    from_date: new Date(begun - 10 * MINUTE),
    to_date: new Date(begun + 50 * MINUTE),
  })
  // All the driving, from 0 to 40 minutes, lies within the written times, which reach from 10
  // minutes before to 50 after. It must join that work instead of making a proposal.
  drive(sprayed, begun, begun + 20 * MINUTE)
  await detect(begun + 20 * MINUTE)
  drive(sprayed, begun + 20 * MINUTE, begun + 40 * MINUTE)
  await detect(begun + 90 * MINUTE)
  const [written, ...others] = works(person)
  expect(others).toEqual([])
  expect(written).toMatchObject({ activity_type: 'cutting', first_record_id: expect.any(String) as string })
  // Each of the two stretches is one length of `sprayed`, so more than one and a half shows that
  // the second was added to the first.
  expect(written!.distance).toBeGreaterThan(sprayed.length * 1.5)
})

test.each([
  ['its unit is taken out', (machine: string) => Machines.update(machine, { $set: { tracker_id: '' } })],
  ['it is sold', (machine: string) => Machines.update(machine, { $set: { tracker_id: '', deleted: true } })],
  [
    'it is no longer to be followed',
    (machine: string) => Machines.update(machine, { $set: { enable_activities: false } }),
  ],
])('what a machine is doing ends when %s, and its ride is written down', async (why, leave) => {
  const { person, drive, _id, unit } = await farm(`konec-${why.length}`)
  const now = Date.now()
  // The history goes on naming the unit after `tracker_id` is emptied, which ties the positions
  // already told to this machine.
  Machines.update(_id, { $set: { tracker_history: [{ tracker_id: unit, from: new Date(0) }] } })
  drive(road, now - 5 * MINUTE, now)
  await detect(now)
  expect(CurrentActivities.find({ machine_id: _id, closed: false }).count()).toBe(1)
  // A ride is written down only when it is over; until then there is just the running record.
  expect(works(person)).toEqual([])
  leave(_id)
  // Only one second later, so it is the change to the machine that ends the ride and not a long
  // rest.
  await detect(now + 1000)
  expect(CurrentActivities.find({ machine_id: _id, closed: false }).count()).toBe(0)
  expect(works(person)).toMatchObject([{ activity_type: 'transport', closed: expect.any(Date) as Date }])
})

test('work ends once the machine has rested, though its clock is some seconds ahead', async () => {
  const { person, drive, _id } = await farm('napred')
  const begun = Math.floor(Date.now() / 1000) * 1000 - 300 * MINUTE
  const ended = begun + 60 * MINUTE
  drive(work, begun, ended)
  const ahead = 25_000
  const standing = wayOf([work.points.at(-1)!, work.points.at(-1)!])
  // Six rounds, from 19 to 21.5 minutes after the work ended. Each adds a position 25 seconds
  // later than the `now` given to `detect`, and these standing positions must not keep the work
  // open.
  for (let now = ended + 19 * MINUTE; now < ended + 22 * MINUTE; now += MINUTE / 2) {
    drive(standing, now + ahead, now + ahead + 1)
    await detect(now)
  }
  const [done] = works(person)
  expect(done).toMatchObject({ closed: expect.any(Date) as Date })
  expect(CurrentActivities.find({ machine_id: _id, closed: false }).count()).toBe(0)

  // as it was left open before
  Activities.update(done!._id, { $unset: { closed: true } })
  CurrentActivities.update(done!._id, { $set: { closed: false } })
  // The query makes the import a separate instance of the module with fresh state, as after a
  // restart of the server. It has to close the work at the same moment as before.
  const restarted = './follow.ts?restarted'
  await ((await import(restarted)) as typeof import('./follow.ts')).takeUpLeft()
  expect(works(person)).toMatchObject([{ closed: done!.closed }])
})

test('a ride that was open when the server stopped ends, though the machine has no unit any more', async () => {
  const { person, drive, _id, unit } = await farm('restart')
  const begun = Math.floor(Date.now() / 1000) * 1000 - 10 * MINUTE
  const tracker_history = [{ tracker_id: unit, from: new Date(0), to: new Date() }]
  Machines.update(_id, { $set: { tracker_id: '', tracker_history } })
  drive(road, begun, begun + 5 * MINUTE)
  const { company_id } = Machines.findOne(_id)!
  const times = { from_date: new Date(begun), to_date: new Date(begun + 5 * MINUTE) }
  // Stands for what a stopped server leaves behind: an open record whose id is made from the unit
  // and the first moment, with no activity written yet.
  CurrentActivities.insert({ _id: recordId(unit, begun), machine_id: _id, company_id, closed: false, ...times })
  // Has to come before `detect`, which is then to end the ride that was taken up.
  await takeUpLeft()
  await detect()
  expect(CurrentActivities.find({ machine_id: _id }).count()).toBe(0)
  expect(works(person)).toMatchObject([{ activity_type: 'transport', from_date: times.from_date }])
})

test('another unit in the machine goes on with work of its own, and leaves what the former has told', async () => {
  const { person, drive, _id, unit } = await farm('vymena')
  const now = Math.floor(Date.now() / 1000) * 1000
  const since = (tracker_id: string, from: number) => ({ tracker_id, from: new Date(from) })
  Machines.update(_id, { $set: { tracker_history: [since(unit, 0)] } })
  drive(sprayed, now - 50 * MINUTE, now - 30 * MINUTE)
  await detect(now - 29 * MINUTE)
  const [before] = works(person)
  // The units change one minute after the last position of the former and one before the first of
  // the other. The pause is only two minutes, so it is the change of unit that parts the works.
  const tracker_history = [{ ...since(unit, 0), to: new Date(now - 29 * MINUTE) }, since('another', now - 29 * MINUTE)]
  Machines.update(_id, { $set: { tracker_id: 'another', tracker_history } })
  drive(sprayed, now - 28 * MINUTE, now - 10 * MINUTE, undefined, 'another')
  await detect(now)
  expect(works(person)).toMatchObject([{ _id: before!._id, to_date: before!.to_date }, { is_not_confirmed: true }])
})
