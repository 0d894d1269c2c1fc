import { dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { AnimalHelpers, type FeedingDaysAnswer, type FeedingEstablishment } from '../../../core/data/feeding.ts'
import type { Activity } from '../../data/activities.ts'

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

interface Stalling {
  _id?: string | undefined
  from_date?: Date | null | undefined
  to_date?: Date | null | undefined
  inputs?: readonly { livestock?: { feeding_category_id?: string | null | undefined } | null | undefined }[] | null
}
const herdsOf = ({ inputs }: Stalling) =>
  (inputs ?? []).flatMap(({ livestock }) => livestock?.feeding_category_id || [])

/** A record that has one of the same herds in its stall on one of the same days; its manure would be counted twice. */
export function stalledAlready(work: Stalling, records: readonly Activity[]): Activity | undefined {
  const { _id, from_date: from, to_date: to } = work
  if (!from || !to) return undefined
  const herds = herdsOf(work)
  return records.find(
    other =>
      other._id !== _id &&
      dayOf(other.from_date) <= dayOf(to) &&
      dayOf(other.to_date) >= dayOf(from) &&
      herdsOf(other).some(herd => herds.includes(herd)),
  )
}
