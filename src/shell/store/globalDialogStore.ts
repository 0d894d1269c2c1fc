import type { Module, MutationTree } from 'vuex'
import type { ModuleContext } from '../../platform/browser.ts'
import type { DialogEntry } from './dialogs.ts'

interface State {
  dialogs: DialogEntry[]
}
interface Payload {
  dialog: DialogEntry
}

const types = { ADD_DIALOG: 'addDialog', REMOVE_DIALOG: 'removeDialog' } as const

const mutations = {
  [types.ADD_DIALOG](state, dialog: DialogEntry) {
    state.dialogs.push(dialog)
  },
  [types.REMOVE_DIALOG](state, { id }: DialogEntry) {
    state.dialogs = state.dialogs.filter(dialog => dialog.id !== id)
  },
} satisfies MutationTree<State>
type Context = ModuleContext<State, typeof mutations>

/** The open dialogs, the last one on top. */
const globalDialogStore = {
  state: (): State => ({ dialogs: [] }),
  getters: { dialogs: state => state.dialogs },
  mutations,
  actions: {
    addDialog: ({ commit }: Context, { dialog }: Payload) => commit(types.ADD_DIALOG, dialog),
    removeDialog: ({ commit }: Context, { dialog }: Payload) => commit(types.REMOVE_DIALOG, dialog),
  },
} satisfies Module<State, unknown>
export default globalDialogStore
