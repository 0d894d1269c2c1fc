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
  /** The km/h that one of its numbers stands for, as far as is known. */
  unit: number
  /** How often each unit was the right one. The usual one is right until another has shown twice. */
  proofs: number[]
  last?: Told
  /** Since when its way is compared next, and the way that it has told of since then: many a unit tells of each few metres. */
  begun?: Moment
  told: number
}
type Told = Moment & { speed: number }
const ways = new Map<string, Way>()

function wayOf(id: string): Way {
  const known = ways.get(id)
  if (known) return known
  const unit = CurrentTrackers.findOne({ tracker_id: id })?.speed_unit ?? UNITS[0]
  const way: Way = { unit, proofs: UNITS.map(each => (each === unit ? 1.5 : 0)), told: 0 }
  ways.set(id, way)
  return way
}

/** km/h that one of a unit's numbers stands for, if it tells any. */
export const speedUnitOf = (id: string): number | undefined => ways.get(id)?.unit

/** Milliseconds after which a way may have led anywhere, and metres that are no mere inaccuracy. */
export const LONGEST = 60_000
const SHORTEST = 50
/** Of a way that is no longer than that. */
const INACCURACY = 0.1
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

/** km/h of a moment, as the unit tells them: `unit` are those that stand for one of it, where the message says so. */
export function speedOf(
  id: string,
  { time, lat, lng }: Omit<Report, 'unit'>,
  told: { value: number; unit?: number } | undefined,
) {
  if (!told) return undefined
  const way = wayOf(id)
  const { value, unit = way.unit } = told
  if (lat !== undefined && lng !== undefined) compare(way, { time: time.getTime(), lat, lng, speed: value })
  return value * unit
}

function compare(way: Way, now: Told): void {
  const { last, begun } = way
  way.last = now
  // a machine that has braked meanwhile proves nothing
  const isSteady = !!last && Math.abs(now.speed - last.speed) < now.speed / 5
  if (!isSteady || !begun || Math.abs(now.time - begun.time) > LONGEST) return beginAt(way, now)
  way.told += (now.speed * Math.abs(now.time - last.time)) / 3600
  const metres = metresOf(begun, now)
  if (metres < SHORTEST) return
  prove(way, metres / way.told)
  beginAt(way, now)
}

function beginAt(way: Way, now: Moment): void {
  way.begun = now
  way.told = 0
}

/** The straight line is shorter than a way with turns, which then fits no unit, or seldom. */
function prove(way: Way, ratio: number): void {
  const fitting = UNITS.findIndex(unit => Math.abs(ratio / unit - 1) < INACCURACY)
  if (fitting < 0) return
  way.proofs[fitting]!++
  way.unit = UNITS[way.proofs.indexOf(Math.max(...way.proofs))]!
}
