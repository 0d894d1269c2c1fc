// How long a crop is on its field: `lastDayOf` for works on the crop, `groundFreeFrom` for works on the ground, `reapedFrom` for spraying.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { isAnnual, lastHarvestBy, leavesBy, ripeIn } from './annualCrops.ts'
import { ALWAYS, aYearBefore, daysAfter, latest, yearIn } from './harvests.ts'
import { areBeside } from './sharedField.ts'
import {
  daysLate,
  earliest,
  type Entered,
  isLate,
  isNamedBy,
  nextAfter,
  type Reaping,
  ripeFrom,
  VERY_LATE,
} from './whoseHarvest.ts'

/**
 * The entry up to its own harvest, where that came a little later than somebody had entered. A harvest that names no crop of
 * the field, as both barleys may have one heap, is for what stood there, until the next crop is ripe.
 */
export function untilHarvest<C extends Entered>(crop: C, others: readonly Entered[], harvests: readonly Reaping[]): C {
  const { end } = crop
  if (!end || crop.isMown) return crop
  const next = nextAfter(crop, others)
  const isOfField = (harvest: Reaping) => [crop, ...others].some(each => isNamedBy(harvest, each))
  const isOwn = (harvest: Reaping, day: Day) =>
    isOfField(harvest) || (harvest.product && !harvest.cropId)
      ? isNamedBy(harvest, crop)
      : !(next && ripeFrom(next) <= day)
  const days = harvests.map(harvest => ({ harvest, day: dayOf(harvest.to_date) }))
  const latestOf = (harvest: Reaping, day: Day) =>
    daysAfter(end, isNamedBy(harvest, crop) ? VERY_LATE : daysLate(crop, others, day))
  const late = days.filter(({ harvest, day }) => day > end && day <= latestOf(harvest, day) && isOwn(harvest, day))
  return late.length ? { ...crop, end: latest(late.map(({ day }) => day)) } : crop
}

/**
 * The last day whose work is for this crop. Entries of the registry run to the end of the year, but what is spread after
 * the harvest is for the next crop. Where nobody has written the harvest down, the next crop's entry ends this one, and
 * the time of year does. A harvest that names the crop is its own, however early the next one was entered.
 */
export function lastDayOf(
  crop: Entered,
  others: readonly Entered[],
  harvests: readonly Day[],
  named: readonly Day[] = [],
): Day | undefined {
  const { cropId, sown, end, isMown } = crop
  const next = nextAfter(crop, others)
  const until = earliest([end, next?.sown])
  if (!until && !isAnnual(crop)) return undefined
  const since = latest([ripeFrom(crop), until ? aYearBefore(until) : sown])!
  const lastBefore = (later: Entered | undefined) => earliest([end, later && ripeFrom(later)]) ?? ALWAYS.to
  const last = lastBefore(next)
  const ofSame = others.filter(other => other.cropId === cropId)
  const lastNamed = lastBefore(nextAfter(crop, ofSame))
  const isOwn = (day: Day) => day >= since && day <= (named.includes(day) ? lastNamed : last)
  const harvest = isMown ? undefined : latest(harvests.filter(isOwn))
  if (harvest || !until) return harvest
  const year = lastHarvestBy(until)
  const hasLeft = sown < `${year}-07-01` && !isLate(crop, year)
  return earliest([end, next && daysAfter(next.sown, -1), hasLeft && isAnnual(crop) ? leavesBy(year, crop) : undefined])
}

/** Days before a sowing in which the ground is made ready for it. */
export const READYING = 14

/** Days in which a field is harvested. What was taken from some of it before is an early crop, and the rest is fed on. */
const HARVEST_TAKES = 21

/** Since which day a crop was reaped that was harvested on its last one. */
function reapedOn(to: Day, crop: Entered, harvests: readonly Reaping[]): Day | undefined {
  const reaped = crop.isMown ? [] : harvests.map(({ to_date }) => dayOf(to_date))
  if (!reaped.includes(to)) return undefined
  // land harvested in two goes is worked after the first, and so it is before somebody fetches the straw
  const since = latest([ripeFrom(crop), daysAfter(to, -HARVEST_TAKES)])!
  const goes = reaped.filter(day => day >= since && day <= to)
  const first = isAnnual(crop) && earliest(goes)
  return lastBegun(harvests.filter(({ to_date }) => dayOf(to_date) === (first || to)))
}

/** When grass was last cut that makes way for another crop: nobody feeds it any more. */
function cutBefore(next: Entered | undefined, to: Day, crop: Entered, harvests: readonly Reaping[]): Day | undefined {
  const isPloughedIn = crop.isMown && crop.last === to && next && !next.isMown && aYearBefore(next.sown) < to
  const cuts = harvests.filter(({ to_date }) => dayOf(to_date) <= to && dayOf(to_date) > aYearBefore(to))
  return isPloughedIn && cuts.length ? lastBegun(cuts) : undefined
}

/** When nobody has written down a harvest: what is nearly ripe, or makes way in a few days, is neither fed nor tilled. */
function nearlyOver(next: Entered | undefined, to: Day, crop: Entered): Day | undefined {
  const ripe = ripeIn(yearIn(to), crop)
  const readied = next && next.cropId !== crop.cropId && daysAfter(next.sown, -READYING)
  const day = earliest([
    readied && readied <= to ? readied : undefined,
    isAnnual(crop) && crop.sown < `${yearIn(to)}-07-01` && ripe <= to ? ripe : undefined,
  ])
  return day && day > crop.sown ? day : undefined
}

/** Whether some hectares of a crop have made way, while the `rest` of them grew on: each has a record, both from its sowing on. */
export const isRestOf = (part: Entered, rest: Entered): boolean =>
  rest.cropId === part.cropId && rest.sown === part.sown && !!part.end && (!rest.end || rest.end > part.end)

/** Whether they have made way for this crop. */
export const madeWayFor = (next: Entered, part: Entered, onField: readonly Entered[]): boolean =>
  !!part.end && next.sown === daysAfter(part.end, 1) && onField.some(rest => isRestOf(part, rest))

/** From which day on the ground is worked for the next crop, though this one may be there for other work until its last day. */
export function groundFreeFrom(
  crop: Entered,
  to: Day,
  others: readonly Entered[],
  harvests: readonly Reaping[],
): Day | undefined {
  const later = others.filter(other => other.sown > to && (!areBeside(crop, other) || madeWayFor(other, crop, others)))
  const next = later.sort((one, other) => (one.sown < other.sown ? -1 : 1))[0]
  return reapedOn(to, crop, harvests) ?? cutBefore(next, to, crop, harvests) ?? nearlyOver(next, to, crop)
}

/** From which day on nothing of the crop is left to be sprayed. */
export function reapedFrom({ isMown }: Entered, to: Day, harvests: readonly Reaping[]): Day | undefined {
  const onLastDay = isMown ? [] : harvests.filter(({ to_date }) => dayOf(to_date) === to)
  return onLastDay.length ? lastBegun(onLastDay) : undefined
}

const lastBegun = (harvests: readonly Reaping[]) => latest(harvests.map(({ from_date }) => dayOf(from_date)))
