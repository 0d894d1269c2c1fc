/*
 * Runs the units code from end to end: reports go in through receive, writeStates puts the waiting
 * state into the database, and the outcome is read back mainly through the methods and
 * subscriptions that a farm's person uses. One server serves all tests, and the maps of units in
 * memory live on between them, so each test takes unit ids and e-mail addresses of its own. State
 * is written by a timer otherwise, so a test that reads it calls writeStates first. What comes by
 * subscription arrives later, and is waited for with until.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../activities/server/index.ts'
import { addDays, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { Activities } from '../../../activities/data/activities.ts'
import { Users } from '../../../accounts/data/users.ts'
import { asUser } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { CurrentActiveConnections } from '../../data/bluetooth.ts'
import { CurrentTrackers } from '../../data/currentTrackers.ts'
import { Machines } from '../../data/machines.ts'
import type { Track, TracksOverview } from '../../data/tracks.ts'
import { TrackersAssignments } from '../../data/trackersAssignments.ts'
import '../index.ts'
import { dropSilent } from './chips.ts'
import { followAssignments } from './handover.ts'
import { receive } from './receive.ts'
import { writeStates } from './state.ts'

/**
 * Set in beforeAll, so farm can be called inside a test but not while the tests are being
 * declared.
 */
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(async () => {
  // Reports may still wait for the timer of tellState. This clears the timer and writes them while
  // the server is there; after close they would have nowhere to go.
  await writeStates()
  await server.close()
})

const SECOND = 1000
const MINUTE = 60 * SECOND
const range = (id: string, from: number, to: number) => [id, new Date(from), new Date(to), null, null, null, 0, null]

/** A farm with a machine that has carried the unit since then. */
async function farm(email: string, tracker_id: string, since: Date) {
  const person = await server.person(email)
  const _id = await person.call<string>('Kelmora_Machines_SubmitMachine', { name: 'Zetor' })
  const put = (unit: string) => Machines.update(_id, { $set: { tracker_id: unit } })
  // The history comes first in unitsIn, and tracker_id counts only where there is none. With an
  // empty id no history is written, so the machine has no unit until put names one.
  if (tracker_id) Machines.update(_id, { $set: { tracker_history: [{ tracker_id, from: since }] } })
  put(tracker_id)
  return { person, _id, put }
}

/** Drives east, a report every five seconds. */
function drive(unit: string, from: number, to: number, speed = 10): void {
  // Both ends are included: five minutes make 61 reports and lead 300,000 / 1e9 = 0.0003 degrees
  // east. The speed is merely told and doesn't follow from the places, which lie less than half a
  // metre apart. The promises may be dropped, as receive has called tellState before it returns,
  // so a writeStates that follows finds every report.
  for (let time = from; time <= to; time += 5 * SECOND)
    void receive({ unit, time: new Date(time), lat: 49.6, lng: 15.6 + (time - from) / 1e9, speed, satellites: 9 })
}

test('a farm sees a unit’s drives of its own time alone, and so does the next that gets the unit', async () => {
  const now = Date.now()
  const handover = now - 60 * MINUTE
  const [first, second] = [
    await farm('prvni@farma.cz', 'shared', new Date(0)),
    await farm('druha@farma.cz', 'shared', new Date(0)),
  ]
  // Both machines name the unit since 1970, so their histories can't part the two drives. Only the
  // assignments can.
  const given = { tracker_id: 'shared', from: new Date(now - 180 * MINUTE) }
  TrackersAssignments.insert({ ...given, owner_id: first.person.userId!, to: new Date(handover) })
  // The later from replaces the one in given, so it has to stand after the spread. Beginning a
  // second after the other's end, the two assignments share no moment.
  TrackersAssignments.insert({ ...given, owner_id: second.person.userId!, from: new Date(handover + SECOND) })
  drive('shared', handover - 10 * MINUTE, handover - 5 * MINUTE)
  drive('shared', handover + 5 * MINUTE, handover + 7 * MINUTE)

  // Gives the first and last time of each line of the track, counted from the handover: negative
  // before it, positive after.
  const seen = async ({ person }: typeof first, _id: string) => {
    const track = await person.call<Track>('Orvana_Machines_GetTrackByRange', ...range(_id, now - 180 * MINUTE, now))
    return track.map(line => [line[0]!, line.at(-1)!].map(record => record.logger_date.getTime() - handover))
  }
  expect(await seen(first, first._id)).toEqual([[-10 * MINUTE, -5 * MINUTE]])
  expect(await seen(second, second._id)).toEqual([[5 * MINUTE, 7 * MINUTE]])
  expect(await seen(second, first._id)).toEqual([])
  // Both drives pass 15.6001, each 100 seconds after its start. The first farm must get its own at
  // 8 minutes 20 seconds before the handover, and the second must get nothing of a machine that
  // isn't its own.
  const asked = [first._id, new Date(now - 180 * MINUTE), new Date(now), 49.6, 15.6001] as const
  expect(await second.person.call('Orvana_Logger_GetClosestRecord', ...asked)).toBeFalsy()
  expect(await first.person.call('Orvana_Logger_GetClosestRecord', ...asked)).toMatchObject({ logger_id: 'shared' })
})

test('a unit that moves to another farm tells it nothing of where it stood before', async () => {
  const eva = await farm('eva@farma.cz', 'moved', new Date(0))
  const karel = await farm('karel@statek.cz', '', new Date(0))
  await Promise.all([eva, karel].map(({ person }) => person.follow('Orvana_CurrentTrackers_All')))
  const places = () =>
    [eva, karel].map(({ person }) => person.all('Orvana.CurrentTrackers').map(each => !!each.last_record))
  drive('moved', Date.now() - MINUTE, Date.now())
  await writeStates()
  await eva.person.until(() => !!places()[0]![0])
  expect(places()[1]).toEqual([])
  // One machine lets the unit go before the other names it, so that two never carry it at once.
  eva.put('')
  karel.put('moved')
  await karel.person.until(() => places()[1]!.length > 0)
  // The unit itself does come to the new farm, but without a last_record: false stands for a unit
  // that is listed and tells no place.
  expect(places()).toEqual([[], [false]])
})

test('a unit that was assigned to another farm is its alone, also while the former one still names it', async () => {
  const former = await farm('byvaly@farma.cz', '', new Date(0))
  const present = await farm('nynejsi@farma.cz', '', new Date(0))
  const assigned = { tracker_id: 'lent', from: new Date(Date.now() - 60 * MINUTE) }
  const first = TrackersAssignments.insert({ ...assigned, owner_id: former.person.userId! })
  former.put('lent')
  await Promise.all([former, present].map(({ person }) => person.follow('Orvana_CurrentTrackers_All')))
  const seen = ({ person }: typeof former) => person.all('Orvana.CurrentTrackers').length
  await former.person.until(() => seen(former) === 1)

  // The assignment is over as of a second ago, while the former machine goes on naming the unit:
  // put is not called for it again.
  TrackersAssignments.update(first, { $set: { to: new Date(Date.now() - SECOND) } })
  await former.person.until(() => !seen(former))
  TrackersAssignments.insert({ ...assigned, from: new Date(), owner_id: present.person.userId! })
  present.put('lent')
  drive('lent', Date.now() - MINUTE, Date.now())
  await writeStates()
  await present.person.until(() => seen(present) === 1)
  expect(seen(former)).toBe(0)
  // Asks for the unit by its id, as the subscription showing nothing doesn't prove that a direct
  // question is refused too.
  const ask = ({ person }: typeof former) =>
    person.call('Kelmora_CurrentTrackers_GetCurrentTrackersByIds', { tracker_id: ['lent'] })
  expect([await ask(former), await ask(present)]).toMatchObject([[], [{ last_record: { speed: 10 } }]])
})

test('a farm whose assignment was removed sees nothing more of the unit; who tries it out afterwards does', async () => {
  const now = Math.floor(Date.now() / SECOND) * SECOND
  const former = await farm('odebrana@farma.cz', '', new Date(0))
  const trying = await farm('technik@orvana.cz', '', new Date(0))
  const given = { tracker_id: 'taken', owner_id: former.person.userId!, from: new Date(now - 60 * MINUTE) }
  const assigned = TrackersAssignments.insert(given)
  const carried = [{ tracker_id: 'taken', from: given.from }]
  Machines.update(former._id, { $set: { tracker_id: 'taken', tracker_history: carried } })
  drive('taken', now - 10 * MINUTE, now)
  await writeStates()
  await former.person.follow('Orvana_CurrentTrackers_All')
  // How many trackers the farm gets by the id, and how many lines its machine's track has: [1, 1]
  // is full sight, [0, 0] none.
  const seen = async ({ person, _id }: typeof former, to: number) => [
    (await person.call<unknown[]>('Kelmora_CurrentTrackers_GetCurrentTrackersByIds', { tracker_id: ['taken'] })).length,
    (await person.call<Track>('Orvana_Machines_GetTrackByRange', ...range(_id, now - 60 * MINUTE, to))).length,
  ]
  expect(await seen(former, now)).toEqual([1, 1])

  TrackersAssignments.remove(assigned)
  await former.person.until(() => !former.person.all('Orvana.CurrentTrackers').length)
  // The machine still has the unit in tracker_id and in its history, so the loss of the assignment
  // alone must hide even the drives made while it held.
  expect(await seen(former, now)).toEqual([0, 0])

  const later = Date.now() + SECOND
  const anew = [{ tracker_id: 'taken', from: new Date(later) }]
  Machines.update(trying._id, { $set: { tracker_id: 'taken', tracker_history: anew } })
  // This drive lies ahead of the server's clock by up to five minutes, so the range asked for
  // below has to end with the drive and not with now.
  drive('taken', later, later + 5 * MINUTE)
  await writeStates()
  expect(await seen(trying, later + 5 * MINUTE)).toEqual([1, 1])
  expect(await seen(former, later + 5 * MINUTE)).toEqual([0, 0])
})

test('an assignment that ends at a time set before takes the place of the unit along', async () => {
  const { person, put } = await farm('konec@farma.cz', '', new Date(0))
  const now = Date.now()
  const to = new Date(now + 30 * MINUTE)
  TrackersAssignments.insert({ tracker_id: 'ending', owner_id: person.userId!, from: new Date(0), to })
  put('ending')
  const owner = () => CurrentTrackers.findOne({ tracker_id: 'ending' })?.company_id
  // The moment is handed in, so nobody has to wait: after one minute the assignment still has 29
  // to run, after 31 it is over.
  await followAssignments(new Date(now + MINUTE))
  expect(owner()).toBeTruthy()
  await followAssignments(new Date(now + 31 * MINUTE))
  expect(owner()).toBeUndefined()
})

test('what comes late takes its place in the track, and does not put the machine back', async () => {
  const { person, _id } = await farm('pozde@farma.cz', 'late', new Date(0))
  const now = Math.floor(Date.now() / SECOND) * SECOND
  drive('late', now - 2 * MINUTE, now)
  // Has to be written before the late reports come. Otherwise tellState would pick the newest in
  // memory, and the comparison with the stored last_record in write would not be tried.
  await writeStates()
  // Ends five seconds before the first drive begins, so the two join at the usual interval without
  // sharing a moment, and the track is expected to be one line.
  drive('late', now - 10 * MINUTE, now - 2 * MINUTE - 5 * SECOND, 0)
  await writeStates()
  const [tracker] = await person.call<{ last_record: object }[]>('Kelmora_CurrentTrackers_GetCurrentTrackersByIds', {
    tracker_id: ['late'],
  })
  expect(tracker?.last_record).toMatchObject({ local_date: new Date(now), speed: 10 })
  const track = await person.call<Track>('Orvana_Machines_GetTrackByRange', ...range(_id, now - 20 * MINUTE, now))
  expect(track.map(line => line[0]!.logger_date)).toEqual([new Date(now - 10 * MINUTE)])
})

// Times go in as UTC and are expected by the local clock. The minutes are those really passed,
// from the minute of the start to that of the end: 23:50:50 to 00:09:10 gives 19, though it lasted
// 18:20. Where the clock is changed, subtracting the shown times would give −30 instead of 30, and
// 100 instead of 40.
test.each([
  ['over midnight', '2026-02-28T22:50:50Z', '2026-02-28T23:09:10Z', '28.02.2026 23:50 00:09 19'],
  ['in the hour that comes twice', '2026-10-25T00:50:00Z', '2026-10-25T01:20:59Z', '25.10.2026 02:50 02:20 30'],
  ['over the hour that is left out', '2026-03-29T00:40:00Z', '2026-03-29T01:20:00Z', '29.03.2026 01:40 03:20 40'],
])('a ride %s stands in the trip book once, with the minutes that it took', async (when, begun, ended, row) => {
  // The titles are 13, 28 and 30 characters long, which gives each case its own unit and address.
  // A new case needs a title of another length.
  const name = `noc-${when.length}`
  const { person, _id } = await farm(`${name}@farma.cz`, name, new Date(0))
  const [from_date, to_date] = [new Date(begun), new Date(ended)]
  const ride = { from_date, to_date, duration: +to_date - +from_date, year: 2026, distance: 14_300 }
  asUser(person.userId, () => Activities.insert({ ...ride, machine_id: _id, activity_type: 'transport' }))
  const rides = async (days: number) => {
    const day = addDays(from_date, days)
    const asked = [[_id], startOfDay(day), endOfDay(day)] as const
    const [, ...rows] = await person.call<unknown[][]>('Orvana_Machines_DownloadTracks', ...asked)
    return rows.map(([date, , , , from, to, minutes]) => [date, from, to, minutes].join(' '))
  }
  // The day before, the day of the start and the day after. A ride over midnight touches two days,
  // and must be listed with the first alone.
  expect([await rides(-1), await rides(0), await rides(1)]).toEqual([[], [row], []])
})

test('the list of tracks, its sums and the trip book tell of the same rides', async () => {
  const { person, _id } = await farm('jizdy@farma.cz', 'rides', new Date(0))
  const now = Math.floor(Date.now() / SECOND) * SECOND
  const ride = (from: number, to: number) => {
    // Each ride is there both as reports and as an activity with the same bounds, so the answers
    // can be compared whichever of the two they are made from.
    drive('rides', from, to)
    const times = { from_date: new Date(from), to_date: new Date(to), duration: to - from, year: 2026 }
    asUser(person.userId, () => Activities.insert({ ...times, machine_id: _id, activity_type: 'transport' }))
  }
  ride(now - 30 * MINUTE, now - 20 * MINUTE)
  ride(now - 15 * MINUTE, now - 12 * MINUTE - 20 * SECOND) // rounds up to three minutes
  // The same bounds go to all three, and each must answer with the ten-minute ride alone. The
  // other took 160 seconds, so rounding it before it is compared with the 3 would let it in.
  const asked = [[_id], new Date(now - 40 * MINUTE), new Date(now), 3] as const
  await person.follow('Orvana_Activities_AllTransportsForMachine', ...asked)
  expect(person.all('Kelmora.Activities')).toHaveLength(1)
  expect(await person.call<unknown[]>('Orvana_Machines_DownloadTracks', ...asked)).toHaveLength(2) // with its headings
  expect(await person.call<TracksOverview>('Orvana_Machines_TrackerReport', ...asked)).toEqual({
    resLength: 1,
    moveDuration: 10 * MINUTE,
    stopDuration: 0,
  })
})

test('drivers and implements are told of when they come near and when they go', async () => {
  const { person, _id } = await farm('cipy@farma.cz', 'chips', new Date(0))
  const mac = 'E0:5A:9F:00:00:07'
  Users.update(person.userId, { $set: { 'profile.trackerId': mac } })
  const hear = async (ago: number, signal?: number) => {
    // An empty list says that the unit listened and heard nothing, while tellTurn passes over a
    // report whose chips are missing. The address is told in small letters on purpose, as it must
    // be found in capitals.
    const chips = signal === undefined ? [] : [{ mac: mac.toLowerCase(), signal }]
    void receive({ unit: 'chips', time: new Date(Date.now() - ago), chips })
    await writeStates()
  }
  await hear(9 * MINUTE, 50)
  await hear(8 * MINUTE) // missed once
  await hear(7.5 * MINUTE, 55)
  await person.follow('Orvana_CurrentActiveConnections_All')
  expect(person.all('Orvana.CurrentActiveConnections')).toMatchObject([{ device_mac: mac, machine_id: _id }])
  // The chip was last heard seven and a half minutes ago. Calling this directly spares waiting for
  // its turn in the schedule of each minute.
  await dropSilent()
  await person.until(() => !person.all('Orvana.CurrentActiveConnections').length)
  const asked = {
    idField: 'holder_id',
    id: person.userId,
    page: 0,
    itemsPerPage: -1,
    sortBy: ['date'],
    sortDesc: [false],
  }
  const { items } = await person.call<{ items: { event: string }[] }>('Orvana_TrackerEvents_GetEvents', asked)
  // Sorted by date, oldest first. One pair alone shows that the single miss in between counted
  // neither as going nor as coming again.
  expect(items.map(({ event }) => event)).toEqual(['connected', 'disconnected'])
  // idField names the field to search by, so an operator of the database in its place must be
  // refused and not run.
  await expect(person.call('Orvana_TrackerEvents_GetEvents', { ...asked, idField: '$where' })).rejects.toMatchObject({
    error: 501,
  })
})

test('a driver is no longer with the machine that its unit has left, and the next one hears him anew', async () => {
  const { person, _id, put } = await farm('prendani@farma.cz', 'swapped', new Date(0))
  const other = await person.call<string>('Kelmora_Machines_SubmitMachine', { name: 'Liaz' })
  const hear = async (ago: number) => {
    void receive({
      unit: 'swapped',
      time: new Date(Date.now() - ago),
      chips: [{ mac: 'E0:5A:9F:00:00:08', signal: 50 }],
    })
    await writeStates()
  }
  const withWhom = () => CurrentActiveConnections.find({ tracker_id: 'swapped' }).map(each => each.machine_id)
  await hear(2 * SECOND)
  expect(withWhom()).toEqual([_id])
  // Nothing is awaited before the next check, so the connection has to end within this very
  // update, not with a later report.
  put('')
  expect(withWhom()).toEqual([])
  Machines.update(other, { $set: { tracker_id: 'swapped' } })
  // Later than the first report by two seconds, as tellTurn passes over older ones. The same chip
  // so soon makes no turn, yet write hands the last report to hearChips all the same, and that
  // must connect the driver with the new machine.
  await hear(0)
  expect(withWhom()).toEqual([other])
})
