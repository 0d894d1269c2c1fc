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
  /** How often each unit was the right one lately. The usual one is right until another has shown twice. */
  proofs: number[]
  /**
   * Where it is compared next from, as many a unit tells of each few metres; the latest first. What it has kept may come in
   * turns with what it does now.
   */
  begun: Told[]
}
type Told = Moment & { speed: number }
const ways = new Map<string, Way>()

function wayOf(id: string): Way {
  const known = ways.get(id)
  if (known) return known
  const unit = CurrentTrackers.findOne({ tracker_id: id })?.speed_unit ?? UNITS[0]
  const way: Way = { unit, proofs: UNITS.map(each => (each === unit ? 1.5 : 0)), begun: [] }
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
/** Of what was proved before, so much counts beside the next proof: people choose another unit, or another app. */
const REMEMBERED = 0.9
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
  // what one kind of message means says nothing of the others
  if (told.unit) return told.value * told.unit
  const way = wayOf(id)
  if (lat !== undefined && lng !== undefined) compare(way, { time: time.getTime(), lat, lng, speed: told.value })
  return told.value * way.unit
}

/** Messages may come in any order, so each is compared with one that lies near it in time. */
function compare(way: Way, now: Told): void {
  const begun = way.begun.find(({ time }) => Math.abs(now.time - time) <= LONGEST)
  // a machine that has braked meanwhile proves nothing
  if (begun && Math.abs(now.speed - begun.speed) < now.speed / 5) {
    const metres = metresOf(begun, now)
    if (metres < SHORTEST) return
    const driven = (metres / Math.abs(now.time - begun.time)) * 3600
    prove(way, driven / ((now.speed + begun.speed) / 2))
  }
  way.begun = [now, ...way.begun.filter(each => each !== begun)].slice(0, 2)
}

/** The straight line is shorter than a way with turns, which then fits no unit, or seldom. */
function prove(way: Way, ratio: number): void {
  const fitting = UNITS.findIndex(unit => Math.abs(ratio / unit - 1) < INACCURACY)
  if (fitting < 0) return
  way.proofs = way.proofs.map((proofs, i) => proofs * REMEMBERED + (i === fitting ? 1 : 0))
  way.unit = UNITS[way.proofs.indexOf(Math.max(...way.proofs))]!
}
