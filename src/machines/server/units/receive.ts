import { clockAhead, clockIsRight } from '../../../platform/server.ts'
import { noticed } from './newReports.ts'
import { Positions } from './positions.ts'
import { tellState } from './state.ts'

/** What a GPS unit says of one moment. */
export interface Report {
  /** The id that the unit is registered by. */
  unit: string
  /** By the unit's own clock; what it could not send at once comes later with its own time. */
  time: Date
  /** Missing while the unit has no fix. */
  lat?: number
  lng?: number
  /** km/h */
  speed?: number
  /** Metres above the sea. */
  alt?: number
  accel?: number
  /** Missing where the unit doesn't tell. */
  satellites?: number
  engine?: { fuel?: number; rpm?: number; temperature?: number }
  /** All Bluetooth chips that it hears; missing when it has not listened. */
  chips?: readonly { mac: string; signal: number }[]
}

const MINUTE = 60_000

/** A clock that was ahead, and now tells other places of minutes that are known already, has been set right meanwhile. */
function timeOf(report: Report): number {
  const told = report.time.getTime()
  const time = told - clockAhead(report.unit, told)
  const isNow = time < told && Math.abs(told - Date.now()) < MINUTE
  if (!isNow || !isOtherwiseKnown(report, time)) return time
  clockIsRight(report.unit)
  return told
}

/** Whether the unit has told of that minute already, and not the same: what it repeats is of the very same moment. */
function isOtherwiseKnown({ unit, lat, lng }: Report, time: number): boolean {
  const around = Positions.read(unit, time - MINUTE / 2, time + MINUTE / 2)
  const then = around.find(known => known.time === time)
  if (!then) return around.length > 1
  const isFar = (one?: number | null, other?: number | null) => Math.abs((one ?? 0) - (other ?? 0)) > 1e-6
  return isFar(then.lat, lat) || isFar(then.lng, lng)
}

/** The one door for what units report, real ones and those of the sample farm. Answers once it is stored. */
export function receive(report: Report): Promise<void> {
  const time = timeOf(report)
  const { unit, lat, lng, speed, alt, accel, satellites, engine = {} } = report
  const hasFix = lat !== undefined && lng !== undefined
  const point = {
    time,
    ...(hasFix && { lat, lng, status: 1 }),
    speed,
    alt,
    accel,
    satellites,
    fuel: engine.fuel,
    mrpm: engine.rpm,
    mtemp: engine.temperature,
  }
  // what a unit repeats is no news
  const stored = Positions.add(unit, point, () => noticed(unit, time))
  tellState({ ...report, time: new Date(time) })
  return stored
}
