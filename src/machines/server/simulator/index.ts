import type { Position } from 'geojson'
import { startOfDay } from '../../../core/data/dates.ts'
import { oturf, partsOf } from '../../../core/data/geometry/index.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { atStart, settings } from '../../../platform/server.ts'
import { Machines } from '../../data/machineRecords.ts'
import { Positions } from '../units/positions.ts'
import { receive } from '../units/receive.ts'
import { chance, dayOfWork, EVERY, type Ground, type Leg, reportAt } from './days.ts'
import { fleet, type Habits } from './fleet.ts'
import { drivePast } from './past.ts'

const HOUR = 3_600_000
/** How far back the machines have driven when the farm is seen for the first time. */
const PAST = 48 * HOUR

/** The farm that the units drive on; nothing while it has no fields. */
function groundOf(unit: string): Ground | undefined {
  const company_id = Machines.findOne({ tracker_id: unit })?.company_id
  if (!company_id) return undefined
  const fields = Fields.find({ company_id, archived: null, valid_to: null }, { sort: { name: 1 } })
    .frozen()
    .flatMap(({ polygon }) => (polygon ? partsOf(polygon).slice(0, 1) : []))
    .filter(part => oturf.area(part) > 10_000)
  if (!fields.length) return undefined
  const corners = fields.map(field => field.coordinates[0]?.[0] ?? [0, 0])
  const mean = (axis: 0 | 1) => corners.reduce((sum, corner) => sum + (corner[axis] ?? 0), 0) / corners.length
  const yard: Position = [mean(0), mean(1)]
  return { yard, fields }
}

/** Sends what a unit has to say from one moment to another. */
function unitOf(habits: Habits, ground: Ground) {
  let day = { midnight: NaN, legs: [] as Leg[] }
  return async (from: number, to: number): Promise<void> => {
    for (let time = Math.ceil(from / EVERY.moving) * EVERY.moving; time < to; time += EVERY.moving) {
      const midnight = startOfDay(new Date(time)).getTime()
      if (day.midnight !== midnight) day = { midnight, legs: dayOfWork(habits, ground, midnight) }
      const report = reportAt(habits, day.legs, ground, time)
      if (report) void receive(report)
      // others want to be served meanwhile
      if (time % HOUR === 0) await new Promise(setImmediate)
    }
  }
}
async function drive(): Promise<void> {
  const ground = groundOf(fleet[0]!.unit)
  if (!ground) return
  const units: { habits: Habits; send: ReturnType<typeof unitOf>; told: number }[] = []
  for (const habits of fleet) {
    const send = unitOf(habits, ground)
    const now = Date.now()
    const known = Positions.latest(habits.unit)
    if (!known) await drivePast(habits, ground, new Date(now - PAST))
    await send(Math.max(now - PAST, (known?.time ?? 0) + 1), now)
    units.push({ habits, send, told: now })
  }
  setInterval(() => {
    const now = Date.now()
    for (const each of units) {
      // without a signal the unit keeps what it has, and sends it later
      if (chance(`net ${each.habits.unit} ${Math.floor(now / 90_000)}`) < 0.02) continue
      void each.send(each.told, now).catch(console.error)
      each.told = now
    }
  }, 1000).unref()
}

if (settings.sampleFarm) atStart(drive)
