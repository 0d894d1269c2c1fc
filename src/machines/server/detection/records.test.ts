/*
 * Puts twenty minutes of one machine's work through writeDown on a test server and compares what
 * ends up in the books and on the map. Each case first prepares what is already there: a record
 * under the work's own id, something written by hand, a deleted proposal or an entry on the map.
 * One call to writeDown follows, and the last two columns of the table say what must be left. The
 * cases share one server, so each gets a farm and a unit of its own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../activities/server/index.ts'
import { Activities, type Activity } from '../../../activities/data/activities.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { asUser } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { Machines } from '../../data/machines.ts'
import { recordId, recordTime } from '../units/positions.ts'
import '../index.ts'
import { writeDown } from './records.ts'
import { farmOf, MINUTE, worksOf } from './testing.ts'

let server: Awaited<ReturnType<typeof testServer>>
// Vitest runs a function returned from this hook as a clean-up; void keeps the assigned server
// from being the return value.
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

/**
 * The start of the work, from which both dates and record ids are built, so at(10) is ten past
 * eight.
 */
const BEGUN = new Date(2026, 4, 5, 8).getTime()
const at = (minute: number) => new Date(BEGUN + minute * MINUTE)
/**
 * Every work begins at the same moment, so only the unit's name keeps the record ids of two cases
 * apart.
 */
let farms = 0

/** What is there when a machine's twenty minutes are written down. */
interface Before {
  /** The record that has the work's own id. */
  record?: Partial<Activity>
  /** The minute until which that record has its track; usually the tenth. */
  trackedUntil?: number
  /** What somebody has written down himself. */
  written?: Partial<Activity>
  /** What the map shows of the same work. */
  shown?: { land_area_ids?: string[]; machine_id?: string }
  /** Somebody has deleted the proposal of these minutes. */
  isDeleted?: boolean
}
const FIELD = 'za-humny'
const onField = { land_areas: [{ land_area_id: FIELD }] }
const ride = { activity_type: 'transport', proposed_by_scout: true }
/**
 * A null for the field is what writeDown itself notes for land that the track has touched but
 * nobody has measured yet.
 */
const proposal = {
  activity_type: 'scout_undecided',
  proposed_by_scout: true,
  is_not_confirmed: true,
  ...onField,
  telematics: { avgSpeed: 9, land: { [FIELD]: null } },
}

// The columns are name, what is there before, where the machine is, whether it goes on, then books
// and map. Books are sorted by from_date, with the minutes of the first and last record; a type
// without minutes has no track attached.
test.each<[string, Before, 'field' | 'road', 'open' | 'over', string[], string[]]>([
  ['work goes on', {}, 'field', 'open', ['scout_undecided 0-20'], ['at work']],
  ['work is over', {}, 'field', 'over', ['scout_undecided 0-20'], ['ended']],
  ['a ride goes on', {}, 'road', 'open', [], ['at work']],
  ['a ride is over', {}, 'road', 'over', ['transport 0-20'], []],
  ['a proposal follows its track', { record: proposal }, 'field', 'open', ['scout_undecided 0-20'], ['at work']],
  [
    'a proposal goes on beside what somebody has written down since',
    { record: proposal, written: { activity_type: 'cutting', ...onField, from_date: at(1) } },
    'field',
    'open',
    ['scout_undecided 0-20', 'cutting'],
    ['at work'],
  ],
  ['the first minutes looked like a ride', { record: ride }, 'field', 'open', ['scout_undecided 0-20'], ['at work']],
  [
    'a ride that somebody has written on stays one',
    { record: { ...ride, note: 'Pro osivo' } },
    'field',
    'open',
    ['transport 0-20'],
    ['at work'],
  ],
  [
    'the first minutes of what somebody has written down looked like a ride',
    { record: ride, written: { activity_type: 'cutting', ...onField } },
    'field',
    'open',
    ['cutting 0-20'],
    [],
  ],
  [
    'somebody has written the work down',
    { written: { activity_type: 'cutting', ...onField } },
    'field',
    'open',
    ['cutting 0-20'],
    [],
  ],
  [
    'somebody has written the ride down',
    { written: { activity_type: 'transport' } },
    'road',
    'over',
    ['transport 0-20'],
    [],
  ],
  [
    'somebody has written down work on another field',
    { written: { activity_type: 'cutting', land_areas: [{ land_area_id: 'niva' }] } },
    'field',
    'open',
    ['cutting', 'scout_undecided 0-20'],
    ['at work'],
  ],
  [
    'somebody has written down the first half, and the track is shared out by it',
    { record: { activity_type: 'cutting', ...onField } },
    'field',
    'open',
    ['cutting 0-20'],
    [],
  ],
  [
    'his record had the track of the whole work',
    { record: { activity_type: 'cutting', ...onField }, trackedUntil: 40 },
    'field',
    'open',
    ['cutting 0-20'],
    [],
  ],
  ['somebody has deleted the work', { isDeleted: true }, 'field', 'open', [], ['at work']],
  ['somebody has deleted the ride', { isDeleted: true }, 'road', 'over', [], []],
  [
    'somebody has deleted the proposal while the map showed the work',
    { shown: { land_area_ids: [FIELD] } },
    'field',
    'open',
    [],
    ['at work'],
  ],
  ['another machine carries the unit, too', { shown: { machine_id: 'liaz' } }, 'field', 'open', [], []],
  [
    'the ride of another machine that carries the unit, too',
    { record: { ...ride, machine_id: 'liaz' } },
    'field',
    'open',
    ['transport 0-10'],
    [],
  ],
])('%s', async (_, { record, trackedUntil = 10, written, shown, isDeleted }, where, state, books, map) => {
  const person = await server.person(`zapis-${++farms}@farma.cz`)
  const { _id: machine_id, unit } = await farmOf(person, `zapis-${farms}`)
  // With no other people known, crewOf falls back on this usual driver, whose id the last
  // expectation looks for.
  Machines.update(machine_id, { $set: { default_driver_id: person.userId } })
  // Read after the update, as writeDown takes the driver from the machine it is handed.
  const machine = Machines.findOne(machine_id)!
  const { company_id, user_id } = machine
  const id = recordId(unit, BEGUN)
  // The case's own values come last, so they may replace the machine or the beginning.
  const insert = (work: Partial<Activity>) =>
    asUser(person.userId, () =>
      Activities.insert({ company_id, user_id, machine_id, from_date: at(0), to_date: at(20), year: 2026, ...work }),
    )
  // The stored record ends at minute ten, so the work brings ten new minutes to it.
  const track = { first_record_id: id, last_record_id: recordId(unit, at(trackedUntil).getTime()), to_date: at(10) }
  if (record) insert({ _id: id, ...track, driver_id: undefined, ...record })
  if (written) insert(written)
  if (isDeleted) Activities.remove(insert({ ...proposal, closed: at(20) }))
  // A machine_id in the case replaces the farm's own, and such an entry is not found when the map
  // is read below.
  if (shown) CurrentActivities.insert({ _id: id, machine_id, company_id, ...shown })

  const [from, to] = [BEGUN, at(20).getTime()]
  // Without fields the same minutes are a ride, which becomes a transport once it is over.
  const fields = where === 'field' ? [{ id: FIELD, from, to, duration: to - from, visits: [from] }] : []
  // 3000 metres in twenty minutes give 3000 / 1,200,000 * 3600 = 9 km/h, the avgSpeed that the
  // proposal above already has.
  const way = { from, to, metres: 3000, driven: to - from, begun: [15.6, 49.6], ended: [15.6, 49.6] }
  const people = writeDown(machine, { id, ...way, fields, isPast: false }, [], state === 'over')

  // Turns a record's id back into minutes since the beginning: the one from twenty past eight
  // gives 20.
  const minute = (record: string) => (recordTime(record) - BEGUN) / MINUTE
  const inBooks = worksOf(person).map(({ activity_type, first_record_id: first, last_record_id: last }) =>
    first && last ? `${activity_type} ${minute(first)}-${minute(last)}` : activity_type,
  )
  const onMap = CurrentActivities.find({ machine_id })
    .fetch()
    .map(({ closed }) => (closed ? 'ended' : 'at work'))
  expect([inBooks, onMap]).toEqual([books, map])
  // The driver is named just while the map shows the machine at work, even if the proposal was
  // deleted and the books stay empty.
  expect(people).toEqual(map.includes('at work') ? [person.userId] : [])
})
