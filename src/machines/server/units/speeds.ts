import { metresBetween } from '../../data/detection/visits.ts'
import type { Report } from './receive.ts'

// Speeds in parameters are in knots as a rule, but some apps let people choose. What a unit means by its numbers shows in
// the way that it covers meanwhile.

/** km/h that one may stand for: a knot, a kilometre an hour, a metre a second. */
const UNITS = [1.852, 1, 3.6] as const

interface Way {
  last?: { time: number; place: [lng: number, lat: number]; told: number | undefined; kmh: number | undefined }
  /** How often each unit was the right one; the usual one needs no proof. */
  proofs: [number, number, number]
}
const ways = new Map<string, Way>()

/** Milliseconds after which a way may have led anywhere, and metres that are no mere inaccuracy. */
const LONGEST = 60_000
const SHORTEST = 50
/** km/h that no machine of a farm drives: its place has jumped. */
const JUMP = 150

interface Told {
  value: number
  /** The km/h that stand for one of it, where the message says so. */
  unit?: number
}

/** km/h of a moment, from what the unit tells; where it tells nothing, from its way. */
export function speedOf(id: string, { time, lat, lng }: Omit<Report, 'unit'>, told: Told | undefined) {
  const way: Way = ways.get(id) ?? { proofs: [3, 0, 0] }
  const { last, proofs } = way
  const usual = UNITS[proofs.indexOf(Math.max(...proofs))]!
  const said = told && told.value * (told.unit ?? usual)
  if (lat === undefined || lng === undefined) return said
  // once more, as it hadn't heard our answer
  if (last?.time === time.getTime()) return last.kmh

  const pause = last ? Math.abs(time.getTime() - last.time) : Infinity
  const metres = pause <= LONGEST ? metresBetween(last!.place, [lng, lat]) : undefined
  const driven = metres === undefined ? undefined : (metres / pause) * 3600
  const covered = driven !== undefined && driven <= JUMP ? driven : undefined
  // a machine that has braked meanwhile proves nothing
  const isSteady = !!told?.value && !!last?.told && Math.abs(told.value - last.told) < told.value / 5
  if (isSteady && covered && metres! >= SHORTEST) proofs[nearest(covered / told.value)]!++
  const kmh = said ?? covered
  ways.set(id, { last: { time: time.getTime(), place: [lng, lat], told: told?.value, kmh }, proofs })
  return kmh
}

function nearest(ratio: number): number {
  const away = UNITS.map(unit => Math.abs(Math.log(ratio / unit)))
  return away.indexOf(Math.min(...away))
}
