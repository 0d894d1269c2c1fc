import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import { Users } from '../../../accounts/data/users.ts'
import { testServer } from '../../../platform/testing.ts'
import { Machines } from '../../data/machines.ts'
import type { Track, TracksOverview } from '../../data/tracks.ts'
import { TrackersAssignments } from '../../data/trackersAssignments.ts'
import '../index.ts'
import { dropSilent } from './chips.ts'
import { receive } from './receive.ts'
import { writeStates } from './state.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(async () => {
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
  if (tracker_id) Machines.update(_id, { $set: { tracker_history: [{ tracker_id, from: since }] } })
  put(tracker_id)
  return { person, _id, put }
}

/** Drives east, a report every five seconds. */
function drive(unit: string, from: number, to: number, speed = 10): void {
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
  const given = { tracker_id: 'shared', from: new Date(now - 180 * MINUTE) }
  TrackersAssignments.insert({ ...given, owner_id: first.person.userId!, to: new Date(handover) })
  TrackersAssignments.insert({ ...given, owner_id: second.person.userId!, from: new Date(handover + SECOND) })
  drive('shared', handover - 10 * MINUTE, handover - 5 * MINUTE)
  drive('shared', handover + 5 * MINUTE, handover + 7 * MINUTE)

  const seen = async ({ person }: typeof first, _id: string) => {
    const track = await person.call<Track>('Orvana_Machines_GetTrackByRange', ...range(_id, now - 180 * MINUTE, now))
    return track.map(line => [line[0]!, line.at(-1)!].map(record => record.logger_date.getTime() - handover))
  }
  expect(await seen(first, first._id)).toEqual([[-10 * MINUTE, -5 * MINUTE]])
  expect(await seen(second, second._id)).toEqual([[5 * MINUTE, 7 * MINUTE]])
  expect(await seen(second, first._id)).toEqual([])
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
  eva.put('')
  karel.put('moved')
  await karel.person.until(() => places()[1]!.length > 0)
  expect(places()).toEqual([[], [false]])
})

test('what comes late takes its place in the track, and does not put the machine back', async () => {
  const { person, _id } = await farm('pozde@farma.cz', 'late', new Date(0))
  const now = Math.floor(Date.now() / SECOND) * SECOND
  drive('late', now - 2 * MINUTE, now)
  await writeStates()
  drive('late', now - 10 * MINUTE, now - 2 * MINUTE - 5 * SECOND, 0)
  await writeStates()
  const [tracker] = await person.call<{ last_record: object }[]>('Kelmora_CurrentTrackers_GetCurrentTrackersByIds', {
    tracker_id: ['late'],
  })
  expect(tracker?.last_record).toMatchObject({ local_date: new Date(now), speed: 10 })
  const asked = [[_id], new Date(now - 20 * MINUTE), new Date(now), 1] as const
  expect(await person.call<TracksOverview>('Orvana_Machines_TrackerReport', ...asked)).toEqual({
    resLength: 1,
    moveDuration: 2 * MINUTE,
    stopDuration: 8 * MINUTE,
  })
})

test('drivers and implements are told of when they come near and when they go', async () => {
  const { person, _id } = await farm('cipy@farma.cz', 'chips', new Date(0))
  const mac = 'E0:5A:9F:00:00:07'
  Users.update(person.userId, { $set: { 'profile.trackerId': mac } })
  const hear = async (ago: number, signal?: number) => {
    const chips = signal === undefined ? [] : [{ mac: mac.toLowerCase(), signal }]
    void receive({ unit: 'chips', time: new Date(Date.now() - ago), chips })
    await writeStates()
  }
  await hear(9 * MINUTE, 50)
  await hear(8 * MINUTE) // missed once
  await hear(7.5 * MINUTE, 55)
  await person.follow('Orvana_CurrentActiveConnections_All')
  expect(person.all('Orvana.CurrentActiveConnections')).toMatchObject([{ device_mac: mac, machine_id: _id }])
  dropSilent()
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
  expect(items.map(({ event }) => event)).toEqual(['connected', 'disconnected'])
  await expect(person.call('Orvana_TrackerEvents_GetEvents', { ...asked, idField: '$where' })).rejects.toMatchObject({
    error: 501,
  })
})
