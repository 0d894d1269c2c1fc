const MODE_FIELD = 'field'
const MODE_MOVING = 'moving'

/** What is recorded by itself: the work alone, or also the way there and back. */
export const ScoutModes = {
  MODE_FIELD,
  MODE_MOVING,
  ALL_MODES: [MODE_FIELD, MODE_MOVING],
  ALL_MODES_OPTIONS: [
    { label: 'pouze práci na objektu', value: MODE_FIELD },
    { label: 'příjezd i odjezd', value: MODE_MOVING },
  ],
  isModeMoving: (value: unknown): boolean => value === MODE_MOVING,
} as const
