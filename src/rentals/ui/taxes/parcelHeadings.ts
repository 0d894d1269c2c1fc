import { textTable } from '../../../platform/data.ts'

/** Headings of what the tax return says of a parcel, on the screen and on paper. */
export const parcelHeading = textTable('packages.ui-vue-store.componenets.taxesStore.areaHeaders.', [
  'parcelNumber',
  'area',
  'legalRelation',
  'buildingArea',
  'reason',
  'freeArea',
  'lastYearFree',
])
