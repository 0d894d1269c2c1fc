import { CurrentTrackers } from '../../data/currentTrackers.ts'
import { isDriving, metresBetween } from '../../data/detection/visits.ts'
import type { Report } from './receive.ts'

// Speeds in parameters are in knots as a rule, but some apps let people choose. What a unit means by its numbers shows in
// the way that it covers meanwhile.

/** km/h that one may stand for: a knot, a kilometre an hour, a metre a second. */
const UNITS = [1.852, 1, 3.6] as const

interface Moment {
  time: number
  lat: number
  lng: number
}
interface Way {
  last?: Moment & { told: number }
  /** What is compared next: many a unit tells of each few metres. */
  stretch?: { begun: Moment; metres: number; told: number }
  /** How often each unit was the right one. The usual one is right until another has shown twice. */
  proofs: number[]
}
const ways = new Map<string, Way>()

function wayOf(id: string): Way {
  const known = ways.get(id)
  if (known) return known
  const usual = CurrentTrackers.findOne({ tracker_id: id })?.speed_unit ?? UNITS[0]
  const way: Way = { proofs: UNITS.map(unit => (unit === usual ? 1.5 : 0)) }
  ways.set(id, way)
  return way
}

const usualIn = ({ proofs }: Way): number => UNITS[proofs.indexOf(Math.max(...proofs))]!

/** km/h that one of a unit's numbers stands for, if it tells any. */
export function speedUnitOf(id: string): number | undefined {
  const way = ways.get(id)
  return way && usualIn(way)
}

/** Milliseconds after which a way may have led anywhere, and metres that are no mere inaccuracy. */
export const LONGEST = 60_000
const SHORTEST = 50
/** km/h that no machine of a farm drives: its place has jumped. */
const JUMP = 150

const metresOf = (one: Moment, other: Moment) => metresBetween([one.lng, one.lat], [other.lng, other.lat])

/** km/h of the way from one place to the next, where that tells anything. */
export function drivenBetween(one: Moment, other: Moment): number | undefined {
  const pause = Math.abs(other.time - one.time)
  if (!pause || pause > LONGEST) return undefined
  const driven = (metresOf(one, other) / pause) * 3600
  return driven <= JUMP ? driven : undefined
}

/**
 * km/h with which a machine has come to a place from those of the minute before, the last of them next to it. The place of one
 * that stands wanders by some metres, and soon comes back.
 */
export function drivenTo(place: Moment, before: readonly Moment[]): number | undefined {
  const driven = before.length ? drivenBetween(before.at(-1)!, place) : undefined
  if (!driven || !isDriving({ speed: driven })) return driven
  const pause = place.time - before[0]!.time
  const hasLeft = before.some(each => isDriving({ speed: (metresOf(each, place) / pause) * 3600 }))
  return hasLeft ? driven : 0
}

interface Told {
  value: number
  /** The km/h that stand for one of it, where the message says so. */
  unit?: number
}

/** km/h of a moment, as the unit tells them. */
export function speedOf(id: string, { time, lat, lng }: Omit<Report, 'unit'>, told: Told | undefined) {
  if (!told) return undefined
  const way = wayOf(id)
  const { value, unit = usualIn(way) } = told
  if (lat !== undefined && lng !== undefined) compare(way, { time: time.getTime(), lat, lng, told: value })
  return value * unit
}

function compare(way: Way, now: NonNullable<Way['last']>): void {
  const { last, proofs, stretch = { begun: last ?? now, metres: 0, told: 0 } } = way
  way.last = now
  delete way.stretch
  // a machine that has braked meanwhile proves nothing
  const isSteady = !!last?.told && Math.abs(now.told - last.told) < now.told / 5
  if (!isSteady || !drivenBetween(last, now)) return
  const [metres, pause] = [metresOf(last, now), Math.abs(now.time - last.time)]
  const whole = { ...stretch, metres: stretch.metres + metres, told: stretch.told + (now.told * pause) / 3600 }
  if (metresOf(whole.begun, now) >= SHORTEST) proofs[nearest(whole.metres / whole.told)]!++
  else if (Math.abs(now.time - whole.begun.time) < LONGEST) way.stretch = whole
}

function nearest(ratio: number): number {
  const away = UNITS.map(unit => Math.abs(Math.log(ratio / unit)))
  return away.indexOf(Math.min(...away))
}
