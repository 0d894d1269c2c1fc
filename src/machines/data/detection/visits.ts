import type { Position } from 'geojson'
import { metresPerDegree } from '../../../core/data/geometry/ellipsoid.ts'

/** Some time on end in one place, without a longer stop. All times are milliseconds. */
export interface Visit {
  /** Nothing on the road and in the yard. */
  field: string | undefined
  /** The field just beside which the machine went all the time, while it was on none. */
  beside?: string | undefined
  from: number
  to: number
  metres: number
  begun: Position
  ended: Position
}

/** A moment of a machine that has a place. */
export interface Passing {
  time: number
  lat: number
  lng: number
  /** km/h */
  speed?: number | undefined
}

/** km/h. A road may lead across a field, where nobody works at such a speed. */
const STANDING = 1
export const FASTEST_WORK = 20

export const isDriving = ({ speed }: { speed?: number | null | undefined }): boolean => (speed ?? 0) >= STANDING

/**
 * Adds a moment to what is known of a machine's way. `pause` are the milliseconds that end a drive; at `breaks` a visit is
 * divided, though the machine goes on.
 */
export function follow(
  visits: Visit[],
  { time, lat, lng, speed = 0 }: Passing,
  fieldAt: (place: Position) => string | undefined,
  pause: number,
  fieldBeside: (place: Position) => string | undefined = () => undefined,
  breaks: readonly number[] = [],
): void {
  if (!isDriving({ speed })) return
  const place = [lng, lat]
  const mayWork = speed <= FASTEST_WORK
  const field = mayWork ? fieldAt(place) : undefined
  const beside = mayWork && !field ? fieldBeside(place) : undefined
  const last = visits.at(-1)
  const goesOn = last && time - last.to <= pause
  // also the way to the next visit: a ride leads up to the field
  if (goesOn) last.metres += metresBetween(last.ended, place)
  const isDivided = breaks.some(moment => last && last.to < moment && time >= moment)
  if (goesOn && !isDivided && last.field === field && last.beside === beside) {
    last.to = time
    last.ended = place
  } else visits.push({ field, beside, from: time, to: time, metres: 0, begun: place, ended: place })
}

/** Good for the short way from one report to the next. */
export function metresBetween([lng0 = 0, lat0 = 0]: Position, [lng1 = 0, lat1 = 0]: Position): number {
  const [east, north] = metresPerDegree(lat0)
  return Math.hypot((lng1 - lng0) * east, (lat1 - lat0) * north)
}
