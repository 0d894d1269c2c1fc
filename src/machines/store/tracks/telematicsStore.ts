import type { Module, MutationTree } from 'vuex'
import { type ModuleContext, put } from '../../../platform/browser.ts'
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

const replayPart = <Key extends keyof TelematicsState['replay']>(key: Key) => {
  const set = put<TelematicsState['replay'], Key>(key)
  return ({ replay }: TelematicsState, value: TelematicsState['replay'][Key]) => set(replay, value)
}

const mutations = {
  [type.SET_REPLAY_FN]: replayPart('replayFn'),
  [type.SET_REPLAY_POS]: replayPart('replayPos'),
  [type.SET_REPLAY_INTERVAL]: replayPart('interval'),
  [type.CLEAR_REPLAY_INTERVAL]({ replay }) {
    if (replay.interval !== null) clearInterval(replay.interval)
    replay.interval = null
  },
  [type.SET_REPLAY_SPEED_MODEL]: replayPart('replaySpeedModel'),
} satisfies MutationTree<TelematicsState>
type Context = ModuleContext<TelematicsState, typeof mutations>

/** Points a second. */
const replaySpeed = ({ replay }: TelematicsState): number => Math.round(CURVE * replay.replaySpeedModel ** 2 + 1)

function setPos({ state: { replay }, commit }: Context, position: number): void {
  replay.replayFn?.(position)
  commit(type.SET_REPLAY_POS, position)
}

/** The one replay of the program: a machine that drives along its track once more. */
const telematicsStore = {
  state,
  getters: { replaySpeed },
  mutations,
  actions: {
    setPos,
    toggleReplay(context: Context) {
      const { state, commit } = context
      if (state.replay.interval !== null) return commit(type.CLEAR_REPLAY_INTERVAL)
      const step = () => setPos(context, state.replay.replayPos + 1)
      commit(type.SET_REPLAY_INTERVAL, setInterval(step, 1000 / replaySpeed(state)))
    },
    stopReplay(context: Context) {
      context.commit(type.CLEAR_REPLAY_INTERVAL)
      setPos(context, 0)
    },
  },
} satisfies Module<TelematicsState, unknown>
export default telematicsStore
