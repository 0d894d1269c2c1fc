import type { Position } from 'geojson'
import { addDays, startOfDay } from '../../../core/data/dates.ts'
import { oturf, partsOf } from '../../../core/data/geometry/index.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { idTime } from '../../../platform/data.ts'
import { atStart, sample, samplePerson, settings, turn } from '../../../platform/server.ts'
import { Machines } from '../../data/machineRecords.ts'
import { detect } from '../detection/follow.ts'
import { allMeasured } from '../detection/measuring.ts'
import { Positions } from '../units/positions.ts'
import { receive } from '../units/receive.ts'
import { chance, dayOfWork, EVERY, type Ground, type Leg, reportAt, SHIFT } from './days.ts'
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
  let day = { from: 0, to: 0, legs: [] as Leg[] }
  return async (from: number, to: number): Promise<void> => {
    for (let time = Math.ceil(from / EVERY.moving) * EVERY.moving; time < to; time += EVERY.moving) {
      if (time >= day.to) day = dayAt(time, habits, ground)
      const report = reportAt(habits, day.legs, ground, time)
      if (report) void receive(report)
      // others want to be served meanwhile
      if (time % HOUR === 0) await turn()
    }
  }
}

function dayAt(time: number, habits: Habits, ground: Ground) {
  const midnight = startOfDay(new Date(time))
  const from = midnight.getTime()
  return { from, to: startOfDay(addDays(midnight, 1)).getTime(), legs: dayOfWork(habits, ground, from) }
}

/** Drives everything that has not been driven yet, and answers with the units that go on from there. */
async function catchUp(afterEach?: () => Promise<void>) {
  const ground = groundOf(fleet[0]!.unit)
  const units: { habits: Habits; send: ReturnType<typeof unitOf>; told: number }[] = []
  // whoever sees the farm for the first time finds its driver at work
  const firstSeen = idTime(samplePerson('driver')).getHours()
  const shift = (firstSeen + 24 - SHIFT / 2) % 24
  for (const each of ground ? fleet : []) {
    const habits = { ...each, shift }
    const send = unitOf(habits, ground!)
    const now = Date.now()
    const known = Positions.latest(habits.unit)
    if (!known) await drivePast(habits, ground!, new Date(now - PAST))
    await send(Math.max(now - PAST, (known?.time ?? 0) + 1), now)
    units.push({ habits, send, told: now })
    await (afterEach?.() ?? turn())
  }
  return units
}

// what was driven before belongs to the farm as it is first seen, and is worked out once, not at each start of a copy
sample('drives', ['fields', 'machines', 'activities'], async () => {
  // the land that one machine has worked is measured while the next one drives
  await catchUp(() => detect())
  await allMeasured()
})

async function drive(): Promise<void> {
  const units = await catchUp()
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
