import type { ActionContext, Module } from 'vuex'
import type { bulkActions } from './bulk.ts'
import { commandActions } from './commands.ts'
import { editingActions } from './editing.ts'
import { getters } from './getters.ts'
import { mutations } from './mutations.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import { nutrientActions } from './nutrients.ts'
import { savingActions } from './saving.ts'
import { searchActions } from './searches.ts'
import { type ActivitiesState, state } from './state.ts'

type Context = ActionContext<ActivitiesState, unknown>

/** What changes many records at once comes when somebody does that: the list is the page that the program opens with. */
const later =
  (action: keyof typeof bulkActions) =>
  async (context: Context, given: unknown): Promise<unknown> =>
    (await import('./bulk.ts')).bulkActions[action](context, given as never)

const selectionActions = {
  openBulkUpdate: later('openBulkUpdate'),
  bulkSaveActivities: later('bulkSaveActivities'),
  stopBulkSave: later('stopBulkSave'),
  bulkMerge: later('bulkMerge'),
  bulkArchive: later('bulkArchive'),
  bulkDelete: later('bulkDelete'),
  closeBulkUpdate: ({ commit }: Context) => commit(type.SHOW_ACTIVITIES_BULK_UPDATE_DIALOG, false),
  openBulkMerge: ({ commit }: Context) => commit(type.SHOW_ACTIVITIES_BULK_MERGE_DIALOG, true),
  closeBulkMerge: ({ commit }: Context) => commit(type.SHOW_ACTIVITIES_BULK_MERGE_DIALOG, false),
  clearSelected: ({ commit }: Context) => commit(type.DELETE_ALL_SELECTED),
}

/** What the screens of activities share: the record being written, searches for it, the selection of the list. */
const activitiesStore: Module<ActivitiesState, unknown> = {
  namespaced: true,
  state,
  getters,
  mutations,
  actions: {
    ...editingActions,
    ...savingActions,
    ...selectionActions,
    ...searchActions,
    ...nutrientActions,
    ...commandActions,
  },
}
export default activitiesStore
