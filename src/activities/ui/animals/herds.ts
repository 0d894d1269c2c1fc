import { AnimalHelpers, type FeedingDaysAnswer, type FeedingEstablishment } from '../../../core/data/feeding.ts'
import { endOfDay, startOfDay } from '../../../core/data/dates.ts'

/** The premises that the registry has told of; undefined where it has told of none. */
export function premisesIn(
  answers: readonly PromiseSettledResult<FeedingDaysAnswer>[],
): FeedingEstablishment[] | undefined {
  const told = answers.flatMap(answer => (answer.status === 'fulfilled' ? [answer.value] : []))
  return told.length ? told.flatMap(AnimalHelpers.getNormalizedFeedingDaysResponse) : undefined
}

/** The address's time, or now. */
export function timeIn(milliseconds: unknown): Date {
  const time = Number.parseInt(String(milliseconds), 10)
  return time ? new Date(time) : new Date()
}

/** What a record of these animals begins with: the days that were looked at, as far as they have passed. */
export function recordOf(category: string, from: Date, to: Date, now = new Date()) {
  const end = Math.min(endOfDay(to).getTime(), now.getTime())
  return { fcid: category, f: String(startOfDay(from).getTime()), t: String(Math.max(end, startOfDay(from).getTime())) }
}
