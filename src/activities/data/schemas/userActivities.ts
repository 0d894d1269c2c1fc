import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, free, record, text } from '../../../platform/data.ts'
import { ActivitySystemTypes } from '../tables/systemTypes.ts'

const { _id, user_id, company_id, created, archived } = SchemaDefs.base()

/** A kind of work that a farm has made for itself. */
export const UserActivitiesSchema = record({
  _id,
  user_id,
  company_id,
  created,
  /** Since when it is offered no more; work of the type keeps its name and its place in reports. */
  archived,
  last_update: date().onSave(() => new Date()),
  name: text().max(200).label('user_activities.name'),
  /** What activities carry in `activity_type`; made from the first name, and kept for good. */
  type_id: text(),
  system_type: text().allowed(Object.values(ActivitySystemTypes.TYPE)),
  has_product: flag().optional(),
  product_name: text().optional(),
  /** "O" liquid, "P" pieces, anything else solid. */
  unit_type: text().optional(),
  store_item_type: text().optional(),
  force_include_fuel_report: flag().optional(),
  fuel_unit: text().optional(),
  scout_mode: text().optional(),
  scout_multi_object: flag().optional(),
  show_track_endpoints: flag().optional(),
  theme: free<{ color?: string; dark?: boolean }>().optional(),
})

/** What the form of a type sends. */
export const UserActivityForm = UserActivitiesSchema.pick(
  '_id',
  'name',
  'system_type',
  'has_product',
  'product_name',
  'unit_type',
  'store_item_type',
  'force_include_fuel_report',
  'fuel_unit',
  'scout_mode',
  'scout_multi_object',
  'show_track_endpoints',
  'theme',
)
