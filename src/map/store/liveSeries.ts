import type { TelematicsSample } from '../../machines/data/tracks.ts'
import type { CurrentTracker, TrackerRecord } from '../data/trackers.ts'

const LONGEST = 5 * 60_000

/** What a unit says beside its place, when all of its record is asked for. */
type WholeRecord = TrackerRecord & { logger_date?: Date | string; alt?: number; accel?: number }
interface Engine {
  t?: number
  s?: number
  f?: number
}

/** The last minutes of a machine as its live graphs read them, with what its unit has just reported. */
export function grown(series: readonly TelematicsSample[], tracker: CurrentTracker): readonly TelematicsSample[] {
  const record: WholeRecord = tracker.last_position_record ?? tracker.last_record ?? {}
  // the light record that comes of all machines does not tell its time
  if (!record.logger_date) return series
  const time = new Date(record.logger_date)
  const last = series.at(-1)
  const { speed, alt, accel } = record
  const sample = {
    time,
    speed: speed === undefined ? undefined : asNumber(speed),
    alt,
    accel,
    ...engineOf(tracker, last),
  }
  // a chip that comes into reach changes the tracker, too
  if (last?.time.getTime() === time.getTime()) return [...series.slice(0, -1), sample]
  const isFull = !!series[0] && time.getTime() - series[0].time.getTime() > LONGEST
  return [...series.slice(isFull ? 1 : 0), sample]
}

/** Engines report less often than places: their curves must not fall to zero in between. */
function engineOf(tracker: CurrentTracker, last: TelematicsSample | undefined) {
  const { moto } = tracker as { moto?: Engine | null }
  return moto
    ? { fuel: moto.f, mrpm: moto.s, mtemp: moto.t }
    : { fuel: last?.fuel, mrpm: last?.mrpm, mtemp: last?.mtemp }
}

const asNumber = (speed: number | string): number => Number(String(speed).replace(',', '.')) || 0
