import { clockAhead } from '../../../platform/server.ts'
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

/** The one door for what units report, real ones and those of the sample farm. Answers once it is stored. */
export function receive(report: Report): Promise<void> {
  const told = report.time.getTime()
  const time = told - clockAhead(report.unit, told)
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
