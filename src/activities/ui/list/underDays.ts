import { dayOf } from '../../../core/data/dates.ts'
import { addUnder } from '../../../platform/data.ts'

/**
 * Works under the days on which they began, the newest first. Until there is a signal a plan that was finished sooner keeps its
 * place among the works, and would draw its new day up there.
 */
export function underDays<W extends { from_date: Date }>(works: readonly W[]): [day: string, works: W[]][] {
  const days = new Map<string, W[]>()
  for (const work of works) addUnder(days, dayOf(work.from_date), work)
  return [...days].sort(([one], [other]) => (one < other ? 1 : -1))
}
