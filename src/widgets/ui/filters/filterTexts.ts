/*
 * Finds the text for a filter's name by choosing one of four lookups, each made once at load from
 * a key prefix and the names below it. A name goes to the table that lists it, and the switch is
 * what keeps the two in step: a name moved to another table needs its case moved too. Filters with
 * two ends pass through `side`, which the others ignore.
 */
import { textTable } from '../../../platform/data.ts'
import type { FilterName } from '../../data/filterList.ts'

const one = textTable('widgets.filters.', [
  'activity-type',
  'activityGroup',
  'archived',
  'assigned',
  'confirmed',
  'crop',
  'crops',
  'custom-object-type',
  'custom-objects',
  'customAttributes',
  'customer',
  'customers',
  'department',
  'districts',
  'driver',
  'fields',
  'implements',
  'input',
  'machine',
  'machines',
  'multipleActivityTypes',
  'multipleDrivers',
  'planned',
  'preset-dates',
  'privateTrack',
  'season',
  'showActivities',
  'showEvents',
  'showFieldNames',
  'showInspectionDate',
  'showTransports',
  'source',
  'userConfirmed',
])
const ofStores = textTable('packages.ui-stores.components.StoreItemsFilters.labels.', [
  'companyBranches',
  'fertilizers',
  'fuels',
  'landAreas',
  'plantsProtections',
  'storeItemTypes',
])
const ofMoves = textTable('packages.ui-stores.components.ItemMovesFilters.labels.', ['itemMovesTypes'])
const end = textTable('widgets.filters.', [
  'coveredArea.from',
  'coveredArea.to',
  'date-harvesting.from',
  'date-harvesting.to',
  'date-planting.from',
  'date-planting.to',
  'date.from',
  'date.to',
  'distance.from',
  'distance.to',
  'duration.from',
  'duration.to',
])

/** What a filter is called; one with two ends has a name for each. */
export function filterText(name: FilterName, side = 0): string {
  switch (name) {
    case 'companyBranches':
    case 'fertilizers':
    case 'fuels':
    case 'landAreas':
    case 'plantsProtections':
    case 'storeItemTypes':
      return ofStores(name)
    case 'itemMovesTypes':
      return ofMoves(name)
    case 'coveredArea':
    case 'date':
    case 'date-harvesting':
    case 'date-planting':
    case 'distance':
    case 'duration':
      // These names stand in their table only with an ending, so the bare name would find nothing
      // there. `filterText('date')` asks for `date.from`, `filterText('date', 1)` for `date.to`.
      return end(`${name}.${side ? 'to' : 'from'}`)
    default:
      return one(name)
  }
}
