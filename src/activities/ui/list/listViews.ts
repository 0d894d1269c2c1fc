import { currentUser } from '../../../accounts/data/users.ts'
import type { ActivityFilter } from '../../data/schemas/filters.ts'

/** How somebody wants to see his list of works; it follows him to his other devices. */
export interface ListViews {
  duration?: boolean
  roundDown?: boolean
  showUserConfirmed?: boolean
  showStatistics?: boolean
  showStatisticsByFilters?: boolean
  showNote?: boolean
}

/** Reactive. */
export const listViews = (): ListViews =>
  (currentUser()?.profile?.views as { activities?: ListViews } | undefined)?.activities ?? {}

const DAY = 86_400_000
const toMinute = (date: Date) => Math.floor(date.getTime() / 60_000) * 60_000

/** Sums stand above the list for those who always want them, or whenever it shows a day's work of some machines. */
export function showsStatistics(
  { showStatistics, showStatisticsByFilters }: ListViews,
  { machines, from, to }: Pick<ActivityFilter, 'machines' | 'from' | 'to'>,
): boolean {
  if (showStatistics) return true
  return !!showStatisticsByFilters && !!machines?.length && !!from && !!to && toMinute(to) - toMinute(from) <= DAY
}
