/**
 * Names the actions of drawing on a map in two groups, parcels and measurements. The type and both
 * lists are derived from the two objects, so an action added to one of them reaches its list and
 * `MapAction` too.
 */
const parcels = {
  PARCEL_SAVE: 'parcel_save',
  PARCEL_CANCEL: 'parcel_cancel',
  PARCEL_ADD_HOLE: 'parcel_add_hole',
  PARCEL_SHAPE_BY_EAGRI: 'parcel_shape_by_eagri',
} as const

const measurements = {
  MEASUREMENT_EDIT: 'measurement_edit',
  MEASUREMENT_POLYGON: 'measurement_polygon',
  MEASUREMENT_POLYLINE: 'measurement_polyline',
  MEASUREMENT_CANCEL: 'measurement_cancel',
} as const

export type MapAction = (typeof parcels)[keyof typeof parcels] | (typeof measurements)[keyof typeof measurements]

/** What the user can do while drawing on a map. */
export const MapActionTypes = {
  ...parcels,
  ...measurements,
  PARCELS: Object.values(parcels) as readonly MapAction[],
  MEASUREMENTS: Object.values(measurements) as readonly MapAction[],
} as const
