import { computeActivityCompleteArea } from '../../../core/data/workedArea.ts'
import { stateOf, userId } from '../../../platform/browser.ts'
import { matcher } from '../../../platform/data.ts'
import { noActivityFilters } from '../../../widgets/data/activityFilters.ts'
import { genFilterQuery } from '../../data/filterQuery.ts'
import { activityFilterOf } from '../../data/listFilter.ts'
import { minutesBetween } from '../../data/workTime.ts'
import { toSave, type WorkingCopy } from '../../store/workingCopy.ts'

/**
 * Whoever has just written a work down would look for it in vain in a list that is filtered by something else, or that shows
 * no drives: it does so only when asked.
 */
export function leftOutBy(work: WorkingCopy): 'drives' | 'others' | undefined {
  // it comes with the list, and whoever began with the form will see that as it is without a choice
  const state = stateOf('filterSetsStore') as ReturnType<typeof stateOf<'filterSetsStore'>> | undefined
  const filters = state?.filters ?? noActivityFilters()
  const { from_date, to_date } = work
  const stored = {
    ...toSave(work),
    _id: '',
    covered_area: computeActivityCompleteArea(work),
    duration: from_date && to_date ? minutesBetween(from_date, to_date) * 60_000 : 0,
  }
  const isIn = (chosen: typeof filters) => matcher(genFilterQuery(activityFilterOf(chosen), userId()))(stored)
  if (isIn(filters)) return undefined
  return isIn({ ...filters, showTransports: true }) ? 'drives' : 'others'
}
