import { nextTick } from 'vue'
import { go, loadStores, store } from '../../platform/browser.ts'
import { noActivityFilters } from '../../widgets/data/activityFilters.ts'
import { filterSetsMutationTypes } from '../../widgets/offers.ts'
import type { Activity } from '../data/activities.ts'
import { ActivityFilters } from '../data/tables/activityFilters.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'

/** Opens the list with all that was done on the same fields, where the work is selected already. */
export async function selectForMerging({ _id, closed, land_areas = [] }: Activity): Promise<void> {
  await loadStores(['activitiesStore', 'filterSetsStore'])
  await store.dispatch('filterSetsStore/resetFilterSet')
  store.commit(`filterSetsStore/${filterSetsMutationTypes.SET_FILTERS}`, {
    ...noActivityFilters(),
    fields: land_areas.map(area => area.land_area_id),
    confirmed: ActivityFilters.CONFIRMED_NOT_FILTERED,
  })
  await go('activities')
  // the list drops its selection when its filters change
  await nextTick()
  store.commit(`activitiesStore/${type.DELETE_ALL_SELECTED}`)
  store.commit(`activitiesStore/${type.SET_SELECTION}`, true)
  store.commit(`activitiesStore/${type.SET_SELECTED}`, [[_id, !!closed]])
}
