import type { HourlyPrice } from '../../../accounts/data/hourlyPrices.ts'
import { countedEnd, hoursOfPeople, minutesBetween } from '../../../activities/data/workTime.ts'
import { farmTime, instantAt } from '../../../core/data/clock.ts'
import { endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import { ownTimes } from '../../../people/data/attendanceTime.ts'
import { addUnder } from '../../../platform/data.ts'
import type { ActivityToPrice } from './activityCosts.ts'

/** Kč for an hour of a person's work of a type on a day; 0 where nobody has set any. */
export type RateOf = (activityType: string | undefined, date: Date, userId: string) => number

/** A rate for the type of work goes before one for any work; of equal ones the first that came holds. */
export function hourlyRates(prices: readonly Omit<HourlyPrice, '_id' | 'company_id'>[]): RateOf {
  const rates = new Map<string, { type: string | undefined; from: Date; to: Date; price: number }[]>()
  for (const { user_id, activity_type, price, valid_from, valid_to } of prices) {
    const [from, to] = [startOfDay(valid_from), endOfDay(valid_to)]
    addUnder(rates, user_id, { type: activity_type || undefined, from, to, price })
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

type Worked = Pick<
  ActivityToPrice,
  '_id' | 'from_date' | 'to_date' | 'activity_type' | 'driver_id' | 'coworkers' | 'shifts' | 'private_track'
>

/**
 * Kč for the driver and the coworkers of each work, each day at the rates that held on it. Who does two things at once is
 * paid for one of them, as in the attendance.
 */
export function wagesOf(works: readonly Worked[], rateOf: RateOf): Map<string, number> {
  const ofPeople = new Map<string, (ReturnType<typeof hoursOfPeople>[number] & { of: string })[]>()
  for (const work of works.filter(({ private_track }) => !private_track))
    for (const shift of hoursOfPeople(work))
      for (const person of new Set([shift.driver_id, ...(shift.coworkers ?? [])]))
        if (person) addUnder(ofPeople, person, { ...shift, of: work._id })
  const wages = new Map<string, number>()
  for (const [person, shifts] of ofPeople) {
    // works of the very same hours share their times
    const known = new Map<Times, Map<number, number>>()
    for (const [{ of, activity_type }, times] of ownTimes(shifts)) {
      const days = known.get(times) ?? minutesByDay(times)
      known.set(times, days)
      for (const [day, minutes] of days) {
        const pay = round(minutes / 60, 2) * rateOf(activity_type ?? undefined, new Date(day), person)
        wages.set(of, (wages.get(of) ?? 0) + round(pay, 2))
      }
    }
  }
  return wages
}

/** Nobody works for so long without a pause; a mistyped year would be counted for each of a crew. */
const MOST_DAYS = 60

type Times = readonly { from: Date; to: Date; among: number }[]

/** By the first moment of each day. */
function minutesByDay(times: Times): Map<number, number> {
  const days = new Map<number, number>()
  for (const { from, to: end, among } of times) {
    const to = countedEnd(from, end, MOST_DAYS)
    let day = startOfDay(from)
    for (let begin = from; begin < to; begin = day) {
      const midnight = nextMidnight(begin)
      const minutes = minutesBetween(begin, to < midnight ? to : midnight) / among
      days.set(+day, (days.get(+day) ?? 0) + minutes)
      day = midnight
    }
  }
  return days
}
