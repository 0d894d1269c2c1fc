import { type Day, dayOf, localInstant } from '../../core/data/dates.ts'
import { Nitro2016 } from '../../core/data/nitrateLimits.ts'
import { aYearBefore, daysAfter, latest, yearIn } from './harvests.ts'

/** A crop on a field as somebody has entered it. */
export interface Entered {
  cropId: string
  sown: Day
  /** Last day of the entry; none where it is open. */
  end: Day | undefined
  /** Clover and grass grow on after each cut. */
  isMown?: boolean
  /** How much of the field it is on, where that is known. */
  share?: number
}

/** A harvest that somebody has written down. */
export interface Reaping {
  from_date: Date
  to_date: Date
}

/**
 * Cereals, peas, rape, poppy, mustard and flax: what is sown by spring has left the land by autumn. Not so maize, beet,
 * potatoes or sunflowers.
 */
const reapedInSummer = new Set(
  '96 97 98 100 101 104 105 106 107 108 109 110 111 112 114 250 252 255 256 259 260 261 366 367 417 423 449'.split(' '),
)
const reapedInAutumn = new Set(Nitro2016.getNitroCropIds().filter(id => !reapedInSummer.has(id)))
const isAnnual = ({ cropId }: Entered) => reapedInSummer.has(cropId) || reapedInAutumn.has(cropId)

/** Entries are dated roughly: what is harvested in the first month of one was grown before it. */
const monthAfter = (day: Day): Day => daysAfter(day, 30)
const earliest = (days: readonly (Day | undefined)[]): Day | undefined => days.filter(day => !!day).sort()[0]

/** Two crops that fit on the field stand side by side; a little more is a matter of measuring. */
export const areBeside = (one: Pick<Entered, 'share'>, other: Pick<Entered, 'share'>): boolean =>
  (one.share ?? 1) + (other.share ?? 1) < 1.05

/** When the crop was sown that took this one's place. Clover of the same season is undersown, and the same crop entered twice. */
function nextAfter(crop: Entered, others: readonly Entered[]): Day | undefined {
  const { cropId, sown, end } = crop
  const isSummers = sown.slice(5) < '07-01' || (!!end && yearIn(end) === yearIn(sown))
  const nextSeason = `${yearIn(sown) + (isSummers ? 0 : 1)}-07-01`
  const isNext = (other: Entered) =>
    other.sown > sown &&
    !areBeside(crop, other) &&
    (other.sown >= nextSeason || (!other.isMown && other.cropId !== cropId))
  return earliest(others.filter(isNext).map(other => other.sown))
}

/**
 * The last day whose work is for this crop. Entries of the registry run to the end of the year, but what is spread after
 * the harvest is for the next crop. Where nobody has written the harvest down, the next crop's entry ends this one, and
 * the time of year does.
 */
export function lastDayOf(crop: Entered, others: readonly Entered[], harvests: readonly Day[]): Day | undefined {
  const { cropId, sown, end, isMown } = crop
  const next = nextAfter(crop, others)
  const until = earliest([end, next])
  if (!until && !isAnnual(crop)) return undefined
  const since = latest([monthAfter(sown), until ? aYearBefore(until) : sown])!
  const last = earliest([end, next && monthAfter(next)]) ?? daysAfter(sown, 365)
  const harvest = !isMown && latest(harvests.filter(day => day >= since && day <= last))
  if (harvest || !until) return harvest || undefined
  const year = yearIn(until) - (until.slice(5) < '09-01' ? 1 : 0)
  const hasLeft = sown < `${year}-07-01`
  return earliest([
    ...[end, next && daysAfter(next, -1)],
    hasLeft && reapedInSummer.has(cropId) ? `${year}-08-31` : undefined,
    hasLeft && reapedInAutumn.has(cropId) ? `${year}-12-31` : undefined,
  ])
}

/** Days before a sowing in which the ground is made ready for it. */
const READYING = 14

/**
 * From when on the ground is worked for the next crop, though this one may be there for other work. On the day of the
 * harvest the hour decides. Where nobody has written it down, nobody feeds or tills what is nearly ripe, or what makes
 * way for the next sowing in a few days.
 */
export function groundFreeFrom(
  crop: Entered,
  to: Day,
  others: readonly Entered[],
  harvests: readonly Reaping[],
): Date | undefined {
  const reaped = harvests.filter(({ to_date }) => !crop.isMown && dayOf(to_date) === to)
  if (reaped.length) return new Date(Math.max(...reaped.map(({ from_date }) => from_date.getTime())))
  const makesWay = others.some(({ cropId, sown }) => cropId !== crop.cropId && sown === daysAfter(to, 1))
  const ripe = `${yearIn(to)}-${reapedInSummer.has(crop.cropId) ? '07-01' : '09-01'}`
  const day = earliest([
    makesWay ? daysAfter(to, 1 - READYING) : undefined,
    isAnnual(crop) && crop.sown < ripe && ripe <= to ? ripe : undefined,
  ])
  return day && day > crop.sown ? localInstant(day) : undefined
}
