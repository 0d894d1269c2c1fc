import { nextTick } from 'vue'
import { act, commit, go, loadStores } from '../../platform/browser.ts'
import { noActivityFilters } from '../../widgets/data/activityFilters.ts'
import type { Activity } from '../data/activities.ts'
import { ActivityFilters } from '../data/tables/activityFilters.ts'

/** Opens the list with all that was done on the same fields, where the work is selected already. */
export async function selectForMerging({ _id, closed, land_areas = [] }: Activity): Promise<void> {
  await loadStores(['activitiesStore', 'filterSetsStore'])
  await act('filterSetsStore/resetFilterSet')
  commit('filterSetsStore/filters', {
    ...noActivityFilters(),
    fields: land_areas.map(area => area.land_area_id),
    confirmed: ActivityFilters.CONFIRMED_NOT_FILTERED,
  })
  await go('activities')
  // the list drops its selection when its filters change
  await nextTick()
  commit('activitiesStore/deleteAllSelected')
  commit('activitiesStore/setSelection', true)
  commit('activitiesStore/setSelected', [[_id, !!closed]])
}
