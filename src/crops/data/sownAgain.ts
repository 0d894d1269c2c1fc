// Wheat after wheat, or maize after maize, is often entered once. Such an entry has a harvest for each year.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { isSownAnew, leavesBy, yearReaped } from './annualCrops.ts'
import { areBeside } from './sharedField.ts'
import { type Entered, nextAfter, type Reaping, ripeFrom } from './whoseHarvest.ts'
import { daysAfter, type Harvest, harvestsOf, latest, yearIn } from './harvests.ts'

/**
 * The years after its last harvest in which a crop without an end may have been sown again: nothing else is known to have had
 * its land then.
 */
export function yearsAgain(crop: Entered, others: readonly Entered[], until: number): number[] {
  const { sown, end, last, sowings = [], unentered = [] } = crop
  if (!last || end || !isSownAnew(crop)) return []
  const later = others.filter(other => other.sown > sown && !areBeside(crop, other))
  const isOthers = (year: number) =>
    later.some(other => yearIn(ripeFrom(other)) <= year && (!other.end || yearIn(other.end) >= year))
  const lastSown = (days: readonly Day[], year: number) => latest(days.filter(day => day < `${year}-07-01`)) ?? ''
  const isUnknown = (year: number) => lastSown(unentered, year) > lastSown([last, ...sowings], year)
  const years: number[] = []
  for (let year = yearReaped(last) + 1; year <= until; year++) if (!isOthers(year) && !isUnknown(year)) years.push(year)
  return years
}

/**
 * The harvests of a crop up to the year of `until`. Of one that is sown anew each ends on the day on which it was brought in,
 * and what is done after that is for the next, once somebody has written down that there is one; before New Year nobody else
 * knows.
 */
export function harvestsApart(
  crop: Entered,
  times: Parameters<typeof harvestsOf>[0],
  others: readonly Entered[],
  reapings: readonly Reaping[],
  until: Day,
): Harvest[] {
  if (!isSownAnew(crop)) return harvestsOf(times, until)
  const { last, sowings = [], again = [] } = crop
  const ripe = ripeFrom(crop)
  const reaped = reapings.map(({ to_date }) => dayOf(to_date)).filter(day => day >= ripe)
  const known = latest([...reaped, ...sowings, ...(last ? [last] : [])]) ?? ''
  const next = nextAfter(crop, others)
  let since: Day | undefined
  const harvests = [
    ...harvestsOf(times, `${yearIn(until) + 1}-12-31`),
    ...again.map(year => ({ from: `${year}-01-01`, to: `${year}-12-31` })),
  ].map(({ from, to }) => {
    const year = yearIn(to)
    const reapedOn = to === last ? last : latest(reaped.filter(day => yearReaped(day) === year))
    const left = reapedOn ?? leavesBy(year, crop)
    // a catch crop has what is done before its own sowing
    const isAgain = known > left && !(next && yearIn(next.sown) === year)
    const harvest = { from: since ?? from, to: reapedOn || isAgain ? left : to }
    since = isAgain ? daysAfter(left, 1) : undefined
    return harvest
  })
  // for the next year's there may be work already
  return harvests.filter(({ from }, i) => !i || from <= until)
}
