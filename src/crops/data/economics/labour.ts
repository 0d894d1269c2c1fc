import type { HourlyPrice } from '../../../accounts/data/hourlyPrices.ts'
import { hoursOfPeople } from '../../../activities/data/workTime.ts'
import { farmTime, instantAt } from '../../../core/data/clock.ts'
import { endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import type { ActivityToPrice } from './activityCosts.ts'

/** Kč for an hour of a person's work of a type on a day; 0 where nobody has set any. */
export type RateOf = (activityType: string | undefined, date: Date, userId: string) => number

/** A rate for the type of work goes before one for any work; of equal ones the first that came holds. */
export function hourlyRates(prices: readonly Omit<HourlyPrice, '_id' | 'company_id'>[]): RateOf {
  const rates = new Map<string, { type: string | undefined; from: Date; to: Date; price: number }[]>()
  for (const { user_id, activity_type, price, valid_from, valid_to } of prices) {
    const held = rates.get(user_id) ?? []
    rates.set(user_id, held)
    held.push({ type: activity_type || undefined, from: startOfDay(valid_from), to: endOfDay(valid_to), price })
  }
  return (type, date, userId) => {
    const valid = (rates.get(userId) ?? []).filter(({ from, to }) => from <= date && date <= to)
    return (valid.find(rate => type && rate.type === type) ?? valid.find(rate => !rate.type))?.price ?? 0
  }
}

function nextMidnight(date: Date): Date {
  const shown = farmTime(date)
  return instantAt(shown.getUTCFullYear(), shown.getUTCMonth() + 1, shown.getUTCDate() + 1)
}

type Worked = Pick<ActivityToPrice, 'from_date' | 'to_date' | 'activity_type' | 'driver_id' | 'coworkers' | 'shifts'>

/** Kč for the driver and his coworkers, each day at the rates that held on it. */
export const labourOf = (work: Worked, rateOf: RateOf): number =>
  hoursOfPeople(work).reduce((sum, shift) => sum + paidFor(shift, rateOf), 0)

function paidFor(
  { from_date, to_date: end, activity_type, driver_id, coworkers }: ReturnType<typeof hoursOfPeople>[number],
  rateOf: RateOf,
): number {
  const people = [...(driver_id ? [driver_id] : []), ...(coworkers ?? []).filter(id => id !== driver_id)]
  let sum = 0
  for (let begin = from_date; people.length && begin <= end;) {
    const midnight = nextMidnight(begin)
    const until = end < midnight ? end : midnight
    const hours = round(Math.floor((until.getTime() - begin.getTime()) / 60_000) / 60, 2)
    const day = begin
    sum += round(
      people.reduce((total, id) => total + hours * rateOf(activity_type ?? undefined, day, id), 0),
      2,
    )
    begin = midnight
  }
  return sum
}
