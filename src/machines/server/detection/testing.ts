/*
 * Sets up a small farm for tests and lets its tractor report as if it were driving. The ways are
 * worked out once, when the module loads; farmOf creates the machine and its field and gives back
 * drive, which turns a way into single reports for receive. What was made of them is then read
 * with worksOf, which needs the machine to exist.
 */
import type { Position } from 'geojson'
import { Activities, type Activity } from '../../../activities/data/activities.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { asUser } from '../../../platform/server.ts'
import type { Client } from '../../../platform/testing.ts'
import { Machines } from '../../data/machines.ts'
import { fieldWay, placeAt, wayOf } from '../simulator/ways.ts'
import { receive } from '../units/receive.ts'

export const MINUTE = 60_000
/**
 * About 216 by 222 metres at this latitude, which makes the 4.8 hectares that farmOf gives the
 * field.
 */
const [WEST, EAST, SOUTH, NORTH] = [15.6, 15.603, 49.6, 49.602]
export const polygon = {
  type: 'Polygon' as const,
  coordinates: [
    [
      [WEST, SOUTH],
      [EAST, SOUTH],
      [EAST, NORTH],
      [WEST, NORTH],
      [WEST, SOUTH],
    ],
  ],
}
/**
 * Moved by exactly its own width, so the two fields share an edge.
 */
export const eastOf = ({ type, coordinates }: typeof polygon) => ({
  type,
  coordinates: coordinates.map(ring => ring.map(([lng = 0, lat = 0]) => [lng + EAST - WEST, lat])),
})
export const road = wayOf([
  [15.58, 49.6],
  [WEST, SOUTH],
])
/** An hour's work. */
export const work = fieldWay(polygon, 6)
/** The same field in a quarter of an hour. */
export const sprayed = fieldWay(polygon, 24)

type Way = ReturnType<typeof wayOf>

/** A farm with a field, and a tractor whose unit tells what it is told to. */
export async function farmOf(person: Client, name: string) {
  const unit = `unit-${name}`
  const _id = await person.call<string>('Kelmora_Machines_SubmitMachine', { name: 'Zetor' })
  // At a threshold of 90, 4.32 of the 4.8 hectares count as the whole field.
  Machines.update(_id, { $set: { tracker_id: unit, transport_fuel_consumption: 30, scout_completed_threshold: 90 } })
  const field = asUser(person.userId, () =>
    Fields.insert({ name: 'Za humny', polygon, size: 4.8, valid_from: new Date(2020, 0, 1) }),
  )
  // Handed out with the farm, so a test can switch the speed off between two drives.
  const telling = { speed: true }
  const at = (time: number, [lng = 0, lat = 0]: Position, speed: number, mac?: string, teller = unit) =>
    void receive({
      unit: teller,
      time: new Date(time),
      lat,
      lng,
      ...(telling.speed && { speed }),
      satellites: 9,
      chips: mac ? [{ mac, signal: 50 }] : [],
    })
  /** Tells of a way from one minute to another, usually every ten seconds; the `whole` way may take longer. */
  const drive = (
    way: Way,
    from: number,
    to: number,
    mac?: string,
    teller = unit,
    whole = [from, to] as const,
    every = 10_000,
  ) => {
    const [begun, ended] = whole
    // In metres per millisecond, hence the 3600 below for km/h. It follows from the whole time, so
    // half of that time covers half the way.
    const speed = way.length / (ended - begun)
    // The end is left out, so a drive that starts there doesn't repeat the moment; one minute
    // gives six reports.
    for (let time = from; time < to; time += every)
      at(time, placeAt(way, speed * (time - begun)), speed * 3600, mac, teller)
  }
  return { person, _id, unit, field, drive, telling }
}
export const worksOf = ({ userId }: Client): Activity[] => {
  const { company_id } = Machines.findOne({ user_id: userId })!
  return Activities.find({ company_id }, { sort: { from_date: 1 } }).fetch()
}
