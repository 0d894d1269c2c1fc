import type { Module } from 'vuex'
import { userId } from '../../platform/browser.ts'
import { ActivitiesSettingsApi } from '../data/listSettings.ts'

const state = () => ({ showTable: false })
export type ToolbarState = ReturnType<typeof state>

export const toolbarMutationTypes = { SET_TABLE_FLAG: 'setTableFlag' } as const
const mine = () => ({ _id: userId() ?? '' })

/** Cards or a table: everybody's own choice, which follows him to his other devices. */
const toolbarStore: Module<ToolbarState, unknown> = {
  namespaced: true,
  state,
  getters: { showTable: from => from.showTable },
  mutations: {
    [toolbarMutationTypes.SET_TABLE_FLAG]: (to, shown: boolean | undefined) => void (to.showTable = !!shown),
  },
  actions: {
    async getSettings({ commit }): Promise<void> {
      const showTable = await ActivitiesSettingsApi.getSettings.call(mine()).catch(console.error)
      if (typeof showTable === 'boolean') commit(toolbarMutationTypes.SET_TABLE_FLAG, showTable)
    },
    /** The view changes at once, whatever the signal; it goes back when the choice can't be kept. */
    async updateSettings({ state, commit }, showTable: boolean): Promise<void> {
      const before = state.showTable
      commit(toolbarMutationTypes.SET_TABLE_FLAG, showTable)
      try {
        await ActivitiesSettingsApi.submitSettings.call({ ...mine(), showTable })
      } catch (failure) {
        console.error(failure)
        // somebody may have gone back himself meanwhile
        if (state.showTable === showTable) commit(toolbarMutationTypes.SET_TABLE_FLAG, before)
      }
    },
  },
}
export default toolbarStore
