import { metresBetween } from '../../data/detection/visits.ts'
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
  /** How often each unit was the right one; the usual one needs no proof. */
  proofs: [number, number, number]
}
const ways = new Map<string, Way>()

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

interface Told {
  value: number
  /** The km/h that stand for one of it, where the message says so. */
  unit?: number
}

/** km/h of a moment, as the unit tells them. */
export function speedOf(id: string, { time, lat, lng }: Omit<Report, 'unit'>, told: Told | undefined) {
  if (!told) return undefined
  const { last, proofs }: Way = ways.get(id) ?? { proofs: [3, 0, 0] }
  const usual = UNITS[proofs.indexOf(Math.max(...proofs))]!
  const { value, unit = usual } = told
  if (lat !== undefined && lng !== undefined) {
    const now = { time: time.getTime(), lat, lng, told: value }
    const driven = last && drivenBetween(last, now)
    // a machine that has braked meanwhile proves nothing
    const isSteady = !!last?.told && Math.abs(value - last.told) < value / 5
    if (driven && isSteady && metresOf(last, now) >= SHORTEST) proofs[nearest(driven / value)]!++
    ways.set(id, { last: now, proofs })
  }
  return value * unit
}

function nearest(ratio: number): number {
  const away = UNITS.map(unit => Math.abs(Math.log(ratio / unit)))
  return away.indexOf(Math.min(...away))
}
