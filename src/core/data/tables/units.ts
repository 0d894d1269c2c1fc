import { t, textTable } from '../../../platform/data.ts'

// Stored with every amount, so the values never change. Stores keep the label of a unit, which is why it is the same.
const unit = <V extends string>(value: V) => ({ value, label: value })

const units = {
  G: unit('g'),
  KG: unit('kg'),
  T: unit('t'),
  ML: unit('ml'),
  L: unit('l'),
  ITEMS: unit('ks'),
  /** Sowing unit: a package of so many seeds. */
  VJ: unit('VJ'),
  G_HA: unit('g/ha'),
  KG_HA: unit('kg/ha'),
  T_HA: unit('t/ha'),
  ML_HA: unit('ml/ha'),
  L_HA: unit('l/ha'),
  ITEMS_HA: unit('ks/ha'),
  /** Fuel of a drive, not of a dose. */
  L_KM: unit('l/100km'),
  /** Livestock units, by which animals of all ages are counted alike. */
  AU: unit('DJ'),
} as const

export type UnitValue = (typeof units)[keyof typeof units]['value']
export interface UnitOption {
  readonly value: string
  readonly label: string
}
type Options = readonly UnitOption[]

const u = units
const ABSOLUTE: Options = [u.T, u.KG, u.G, u.L, u.ML, u.ITEMS, u.VJ]
const RELATIVE: Options = [u.T_HA, u.KG_HA, u.G_HA, u.L_HA, u.ML_HA, u.ITEMS_HA]
const SOLID: Options = [u.T_HA, u.T, u.KG_HA, u.KG, u.G_HA, u.G]
const LIQUID: Options = [u.L_HA, u.L, u.ML_HA, u.ML]

const values = (options: Options): readonly string[] => options.map(option => option.value)

const lists = {
  /** What the dose of an input may be measured in. */
  ALL: [...RELATIVE, ...ABSOLUTE] as Options,
  ALL_VALUES: values([...RELATIVE, ...ABSOLUTE]),
  ABSOLUTE_UNIT_VALUES: values(ABSOLUTE),
  RELATIVE_UNIT_VALUES: values(RELATIVE),
  WEIGHT_VALUES: values([u.T, u.KG, u.G, u.T_HA, u.KG_HA, u.G_HA]),
  SOLID,
  SOLID_VALUES: values(SOLID),
  LIQUID,
  LIQUID_VALUES: values(LIQUID),
  /** Fuel. */
  LIQUID_LITER: [u.L, u.L_HA, u.L_KM] as Options,
  NUMBER: [u.ITEMS, u.ITEMS_HA] as Options,
  /** Smallest first: the form of a moved product shows them the other way round. */
  AMOUNT_UNITS: [u.VJ, u.ITEMS, u.ML, u.L, u.G, u.KG, u.T] as Options,
  ALL_STORE: ABSOLUTE,
}

/** An option whose label is read in the user's language whenever it is shown. */
const option = <V extends string>(value: V, label: () => string) => ({
  value,
  get label() {
    return label()
  },
})

const kindName = textTable('packages.farm-lib.Units.unitKinds.', ['H', 'O', 'P'])

// By the classes of nozzles that the register of plant-protection products gives distances for.
const nozzle = <P extends 50 | 75 | 90>(percent: P) =>
  option(`TRYSKA_${percent}`, () => t('packages.farm-lib.Units.driftReducingNozzle', { percent }))

const WATERS_2LVL_TYPES = {
  NO_RESTRICTIONS: 'no_restrictions',
  RESTRICTED_2LVL: 'restricted_2lvl',
  RESTRICTED_2LVL_GROUND: 'restricted_2lvl_ground',
  RESTRICTED_2LVL_SURFACE: 'restricted_2lvl_surface',
} as const

const plantProtection = {
  DRIFT_REDUCTIONS: [
    option('BEZ_REDUKCE', () => t('packages.farm-lib.Units.noDriftReduction')),
    nozzle(50),
    nozzle(75),
    nozzle(90),
  ] as const,

  /** Use in the second-degree protection zones of water sources. */
  PP: {
    WATERS_2LVL_TYPES,
    WATERS_2LVL_OPTIONS: () => [
      { value: WATERS_2LVL_TYPES.NO_RESTRICTIONS, label: t('packages.farm-lib.Units.noRestrictions') },
      { value: WATERS_2LVL_TYPES.RESTRICTED_2LVL, label: t('packages.farm-lib.Units.2lvl') },
      { value: WATERS_2LVL_TYPES.RESTRICTED_2LVL_GROUND, label: t('packages.farm-lib.Units.2lvlGround') },
      { value: WATERS_2LVL_TYPES.RESTRICTED_2LVL_SURFACE, label: t('packages.farm-lib.Units.2lvlSurface') },
    ],
  },

  /** The register's own words for what a product does. */
  PLANTS_PROTECTION_TYPES: () =>
    [
      'Herbicid',
      'Fungicid',
      'Insekticid',
      'Regulátor růstu a vývoje',
      'Desikant',
      'Akaricid',
      'Baktericid',
      'Moluskocid',
      'Nematocid',
      'Rodenticid',
      'Repelent',
      'Atraktant',
      'Pomocný prostředek',
    ].map(word => ({ value: word, label: word })),

  ECO_TYPES: () => [
    { value: 'conventional', label: t('packages.farm-lib.Units.conventionalFarming') },
    { value: 'eco', label: t('packages.farm-lib.Units.ecoFarming') },
  ],
} as const

const ownDefinitions = {
  /** How a farm's own fertiliser is measured. */
  UNIT_TYPES: [option('H', () => kindName('H')), option('O', () => kindName('O'))] as const,

  /** How the product of a farm's own kind of work is measured: by weight, volume or number. */
  ACTIVITY_UNIT_TYPES: () => [
    { value: 'H', label: kindName('H') },
    { value: 'O', label: kindName('O') },
    { value: 'P', label: kindName('P') },
  ],

  FUEL_TYPES: () => [{ ...u.L_HA }, { ...u.L_KM }],
} as const

/** Units and unit lists without their arithmetic, for the schemas; everybody else takes `Units`. */
export const UnitTable = {
  ...units,
  ...lists,
  ...plantProtection,
  ...ownDefinitions,
  /** Live weight of one livestock unit. */
  AU_VALUE_KG: 500,
} as const
