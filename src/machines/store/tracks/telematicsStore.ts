import type { ActionContext, Module } from 'vuex'
import { put } from '../../../platform/browser.ts'
import { telematicsMutationTypes as type } from './mutationTypes.ts'

/** Shows the machine at a position of its track; whoever shows the track wraps it at the end. */
export type ReplayFn = (position: number) => unknown

const MAX_SPEED = 180
/** The slider goes up by a square, so that slow speeds can be set finely. */
const CURVE = (MAX_SPEED - 1) / MAX_SPEED ** 2

const state = () => ({
  replay: {
    replayFn: null as ReplayFn | null,
    maxReplaySpeed: MAX_SPEED,
    /** Where the slider of the speed stands. */
    replaySpeedModel: 40,
    /** Of the running replay; null while it rests. */
    interval: null as ReturnType<typeof setInterval> | null,
    /** Points since the beginning; it goes on growing when the track begins anew. */
    replayPos: 0,
  },
})
export type TelematicsState = ReturnType<typeof state>
type Context = ActionContext<TelematicsState, unknown>

const replayPart = <Key extends keyof TelematicsState['replay']>(key: Key) => {
  const set = put<TelematicsState['replay'], Key>(key)
  return ({ replay }: TelematicsState, value: TelematicsState['replay'][Key]) => set(replay, value)
}

/** The one replay of the program: a machine that drives along its track once more. */
const telematicsStore: Module<TelematicsState, unknown> = {
  state,
  getters: {
    /** Points a second. */
    replaySpeed: ({ replay }): number => Math.round(CURVE * replay.replaySpeedModel ** 2 + 1),
  },
  mutations: {
    [type.SET_REPLAY_FN]: replayPart('replayFn'),
    [type.SET_REPLAY_POS]: replayPart('replayPos'),
    [type.SET_REPLAY_INTERVAL]: replayPart('interval'),
    [type.CLEAR_REPLAY_INTERVAL]({ replay }) {
      if (replay.interval !== null) clearInterval(replay.interval)
      replay.interval = null
    },
    [type.SET_REPLAY_SPEED_MODEL]: replayPart('replaySpeedModel'),
  },
  actions: {
    setPos({ state: { replay }, commit }: Context, position: number) {
      replay.replayFn?.(position)
      commit(type.SET_REPLAY_POS, position)
    },
    toggleReplay({ state: { replay }, getters, commit, dispatch }: Context) {
      if (replay.interval !== null) return commit(type.CLEAR_REPLAY_INTERVAL)
      const { replaySpeed } = getters as { replaySpeed: number }
      const step = () => void dispatch('setPos', replay.replayPos + 1)
      commit(type.SET_REPLAY_INTERVAL, setInterval(step, 1000 / replaySpeed))
    },
    stopReplay({ commit, dispatch }: Context) {
      commit(type.CLEAR_REPLAY_INTERVAL)
      return dispatch('setPos', 0)
    },
  },
}
export default telematicsStore
