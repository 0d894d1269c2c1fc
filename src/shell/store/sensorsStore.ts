import type { Module } from 'vuex'

/** The sensor that is selected on the map. */
const sensorsStore = {
  state: () => ({ activeSensor: '' }),
  getters: { activeSensor: state => state.activeSensor },
  mutations: {
    setActiveSensor(state, id: string) {
      state.activeSensor = id
    },
  },
} satisfies Module<{ activeSensor: string }, unknown>
export default sensorsStore
