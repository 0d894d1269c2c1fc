const codes = {
  EMPTY: '_',
  NOT_SELECTED: 'not_selected',
  SCOUT_UNDECIDED: 'scout_undecided',
  SCOUT_PROPOSAL: 'scout_proposal',
  FERTILIZING: 'fertilizing',
  PLANTING: 'planting',
  IRRIGATING: 'irrigating',
  SPRAYING: 'spraying',
  HARVESTING: 'harvesting',
  TILLING: 'tilling',
  TILLING_1: 'tilling_1',
  TILLING_2: 'tilling_2',
  TILLING_3: 'tilling_3',
  TILLING_4: 'tilling_4',
  TILLING_5: 'tilling_5',
  TILLING_6: 'tilling_6',
  TILLING_7: 'tilling_7',
  TILLING_8: 'tilling_8',
  TILLING_9: 'tilling_9',
  TILLING_10: 'tilling_10',
  PASTURING: 'pasturing',
  STALLING: 'stalling',
  CUTTING: 'cutting',
  TURNING: 'turning',
  MTURNING: 'mturning',
  MOVING: 'moving',
  MOVINGTOFIELD: 'movingToField', // stored so, unlike the others
  PRESSING: 'pressing',
  WRAPPING: 'wrapping',
  TRANSPORT: 'transport',
  PARKING: 'parking',
} as const

/** A built-in kind of work. Stored activities may also name a type that the farm made itself. */
export type ActivityTypeCode = (typeof codes)[keyof typeof codes]

// Texts, so that a stored type can be looked up in them; read-only, as all screens share them.
type Codes = readonly string[]
const list = (...members: ActivityTypeCode[]): Codes => members

const c = codes
const tillingKinds = list(
  c.TILLING_1,
  c.TILLING_2,
  c.TILLING_3,
  c.TILLING_4,
  c.TILLING_5,
  c.TILLING_6,
  c.TILLING_7,
  c.TILLING_8,
  c.TILLING_9,
  c.TILLING_10,
)
const fieldWork = list(
  c.FERTILIZING,
  c.PLANTING,
  c.IRRIGATING,
  c.SPRAYING,
  c.HARVESTING,
  c.TILLING,
  c.CUTTING,
  c.TURNING,
  c.MTURNING,
)

const SCOUTS = list(c.EMPTY, c.NOT_SELECTED, c.SCOUT_UNDECIDED, c.SCOUT_PROPOSAL)
const ANIMALS = list(c.PASTURING, c.STALLING)
const PLANTS: Codes = [...fieldWork, c.MOVING, c.MOVINGTOFIELD, ...tillingKinds]
const PLANTS_EXTENDED: Codes = [c.SCOUT_UNDECIDED, ...PLANTS]

/** Kinds of work and their groups; option lists follow the order of a group. */
export const ActivityType = {
  ...codes,
  ANIMALS,
  PLANTS,
  PLANTS_EXTENDED,
  PLANTS_WO_MOVING: [...fieldWork, ...tillingKinds] as Codes,
  HAS_ACTIVITY_SPECIFIC_DATA: list(
    c.HARVESTING,
    c.SPRAYING,
    c.FERTILIZING,
    c.IRRIGATING,
    c.PLANTING,
    c.STALLING,
    c.PASTURING,
    c.MOVINGTOFIELD,
    c.MOVING,
  ),
  SCOUTS,
  PRODUCT: list(c.HARVESTING, c.MOVING),
  ALL: [...SCOUTS, ...ANIMALS, ...PLANTS] as Codes,
  PLANTS_ALL: [...SCOUTS, ...PLANTS] as Codes,
  ANIMALS_ALL: [...SCOUTS, ...ANIMALS] as Codes,
  ALL_NO_SCOUTS: [...ANIMALS, ...PLANTS] as Codes,
  ALL_NO_SCOUTS_NO_STALLING: [...PLANTS, c.PASTURING] as Codes,
  ALL_NO_STALLING: [...PLANTS_EXTENDED, c.PASTURING] as Codes,
  INPUTS_ALL: list(c.PLANTING, c.FERTILIZING, c.IRRIGATING, c.SPRAYING),
} as const
