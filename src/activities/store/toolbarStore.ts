import type { Module, MutationTree } from 'vuex'
import { type ModuleContext, put, userId } from '../../platform/browser.ts'
import { ActivitiesSettingsApi } from '../data/listSettings.ts'

const state = () => ({ showTable: false })
export type ToolbarState = ReturnType<typeof state>

export const toolbarMutationTypes = { SET_TABLE_FLAG: 'setTableFlag' } as const
const mine = () => ({ _id: userId() ?? '' })

const mutations = {
  [toolbarMutationTypes.SET_TABLE_FLAG]: put('showTable'),
} satisfies MutationTree<ToolbarState>
type Context = ModuleContext<ToolbarState, typeof mutations>

/** Too narrow for a table's columns. */
const isOnPhone = () => matchMedia('(max-width: 599px)').matches

/**
 * Cards or a table: everybody's own choice, which follows him to his other devices. A phone shows cards until he chooses
 * otherwise there, which is nothing to the others.
 */
const toolbarStore = {
  namespaced: true,
  state,
  getters: { showTable: from => from.showTable },
  mutations,
  actions: {
    async getSettings({ commit }: Context): Promise<void> {
      if (isOnPhone()) return
      const showTable = await ActivitiesSettingsApi.getSettings.call(mine()).catch(console.error)
      if (typeof showTable === 'boolean') commit(toolbarMutationTypes.SET_TABLE_FLAG, showTable)
    },
    /** The view changes at once, whatever the signal; it goes back when the choice can't be kept. */
    async updateSettings({ state, commit }: Context, showTable: boolean): Promise<void> {
      const before = state.showTable
      commit(toolbarMutationTypes.SET_TABLE_FLAG, showTable)
      if (isOnPhone()) return
      try {
        await ActivitiesSettingsApi.submitSettings.call({ ...mine(), showTable })
      } catch (failure) {
        console.error(failure)
        // somebody may have gone back himself meanwhile
        if (state.showTable === showTable) commit(toolbarMutationTypes.SET_TABLE_FLAG, before)
      }
    },
  },
} satisfies Module<ToolbarState, unknown>
export default toolbarStore
