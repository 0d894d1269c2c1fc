import { nextTick, shallowReactive, shallowRef, watch } from 'vue'
import { act, commit, go, loadStores, stateOf } from '../../platform/browser.ts'
import { same } from '../../platform/data.ts'
import { noActivityFilters } from '../../widgets/data/activityFilters.ts'
import type { Filters } from '../../widgets/data/filters.ts'
import type { Activity } from '../data/activities.ts'
import type { ActivityFilter } from '../data/schemas/filters.ts'
import { ActivityFilters } from '../data/tables/activityFilters.ts'

/** The list of works is open, with the filters used last or the user's own set. */
export const isListOpen = shallowRef(false)
/** Its filters are those of a choice, and go with it: the device remembers the user's own. */
export const isChoosing = shallowRef(false)
/** Proposals that were confirmed together: the list that they leave still says what has become of them. */
export const confirmedTogether = shallowReactive(new Set<string>())
/** It holds nothing but proposals: whatever is confirmed leaves it. */
export const isOfProposals = (): boolean =>
  isListOpen.value && stateOf('filterSetsStore').filters.confirmed === ActivityFilters.NOT_CONFIRMED

/** Opens the list with nothing but these works, to choose among them. What it was filtered by comes back after that. */
async function select(
  filters: Filters,
  chosen: [id: string, isClosed: boolean, isProposal: boolean][] = [],
): Promise<void> {
  await loadStores(['activitiesStore', 'filterSetsStore'])
  // whoever comes once more has ended his former choice
  commit('activitiesStore/setSelection', false)
  await go('activities')
  if (!isListOpen.value) await new Promise(opened => watch(isListOpen, opened, { once: true }))
  const own = stateOf('filterSetsStore').filters
  await act('filterSetsStore/resetFilterSet')
  const asked = { ...noActivityFilters(), ...filters }
  isChoosing.value = true
  commit('filterSetsStore/filters', asked)
  // the list drops its selection when its filters change
  await nextTick()
  commit('activitiesStore/deleteAllSelected')
  commit('activitiesStore/setSelection', true)
  commit('activitiesStore/setSelected', chosen)
  const end = () => {
    isChoosing.value = false
    if (same(stateOf('filterSetsStore').filters, asked)) commit('filterSetsStore/filters', own)
    if (isListOpen.value) return
    // whoever has left the list looks there for something else when he comes back
    commit('activitiesStore/deleteAllSelected')
    commit('activitiesStore/setSelection', false)
  }
  watch(() => stateOf('activitiesStore').selectionEnabled && isListOpen.value, end, { once: true, flush: 'sync' })
}

/** All that was done on the same fields; the work is selected already. */
export const selectForMerging = ({ _id, closed, is_not_confirmed, land_areas = [] }: Activity): Promise<void> =>
  select(
    {
      fields: land_areas.map(area => area.land_area_id),
      confirmed: ActivityFilters.CONFIRMED_NOT_FILTERED,
    },
    [[_id, !!closed, !!is_not_confirmed]],
  )

/** What machines' tracks propose: many of them get their kind of work, and are confirmed by that, at once. */
export const selectProposals = ({ activityFields, machines, from, to }: ActivityFilter): Promise<void> =>
  select({
    confirmed: ActivityFilters.NOT_CONFIRMED,
    ...(activityFields && { fields: activityFields }),
    ...(machines && { machines }),
    ...(from && { dateFrom: from }),
    ...(to && { dateTo: to }),
  })
