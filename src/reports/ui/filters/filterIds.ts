/** The filters that a list or a record book can ask for. */
export type FilterId =
  | 'preset-dates'
  | 'date'
  | 'fields'
  | 'customer'
  | 'customers'
  | 'department'
  | 'custom-objects'
  | 'custom-object-type'
  | 'districts'
  | 'multipleActivityTypes'
  | 'activityGroup'
  | 'showTransports'
  | 'machines'
  | 'implements'
  | 'multipleDrivers'
  | 'crops'
  | 'date-planting'
  | 'date-harvesting'
  | 'input'
  | 'planned'
  | 'assigned'
  | 'source'
  | 'confirmed'
  | 'userConfirmed'
  | 'archived'
  | 'privateTrack'
  | 'duration'
  | 'distance'
  | 'coveredArea'
  | 'customAttributes'
  | 'showFieldNames'

/** Those of the list of works; what its server can't be asked for isn't offered. */
export const ACTIVITY_FILTERS: readonly FilterId[] = [
  'preset-dates',
  'date',
  'fields',
  'customers',
  'multipleActivityTypes',
  'activityGroup',
  'showTransports',
  'machines',
  'implements',
  'multipleDrivers',
  'crops',
  'customAttributes',
  'planned',
  'assigned',
  'source',
  'confirmed',
  'userConfirmed',
  'archived',
  'privateTrack',
  'duration',
  'distance',
  'coveredArea',
]
