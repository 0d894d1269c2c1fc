import type { Module } from 'vuex'
import type { DialogEntry } from './dialogs.ts'

interface State {
  dialogs: DialogEntry[]
}
interface Payload {
  dialog: DialogEntry
}

const types = { ADD_DIALOG: 'addDialog', REMOVE_DIALOG: 'removeDialog' } as const

/** The open dialogs, the last one on top. */
const globalDialogStore: Module<State, unknown> = {
  state: () => ({ dialogs: [] }),
  getters: { dialogs: state => state.dialogs },
  mutations: {
    [types.ADD_DIALOG](state, dialog: DialogEntry) {
      state.dialogs.push(dialog)
    },
    [types.REMOVE_DIALOG](state, { id }: DialogEntry) {
      state.dialogs = state.dialogs.filter(dialog => dialog.id !== id)
    },
  },
  actions: {
    addDialog: ({ commit }, { dialog }: Payload) => commit(types.ADD_DIALOG, dialog),
    removeDialog: ({ commit }, { dialog }: Payload) => commit(types.REMOVE_DIALOG, dialog),
  },
}
export default globalDialogStore
