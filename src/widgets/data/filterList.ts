/**
 * Every filter that a list or a record book of the house can ask for, in the order in which a panel shows them. Whoever
 * wants one names it; its text is "widgets.filters." and the name. `values` says under which keys it lies among a list's
 * filters, and what they are while nothing is filtered.
 */
import type { Filters } from './filters.ts'

/** Chosen in a list of choices, this one stands for all of them. */
export const ALL = '-1'

type Input =
  /** A period by its name. */
  | 'period'
  /** From one day to another. */
  | 'days'
  | 'several'
  | 'one'
  /** From one number to another. */
  | 'bounds'
  | 'switch'
  | 'products'
  | 'attributes'
export interface FilterKind {
  input: Input
  values: Filters
  unit?: string
}

const several = (key: string): FilterKind => ({ input: 'several', values: { [key]: [] } })
const one = (key: string, usual: unknown = ALL): FilterKind => ({ input: 'one', values: { [key]: usual } })
const days = (start: string): FilterKind => ({
  input: 'days',
  values: { [`${start}From`]: null, [`${start}To`]: null },
})
const bounds = (key: string, unit: string): FilterKind => ({
  input: 'bounds',
  values: { [`${key}Lo`]: '', [`${key}Hi`]: '' },
  unit,
})
const shown = (key: string, usual: boolean): FilterKind => ({ input: 'switch', values: { [key]: usual } })

/** Those of works; the server's questions about them know no others. */
export const workFilters = {
  'preset-dates': { input: 'period', values: { presetDate: 'custom' } } as FilterKind,
  date: days('date'),
  'date-planting': days('datePlanting'),
  'date-harvesting': days('dateHarvesting'),
  fields: several('fields'),
  customers: several('customers'),
  'custom-objects': several('customObjects'),
  districts: several('districts'),
  multipleActivityTypes: several('multipleActivityTypes'),
  machines: several('machines'),
  implements: several('implements'),
  multipleDrivers: several('multipleDrivers'),
  crops: several('crops'),
  input: { input: 'products', values: { inputItems: [] } } as FilterKind,
  customAttributes: { input: 'attributes', values: { customAttributes: {} } } as FilterKind,
  season: {
    input: 'one',
    // a page may stay open over New Year
    get values() {
      return { season: new Date().getFullYear() }
    },
  } as FilterKind,
  customer: one('customer'),
  department: one('department'),
  'custom-object-type': one('customObjectTypeId'),
  'activity-type': one('activityType'),
  activityGroup: one('activityGroup', 'activity.filter.group.all'),
  showTransports: one('showTransports', false),
  machine: one('machine'),
  driver: one('driver'),
  planned: one('planned', 'activity.filter.plan.all'),
  assigned: one('assigned'),
  source: one('source', 'activity.filter.all'),
  confirmed: one('confirmed', 'activity.filter.confirmed'),
  userConfirmed: one('userConfirmed', 'activity.filter.all'),
  archived: one('archived', 'activity.filter.not_archived'),
  privateTrack: one('privateTrack', 'activity.filter.all'),
  duration: bounds('duration', 'min'),
  distance: bounds('distance', 'm'),
  coveredArea: bounds('coveredArea', 'ha'),
  showFieldNames: shown('showFieldNames', false),
}

export const filterList = {
  ...workFilters,
  crop: one('crop'),
  showActivities: shown('showActivities', true),
  showEvents: shown('showEvents', true),
  showInspectionDate: shown('showInspectionDate', true),
  // warehouses
  companyBranches: several('companyBranches'),
  itemMovesTypes: several('itemMovesTypes'),
  storeItemTypes: several('storeItemTypes'),
  fuels: several('fuels'),
  fertilizers: several('fertilizers'),
  landAreas: several('landAreas'),
  plantsProtections: several('plantsProtections'),
}
export type FilterName = keyof typeof filterList
