import type { Day } from '../../core/data/dates.ts'
import { aYearBefore, daysAfter, latest, yearIn } from './harvests.ts'

/** A crop on a field as somebody has entered it. */
export interface Entered {
  cropId: string
  sown: Day
  /** Last day of the entry; none where it is open. */
  end: Day | undefined
  /** Clover and grass grow on after each cut. */
  isMown?: boolean
}

/**
 * Cereals, peas, rape, poppy, mustard and flax: what is sown by spring has left the land by autumn. Not so maize, beet,
 * potatoes or sunflowers.
 */
const reapedInSummer = new Set(
  '96 97 98 100 101 104 105 106 107 108 109 110 111 112 114 250 252 255 256 259 260 261 366 367 417 423 449'.split(' '),
)

/** Entries are dated roughly: what is harvested in the first month of one was grown before it. */
const monthAfter = (day: Day): Day => daysAfter(day, 30)
const earliest = (days: readonly (Day | undefined)[]): Day | undefined => days.filter(day => !!day).sort()[0]

/** The first crop that is sown for a later harvest. One of the same season is undersown, or stands on another part. */
function nextAfter({ sown, end }: Entered, others: readonly Entered[]): Day | undefined {
  const isSummers = sown.slice(5) < '07-01' || (!!end && yearIn(end) === yearIn(sown))
  const nextSeason = `${yearIn(sown) + (isSummers ? 0 : 1)}-07-01`
  return earliest(others.map(other => other.sown).filter(day => day >= nextSeason && day > sown))
}

/**
 * The last day whose work is for this crop. Entries of the registry run to the end of the year, but what is spread after
 * the harvest is for the next crop. Where nobody has written the harvest down, the next crop's entry ends this one, and
 * autumn does.
 */
export function lastDayOf(crop: Entered, others: readonly Entered[], harvests: readonly Day[]): Day | undefined {
  const { cropId, sown, end, isMown } = crop
  const next = nextAfter(crop, others)
  const until = earliest([end, next])
  if (!until) return undefined
  const since = latest([monthAfter(sown), aYearBefore(until)])!
  const last = earliest([end, next && monthAfter(next)])!
  const harvest = !isMown && latest(harvests.filter(day => day >= since && day <= last))
  if (harvest) return harvest
  const autumn = `${yearIn(until) - (until.slice(5) < '09-01' ? 1 : 0)}-09-01`
  const isReaped = reapedInSummer.has(cropId) && sown < `${yearIn(autumn)}-07-01`
  return earliest([end, next && daysAfter(next, -1), isReaped ? daysAfter(autumn, -1) : undefined])
}
