import type { Module } from 'vuex'

/** The sensor that is selected on the map. */
const sensorsStore: Module<{ activeSensor: string }, unknown> = {
  state: () => ({ activeSensor: '' }),
  getters: { activeSensor: state => state.activeSensor },
  mutations: {
    setActiveSensor(state, id: string) {
      state.activeSensor = id
    },
  },
}
export default sensorsStore
