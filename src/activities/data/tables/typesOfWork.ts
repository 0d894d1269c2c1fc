import { ActivityType } from '../../../core/data/tables/activityTypes.ts'

/** How a kind of work is coloured, by the kit's classes or by the colour itself. */
export interface ActivityTheme {
  cssClass?: string
  background: string
  text?: string
  backgroundColor: string
  textColor?: string
}

/** What a kind of work records beside what all of them do. */
export type WorkData = 'harvesting' | 'moving' | 'movingToField' | 'tilling' | 'nothing' | 'anything'

export interface TypeOfWork {
  work: 'field' | 'livestock' | 'general'
  /** It names the fields that it was done on. */
  onFields: boolean
  data: WorkData
  /** It yields a product that is taken to a store. */
  product: boolean
  /** The form has a section of its own for it. */
  ownSection: boolean
  /** Always counted in the fuel report, also without fields. */
  forcedFuel: boolean
  /** The unit of its fuel where the record has none. */
  fuelUnit?: string | undefined
  theme: ActivityTheme
}

const theme = (background: string, text: string, backgroundColor: string, cssClass = `${background} ${text}`) => ({
  cssClass,
  background,
  text,
  backgroundColor,
})
const onGrey = theme('grey lighten-3', 'grey-text text-darken-3', '#424242')

const colours = {
  soil: theme('brown darken-2', 'white-text', '#5d4037'),
  harvest: theme('orange lighten-1', 'white-text', '#ffa726'),
  tillage: theme('brown', 'white-text', '#795548'),
  spray: theme('red', 'white-text', '#f44336'),
  water: theme('blue', 'white-text', '#42a5f5', 'blue lighten-1 white-text'),
  seed: theme('orange', 'white-text', '#ff9800'),
  pasture: theme('green lighten-2', 'white-text', '#aed581'),
  stall: theme('red lighten-2', 'white-text', '#e57373'),
  fodder: theme('green', 'white-text', '#4caf50'),
  drive: onGrey,
  parking: { ...onGrey, cssClass: 'grey darken-3 grey-text text-lighten-3' },
  other: theme('blue lighten-4', 'grey-text text-darken-3', '#bbdefb'),
}
/** Of a type that has no colour of its own; new types of a farm begin with it. */
export const defaultTheme: ActivityTheme = colours.other

const field = (colour: ActivityTheme, more: Partial<TypeOfWork> = {}): Partial<TypeOfWork> => ({
  work: 'field',
  theme: colour,
  ...more,
})
const animals = (colour: ActivityTheme, onFields: boolean): Partial<TypeOfWork> => ({
  work: 'livestock',
  theme: colour,
  onFields,
})

const c = ActivityType
const rows: Record<string, Partial<TypeOfWork>> = {
  [c.FERTILIZING]: field(colours.soil),
  [c.PLANTING]: field(colours.seed),
  [c.IRRIGATING]: field(colours.water),
  [c.SPRAYING]: field(colours.spray),
  [c.HARVESTING]: field(colours.harvest, { data: 'harvesting' }),
  [c.TILLING]: field(colours.tillage, { data: 'tilling' }),
  [c.CUTTING]: field(colours.fodder),
  [c.TURNING]: field(colours.fodder),
  [c.MTURNING]: field(colours.fodder),
  [c.MOVING]: field(colours.fodder, { data: 'moving' }),
  [c.MOVINGTOFIELD]: field(colours.soil, { data: 'movingToField' }),
  ...Object.fromEntries(
    ActivityType.PLANTS.filter(code => /^tilling_\d+$/.test(code)).map(code => [code, field(colours.tillage)]),
  ),
  [c.PASTURING]: animals(colours.pasture, true),
  [c.STALLING]: animals(colours.stall, false),
  // entered on the animals' own forms, and in no list of types
  work_with_animals: animals(colours.other, false),
  [c.TRANSPORT]: { theme: colours.drive },
  [c.SCOUT_UNDECIDED]: { theme: colours.drive },
  [c.SCOUT_PROPOSAL]: { theme: colours.drive },
  [c.PARKING]: { theme: colours.parking },
  [c.PRESSING]: {},
  [c.WRAPPING]: {},
}

/** Work of a type that nobody knows any more is recorded like any other: its record must stay editable. */
export const unknownType: TypeOfWork = {
  work: 'general',
  onFields: true,
  data: 'anything',
  product: false,
  ownSection: false,
  forcedFuel: false,
  theme: defaultTheme,
}

/** All that the program knows of a built-in kind of work, by its code. */
export const builtInTypes: ReadonlyMap<string, TypeOfWork> = new Map(
  Object.entries(rows).map(([code, row]) => [
    code,
    {
      ...unknownType,
      data: 'nothing',
      product: ActivityType.PRODUCT.includes(code),
      ownSection: ActivityType.HAS_ACTIVITY_SPECIFIC_DATA.includes(code),
      ...row,
    },
  ]),
)
