/** Of the replay of tracks. */
export const telematicsMutationTypes = {
  SET_REPLAY_FN: 'setReplayFn',
  SET_REPLAY_POS: 'setReplayPos',
  SET_REPLAY_INTERVAL: 'setReplayInterval',
  CLEAR_REPLAY_INTERVAL: 'clearReplayInterval',
  SET_REPLAY_SPEED_MODEL: 'setReplaySpeedModel',
} as const
