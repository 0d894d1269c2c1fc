import { Activities, type Activity } from '../../../activities/data/activityRecords.ts'
import { Fuel } from '../../../core/data/fuel.ts'
import { round } from '../../../core/data/numbers.ts'
import { ownedWhere } from '../../../platform/data.ts'
import type { Delivered } from '../importing.ts'
import { drivers, sale } from '../stations/sampleStations.ts'

const MINUTE = 60_000
/** Litres that go into a machine at once. */
const TANK = 320
/** With less gone nobody drives to the station. */
const WORTH_IT = 110

/** Work on the fields for which a machine has no longer been filled up from the farm's own tank. */
export function stationWork(machine_id: string, since: Date, until: Date): Activity[] {
  const during = { machine_id, archived: null, done: true, to_date: { $gt: since, $lte: until } }
  const works = Activities.find(ownedWhere(during), { sort: { to_date: 1 } }).fetch()
  return works.flatMap(work => {
    if (!work.land_areas?.length || !work.fuel?.consumed) return []
    const { consumed, unit } = work.fuel
    Activities.update(work._id, { $set: { fuel: { consumed, unit } } })
    return [work]
  })
}

/** A machine's fillings after its work, of about as much as its records say that it burned. */
export function filledAfter(works: readonly Activity[], device: { uk_device: string }, driverId: string): Delivered[] {
  const fillings: Delivered[] = []
  let gone = 0
  for (const work of works) {
    gone += Fuel.getFuelTaken(work) ?? 0
    if (gone < WORTH_IT) continue
    const driver = work.driver_id === driverId ? drivers.driver : drivers.farmer
    // the records never are quite right
    let litres = round(gone * (0.94 + ((fillings.length * 7) % 13) / 100), 2)
    for (let time = work.to_date.getTime() + 25 * MINUTE; litres > 0; time += 9 * MINUTE) {
      const now = Math.min(litres, TANK)
      fillings.push(sale(new Date(Math.round(time / MINUTE) * MINUTE), { device, driver, litres: now }))
      litres = round(litres - now, 2)
    }
    gone = 0
  }
  return fillings
}
