/*
 * Holds the validation rules for an activity type and the values a blank one starts from. The
 * schema extends the shared activity form, and `newType` is typed against it. Units and the store
 * item type default to the first option of their lists, so an empty list would make `newType`
 * throw.
 */
import { ActivitySystemTypes } from '../../../activities/data/userActivities.ts'
import { UserActivityForm } from '../../../activities/data/schemas/userActivities.ts'
import { Units } from '../../../core/data/units.ts'
import { ScoutModes } from '../../../machines/data/tables/scoutModes.ts'
import { type Doc, flag, record, text } from '../../../platform/data.ts'
import { StoreItems } from '../../../stores/data/storeItems.ts'

/**
 * The product name is required only while `has_product` is truthy. `#BBDEFB` matches the colour
 * pattern, `#bbd` doesn't.
 */
export const ActivityTypeSchema = UserActivityForm.extend({
  product_name: text()
    .max(200)
    .label('people.activityTypes.productName')
    .requiredWhen<{ has_product?: boolean }>(type => !!type.has_product),
  theme: record({ color: text().pattern(/^#[0-9a-f]{6}$/i), dark: flag() }),
})

/** What a new type begins with. */
export const newType = (): Partial<Doc<typeof ActivityTypeSchema>> => ({
  name: '',
  system_type: ActivitySystemTypes.TYPE.GENERAL,
  has_product: false,
  product_name: '',
  unit_type: Units.ACTIVITY_UNIT_TYPES()[0]!.value,
  store_item_type: StoreItems.getStoreItemTypesOptions()[0]!.value,
  force_include_fuel_report: false,
  fuel_unit: Units.FUEL_TYPES()[0]!.value,
  scout_mode: ScoutModes.MODE_FIELD,
  theme: { color: '#bbdefb', dark: false },
})
