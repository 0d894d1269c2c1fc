import { toDate } from '../../../core/data/dates.ts'
import type { TimelineActivity } from '../../store/overview.ts'

/** A work on the line of time: 0 is the beginning of the period, 1 its end. */
export interface PlacedWork {
  work: TimelineActivity
  from: number
  to: number
}

/** A bound that was moved is a number of milliseconds. */
export const timeOf = (moment: TimelineActivity['from_date']): Date | undefined =>
  typeof moment === 'number' ? new Date(moment) : toDate(moment)

/** Where the works of a period stand in it; what reaches beyond it is cut off. */
export function placedWorks(works: readonly TimelineActivity[], first: Date, last: Date): PlacedWork[] {
  const place = (moment: Date) =>
    Math.min(1, Math.max(0, (moment.getTime() - first.getTime()) / (last.getTime() - first.getTime())))
  return works.flatMap(work => {
    const [from, to] = [timeOf(work.from_date), timeOf(work.to_date)]
    return from && to && from < last && to > first ? { work, from: place(from), to: place(to) } : []
  })
}

/** The work under the pointer, or the nearest one: a short work of a long period is thinner than a finger. */
export function workNear(works: readonly PlacedWork[], place: number, reach: number): PlacedWork | undefined {
  const farness = ({ from, to }: PlacedWork) => Math.max(from - place, place - to, 0)
  let nearest: PlacedWork | undefined
  for (const work of works) if (!nearest || farness(work) < farness(nearest)) nearest = work
  return nearest && farness(nearest) <= reach ? nearest : undefined
}
