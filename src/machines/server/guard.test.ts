/*
 * Checks the mails that go out when a guarded machine leaves its place during its hours and when
 * an inspection draws near. The tests set or simulate positions, call `checkGuardedMachines` or
 * `sendInspectionInfo` with a time of their own, and read the outcome from files in the outbox.
 * That folder is new for each test, so counts start at zero, while the server keeps its people and
 * machines from one test to the next; hence the different addresses and units.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { addDays, startOfDay } from '../../core/data/dates.ts'
import { addTexts } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { CurrentTrackers } from '../data/currentTrackers.ts'
import { Machines } from '../data/machines.ts'
import { TrackersAssignments } from '../data/trackersAssignments.ts'
import { checkGuardedMachines, MachinesGuarding } from './guard.ts'
import { dayOfWork, reportAt } from './simulator/days.ts'
import { receive } from './units/receive.ts'
import { writeStates } from './units/state.ts'
import { sendInspectionInfo } from './inspections.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  addTexts('cs', texts)
  server = await testServer()
})
afterAll(() => server.close())
beforeEach(() => void (settings.dataDir = mkdtempSync(join(tmpdir(), 'machines-'))))
afterEach(() => rmSync(settings.dataDir, { recursive: true }))

/**
 * The contents of the outbox files whose names match. Reading a folder that doesn't exist throws,
 * and that counts as no mail.
 */
const outbox = (kind: RegExp) => {
  const folder = join(settings.dataDir, 'outbox')
  try {
    return readdirSync(folder)
      .filter(name => kind.test(name))
      .map(name => readFileSync(join(folder, name), 'utf8'))
  } catch {
    return []
  }
}

const created = new Date('2026-01-10T12:00:00Z')
const everyDay = [0, 1, 2, 3, 4, 5, 6]
/**
 * Runs past midnight into the next morning. The evening window below overlaps it from 21:00 to
 * 23:30, so most checks of the first test fall into both.
 */
const night = { from: '21:00', to: '05:00', days: everyDay, created }
const evening = { from: '20:00', to: '23:30', days: everyDay, created }

test.each([
  ['one window', [night]],
  ['two windows that overlap', [evening, night]],
])('a machine that leaves its place at night is reported three times, half an hour apart: %s', async (_, items) => {
  // The number of windows, 1 or 2, keeps the unit and the person of the two rows apart.
  const unit = `unit-${items.length}`
  const jana = await server.person(`jana${items.length}@farma.cz`)
  const _id = await jana.call<string>('Kelmora_Machines_SubmitMachine', {
    name: 'Zetor <b>',
    guard: { active: true, items },
  })
  Machines.update(_id, { $set: { tracker_id: unit } })
  CurrentTrackers.insert({ tracker_id: unit })
  // Puts the machine `north` metres from where it stood, at about 111,000 metres to a degree, and
  // returns how many mails there are so far, not how many are new. The time names no zone, so it
  // is read as local time.
  const check = async (time: string, north: number) => {
    const now = new Date(`2026-01-16T${time}`)
    const record = { lat: 49.6 + north / 111_000, lng: 15.6, local_date: now }
    CurrentTrackers.update({ tracker_id: unit }, { $set: { last_record: record, last_position_record: record } })
    await checkGuardedMachines(now)
    return outbox(/\.eml$/).length
  }
  expect(await check('22:05', 0)).toBe(0) // where it stands
  expect(await check('22:10', 60)).toBe(0) // what a hall's roof makes of the place
  expect(await check('22:15', 400)).toBe(1)
  // Only 20 minutes after the first report, so nothing is sent, however far the machine has gone.
  // At 22:45 the half hour is full, and at 23:20 another 35 minutes have passed.
  expect(await check('22:35', 900)).toBe(1)
  expect(await check('22:45', 900)).toBe(2)
  expect(await check('23:20', 900)).toBe(3)
  // Again 35 minutes later and kilometres further, but three reports are the limit, also with two
  // windows.
  expect(await check('23:55', 5000)).toBe(3)
})

test('of two machines of one farm the one that drives at night is reported, the parked one is not', async () => {
  const hana = await server.person('hana@farma.cz')
  const hours = { road: 30, width: 6, pace: 9 }
  // The simulated hours are 0 to 5, within the guarded night: the first machine drives then, while
  // the second works from 7 to 16 and stands still.
  const fleet = [
    { unit: 'nightly', from: 0, to: 24, ...hours },
    { unit: 'parked', from: 7, to: 16, ...hours },
  ]
  for (const { unit } of fleet) {
    const _id = await hana.call<string>('Kelmora_Machines_SubmitMachine', {
      name: unit,
      outdoor_parking: true,
      guard: { active: true, items: [night] },
    })
    Machines.update(_id, { $set: { tracker_id: unit } })
  }
  const corners = [15.6, 15.61].flatMap(lng => [49.6, 49.606].map(lat => [lng, lat]))
  // The corners come west before east and south before north, so taken in turn they would make a
  // ring that crosses itself. 0, 2, 3, 1 goes round the field, and the first corner again closes
  // the ring.
  const outline = [corners[0]!, corners[2]!, corners[3]!, corners[1]!, corners[0]!]
  const ground = { yard: [15.59, 49.59], fields: [{ type: 'Polygon' as const, coordinates: [outline] }] }
  const midnight = startOfDay(addDays(new Date(), -1)).getTime()
  const days = fleet.map(habits => ({ habits, legs: dayOfWork(habits, ground, midnight) }))

  const sent: number[] = []
  for (let time = midnight; time < midnight + 5 * 3_600_000; time += 5000) {
    for (const { habits, legs } of days) {
      const report = reportAt(habits, legs, ground, time)
      if (report) void receive(report)
    }
    // Positions come every five seconds, but the guard looks every five minutes. The states are
    // written before it does, so that it can judge by what has been received up to then.
    if (time % 300_000) continue
    await writeStates()
    const before = outbox(/\.eml$/).length
    await checkGuardedMachines(new Date(time))
    // Keeps the minute after midnight of each look that sent something, from which the pauses
    // between reports are checked below.
    if (outbox(/\.eml$/).length > before) sent.push((time - midnight) / 60_000)
  }
  expect(sent).toHaveLength(3)
  expect(sent[1]! - sent[0]!).toBeGreaterThanOrEqual(30)
  expect(sent[2]! - sent[1]!).toBeGreaterThanOrEqual(30)
  // The machines are named after their units, so a mail about the second one would contain this
  // word.
  expect(outbox(/\.eml$/).join()).not.toContain('parked')
})

test('the farm that holds a unit is warned, and not the one that had it before', async () => {
  const now = Date.now()
  // One holding ended a second ago, just when the other began, and both farms still have a machine
  // with this unit.
  const farms = [
    { email: 'drive@farma.cz', from: new Date(0), to: new Date(now - 1000) },
    { email: 'ted@farma.cz', from: new Date(now - 1000) },
  ]
  for (const { email, ...held } of farms) {
    const person = await server.person(email)
    TrackersAssignments.insert({ tracker_id: 'handed', owner_id: person.userId!, ...held })
    const guard = { active: true, items: [night] }
    const _id = await person.call<string>('Kelmora_Machines_SubmitMachine', { name: 'Zetor', guard })
    Machines.update(_id, { $set: { tracker_id: 'handed' } })
  }
  // A tenth of a degree is about 11 kilometres, far more than the 400 metres that raise an alarm
  // above.
  for (const [time, lat] of [
    ['22:05', 49.6],
    ['22:15', 49.7],
  ] as const) {
    const local_date = new Date(`2026-01-16T${time}`)
    const record = { lat, lng: 15.6, local_date }
    CurrentTrackers.update({ tracker_id: 'handed' }, { $set: { last_record: record, last_position_record: record } })
    await checkGuardedMachines(local_date)
  }
  expect(outbox(/\.eml$/)).toEqual([expect.stringContaining('ted@farma.cz')])
})

test('a machine whose unit has no place yet raises no alarm', async () => {
  const eva = await server.person('eva@farma.cz')
  const guard = { active: true, items: [night] }
  const _id = await eva.call<string>('Kelmora_Machines_SubmitMachine', { name: 'Zetor', guard })
  Machines.update(_id, { $set: { tracker_id: 'in-hall' } })
  const now = new Date('2026-01-16T22:05')
  // The unit has been heard, but its record has a time and no coordinates. Not even a place to
  // compare later ones with may be stored for it.
  CurrentTrackers.insert({ tracker_id: 'in-hall', last_record: { local_date: now } })
  await checkGuardedMachines(now)
  expect(MachinesGuarding.findOne('in-hall')).toBeUndefined()
})

test('a machine that was moved before its hours began raises no alarm when its unit tells of that late', async () => {
  const petra = await server.person('petra@farma.cz')
  const guard = { active: true, items: [night] }
  const _id = await petra.call<string>('Kelmora_Machines_SubmitMachine', { name: 'Zetor', guard })
  Machines.update(_id, { $set: { tracker_id: 'silent' } })
  CurrentTrackers.insert({ tracker_id: 'silent' })
  // `heard` is when the unit last spoke, and also the time of the check; `placed` is when it was
  // at `lat`, which may be hours earlier.
  const check = async (heard: string, placed: string, lat: number) => {
    const [last, place] = [heard, placed].map(time => ({ local_date: new Date(`2026-01-16T${time}`) }))
    const records = { last_record: last, last_position_record: { ...place, lat, lng: 15.6 } }
    CurrentTrackers.update({ tracker_id: 'silent' }, { $set: records })
    await checkGuardedMachines(last!.local_date)
    // The check goes over machines of earlier tests too, so only mails to this person are counted.
    return outbox(/\.eml$/).filter(mail => mail.includes('petra@farma.cz')).length
  }
  expect(await check('22:36', '19:00', 49.6)).toBe(0)
  // The place has changed by kilometres, but at 20:45, before the window opens at 21:00. At 22:50
  // the machine is still there, so that is where it is guarded, and the move seen at 23:00 is the
  // first to count.
  expect(await check('22:37', '20:45', 49.7)).toBe(0)
  expect(await check('22:50', '22:50', 49.7)).toBe(0)
  expect(await check('23:00', '23:00', 49.8)).toBe(1)
})

test('inspections are told of as many days ahead as each has asked for', async () => {
  const petr = await server.person('petr@farma.cz')
  await petr.call('Kelmora_Machines_SubmitMachine', {
    name: 'Liaz',
    inspection_due_date: new Date('2026-04-16T00:00Z'),
  })
  await petr.call('Orvana_MImplements_Submit', {
    name: 'Vlek',
    activity_type: 'moving',
    inspection_due_date: new Date('2026-01-26T00:00Z'),
  })
  const told = async (day: string) => {
    await sendInspectionInfo(new Date(day))
    return outbox(/latest/).join()
  }
  // Liaz is due on 16 April, 91 days after this one and 90 after the next. Nothing is said of Vlek
  // either, although it is due in 11 days: a mail goes out when the number of days is reached, not
  // on each day below it.
  expect(await told('2026-01-15T06:00')).toBe('')
  expect(await told('2026-01-16T06:00')).toContain('Liaz')
  // Vlek is due on 26 January, exactly 10 days after the 16th, so the new setting takes effect on
  // the very same day.
  await petr.call('Orvana_User_SaveMachinesSettings', { inspectionDueDays: 10 })
  expect(await told('2026-01-16T06:00')).toContain('Vlek')
})
