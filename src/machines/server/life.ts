/*
 * Gives a simulated life of a farm its steps for machines: buying, saving, selling, and two
 * comparisons of detected work. For the comparisons two tracked machines drive the same way over
 * the same field at the same times, and differ only in how or when their units report it. The
 * proposals made from both are written as plain texts and must be equal, or the step throws. A
 * step that lacks a field or a machine it needs returns undefined and does nothing.
 */
import type { Polygon } from 'geojson'
import * as fc from 'fast-check'
import { Activities } from '../../activities/data/activities.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import { type LifeOfArea, step } from '../../platform/testing.ts'
import { Machines, MachinesApi } from '../data/machines.ts'
import { detect } from './detection/follow.ts'
import { allMeasured } from './detection/measuring.ts'
import { fieldWay, placeAt } from './simulator/ways.ts'
import { receive } from './units/receive.ts'

const MINUTE = 60_000
/**
 * The _id settles the order of machines created at the same moment, so that a chosen number does
 * not fall on one or the other by chance.
 */
const machines = () => Machines.find({ deleted: { $ne: true } }, { sort: { created: 1, _id: 1 } }).fetch()
const chosen = fc.nat(50)

/** They drive the same ways: what the first tells at once comes from the second in pieces. */
const UNITS = ['vcelku', 'po-castech'] as const
/** Minutes between two pieces. */
const PIECE = 15
/**
 * Looked up anew for each step, since a unit may have moved to another machine by then, or its
 * machine may have been sold.
 */
const trackers = () => UNITS.map(tracker_id => Machines.findOne({ tracker_id, deleted: { $ne: true } }))
const drawn = () =>
  Fields.find({ archived: null, valid_to: null }, { sort: { created: 1, name: 1, _id: 1 } })
    .fetch()
    .filter(({ polygon }) => polygon?.type === 'Polygon')

/** A drive over a field: gives what tells of some of its minutes. */
function driveOn({ polygon }: Field, begun: number, minutes: number) {
  // The cast rests on the filter in drawn(), which lets through fields with a single polygon
  // alone.
  const way = fieldWay(polygon as Polygon, 36)
  // Kilometres over hours: a length of 6000 in 30 minutes gives 6 / 0.5 = 12.
  const speed = way.length / 1000 / (minutes / 60)
  return (unit: string, from: number, to: number) => {
    // The end is left out, so that neighbouring pieces do not tell a moment twice: 0 to 15 stops
    // at 14.5, and 15 to 30 starts at 15. Steps of a half add up exactly, so both units get the
    // same times.
    for (let minute = from; minute < to; minute += 0.5) {
      const [lng = 0, lat = 0] = placeAt(way, (way.length * minute) / minutes)
      void receive({ unit, time: new Date(begun + minute * MINUTE), lat, lng, speed, satellites: 9, chips: [] })
    }
  }
}

/** What is proposed for a machine since then. */
async function worksSince(machine_id: string, from: number) {
  // Measuring has to be finished first, as the covered area and the distance are part of the
  // compared text.
  await allMeasured()
  const proposed = { machine_id, is_not_confirmed: true, from_date: { $gte: new Date(from) } }
  return Activities.find(proposed, { sort: { from_date: 1 } })
    .fetch()
    .map(({ activity_type, from_date, to_date, land_areas = [], distance = 0 }) =>
      [
        activity_type,
        ...[from_date, to_date].map(date => Math.round((date.getTime() - from) / MINUTE)),
        ...land_areas.map(({ land_area_id, covered_area }) => `${covered_area} ha of ${land_area_id}`),
        `${Math.round(distance)} m`,
      ].join(' '),
    )
}

export const life: LifeOfArea = {
  async begin(life) {
    for (const name of ['Zetor', 'Fendt'])
      await life.call(MachinesApi.submitMachine, { name, refueling_machine_pairing_key: `chip ${name}` })
    for (const tracker_id of UNITS) await life.call(MachinesApi.submitMachine, { name: tracker_id, tracker_id })
  },

  steps: {
    'two tractors tell of the same work, one at once and one in pieces': step({
      given: fc.record({ chosen, minutes: fc.integer({ min: 20, max: 90 }) }),
      async take(life, { chosen, minutes }) {
        const field = life.pick(drawn(), chosen)
        const [whole, inPieces] = trackers()
        if (!field || !whole || !inPieces) return undefined
        // Read before the wait: the times of the drive rest on this value, and worksSince uses it
        // to leave out the works of earlier steps.
        const begun = Date.now()
        const tell = driveOn(field, begun, minutes)
        life.wait(24 * 60)
        tell(whole.tracker_id, 0, minutes)
        // A drive of 40 minutes comes as 0–15, 15–30 and 30–40; Math.min cuts the last piece.
        for (let minute = 0; minute < minutes; minute += PIECE) {
          tell(inPieces.tracker_id, minute, Math.min(minutes, minute + PIECE))
          // Run after every piece, so that detection meets the work half told and has to carry it
          // on.
          await detect()
        }
        const [one, other] = [await worksSince(whole._id, begun), await worksSince(inPieces._id, begun)]
        if (one.join() !== other.join())
          throw new Error(`${one.join(', ')} at once became ${other.join(', ')} in pieces`)
        return `${minutes} minutes on ${field.name}, ${one.length} works`
      },
    }),
    'a tracker goes to another machine and tells late what it drove in the former one': step({
      given: fc.record({ chosen, minutes: fc.integer({ min: 20, max: 90 }) }),
      async take(life, { chosen, minutes }) {
        const field = life.pick(drawn(), chosen)
        const [whole, former] = trackers()
        const next = life.pick(
          machines().filter(({ tracker_id }) => !tracker_id),
          chosen,
        )
        if (!field || !whole || !former || !next) return undefined
        const { tracker_id } = former
        const begun = Date.now()
        const tell = driveOn(field, begun, minutes)
        // Five minutes more than the drive takes, so that the unit changes machines after the last
        // minute that it will tell of.
        life.wait(minutes + 5)
        tell(whole.tracker_id, 0, minutes)
        // The former machine has to let go first: a unit that still sits in one machine is refused
        // to another.
        await life.call(MachinesApi.submitMachine, { _id: former._id, tracker_id: '' })
        await life.call(MachinesApi.submitMachine, { _id: next._id, tracker_id })
        life.wait(24 * 60)
        // The unit sits in the next machine by now, yet these minutes date from before the change
        // and have to be counted to the former one.
        tell(tracker_id, 0, minutes)
        await detect()
        const [one, other] = [await worksSince(whole._id, begun), await worksSince(former._id, begun)]
        // Anything found here was credited to the machine that carries the unit now instead of the
        // one that drove.
        const strange = await worksSince(next._id, begun)
        if (one.join() !== other.join() || strange.length)
          throw new Error(`${one.join(', ')} became ${other.join(', ')}, and ${strange.join(', ')} of ${next.name}`)
        return `${tracker_id} from ${former.name} to ${next.name}, ${one.length} works`
      },
    }),
    'buy a machine': step({
      given: fc.constant(0),
      keeps: 'everything',
      async take(life) {
        const name = `Stroj ${machines().length}`
        await life.call(MachinesApi.submitMachine, { name, refueling_machine_pairing_key: `chip ${name}` })
        return name
      },
    }),
    'save a machine as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const machine = life.pick(machines(), chosen)
        if (!machine) return undefined
        const { _id, name, type, refueling_machine_pairing_key } = machine
        // Fields that are not sent stay as they are, so these four with their stored values must
        // change nothing.
        await life.call(MachinesApi.submitMachine, { _id, name, type, refueling_machine_pairing_key })
        return name
      },
    }),
    'sell a machine': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const machine = life.pick(machines(), chosen)
        if (!machine) return undefined
        await life.call(MachinesApi.removeMachine, { _id: machine._id })
        return machine.name
      },
    }),
  },
}
