/*
 * Lists the outside systems that can be offered to a company, grouped by what they deal with. Two
 * tables of constants give the types and keys, and the unions are derived from them. Each group is
 * written once and then joined into INTEGRATIONS_ALL, so an entry added to a group shows up there
 * by itself. Labels of types are kept as text keys and translated only when options are asked for.
 */
import { t } from '../../platform/data.ts'

const TYPE = {
  ACCOUNTING: 'accounting',
  FUEL: 'fuel',
  WEIGHTS: 'weights',
  PEST_PREDICTIONS: 'pest_predictions',
  SATELLITE: 'satellite',
} as const

/**
 * The same keys name the parts of `profile.integrations` in a company's record, for example
 * `profile.integrations.evotech.enabled`; changing one here would lose touch with what is stored.
 */
const INTEGRATION = {
  EKOSOFT: 'ekosoft',
  AURIS: 'auris',
  EVOTECH: 'evotech',
  FUELOMAT: 'fuelomat',
  MYOCTO: 'myocto',
  UNIDATAZ: 'unidataz',
  TENZONA: 'tenzona',
  RIMPRO: 'rimpro',
  COPERNICUS: 'copernicus',
} as const

/**
 * Follows from TYPE, whose `as const` keeps the exact words; without it this would be any string.
 */
export type IntegrationType = (typeof TYPE)[keyof typeof TYPE]
export type IntegrationKey = (typeof INTEGRATION)[keyof typeof INTEGRATION]

export interface Integration {
  header: string
  key: IntegrationKey
  type: IntegrationType
  /** Listed, but can't be switched on. */
  fake?: boolean
}

/**
 * Written by hand: a type added to TYPE but not here would have no option and no label.
 */
const TYPES_ALL: readonly { label: string; value: IntegrationType }[] = [
  { label: 'packages.users.integrationTypes.accounting', value: TYPE.ACCOUNTING },
  { label: 'packages.users.integrationTypes.fuel', value: TYPE.FUEL },
  { label: 'packages.users.integrationTypes.weights', value: TYPE.WEIGHTS },
  { label: 'packages.users.integrationTypes.pest_predictions', value: TYPE.PEST_PREDICTIONS },
  { label: 'accounts.integrationTypes.satellite', value: TYPE.SATELLITE },
]

const ACCOUNTING_INTEGRATIONS: readonly Integration[] = [
  { header: 'Ekosoft', key: INTEGRATION.EKOSOFT, type: TYPE.ACCOUNTING },
  { header: 'Auris', key: INTEGRATION.AURIS, type: TYPE.ACCOUNTING, fake: true },
]
/**
 * Unidataz is only listed; the other three are those that isRefuelingEnabled looks for.
 */
const FUEL_INTEGRATIONS: readonly Integration[] = [
  { header: 'EvoTech', key: INTEGRATION.EVOTECH, type: TYPE.FUEL },
  { header: 'Fuelomat', key: INTEGRATION.FUELOMAT, type: TYPE.FUEL },
  { header: 'MyOcto', key: INTEGRATION.MYOCTO, type: TYPE.FUEL },
  { header: 'Unidataz', key: INTEGRATION.UNIDATAZ, type: TYPE.FUEL, fake: true },
]
// the name is spelt so by all who use it
const WIGHTS_INTEGRATIONS: readonly Integration[] = [
  { header: 'Tenzona', key: INTEGRATION.TENZONA, type: TYPE.WEIGHTS, fake: true },
]
const PEST_PREDICTIONS_INTEGRATIONS: readonly Integration[] = [
  { header: 'Rimpro', key: INTEGRATION.RIMPRO, type: TYPE.PEST_PREDICTIONS, fake: true },
]
/**
 * Reaches users of Integrations through INTEGRATIONS_ALL alone, with no member of its own.
 */
const SATELLITE_INTEGRATIONS: readonly Integration[] = [
  { header: 'Copernicus (Sentinel-2)', key: INTEGRATION.COPERNICUS, type: TYPE.SATELLITE },
]

/** The outside systems that a company can connect. */
export const Integrations = {
  TYPE,
  TYPES_ALL,
  INTEGRATION,
  ACCOUNTING_INTEGRATIONS,
  FUEL_INTEGRATIONS,
  WIGHTS_INTEGRATIONS,
  PEST_PREDICTIONS_INTEGRATIONS,
  INTEGRATIONS_ALL: [
    ...ACCOUNTING_INTEGRATIONS,
    ...FUEL_INTEGRATIONS,
    ...WIGHTS_INTEGRATIONS,
    ...PEST_PREDICTIONS_INTEGRATIONS,
    ...SATELLITE_INTEGRATIONS,
  ] as readonly Integration[],

  // Translates at each call, so the options follow the language in use, and renames `label` to
  // `text`.
  getTypesOptions: () => TYPES_ALL.map(({ label, value }) => ({ text: t(label), value })),
}
