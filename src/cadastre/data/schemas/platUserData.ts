import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, free, list, record, text } from '../../../platform/data.ts'

const { archived: _archived, updated: _updated, ...base } = SchemaDefs.base()

const ids = () => list(text()).default(() => [])

/** Whether and how often the cadastre is asked for changes, and from which day on. */
export const TrackingSchema = record({
  plat_detail_period: text().max(20).default('yearly'),
  plat_detail_changes_date: date()
    .default(null)
    .requiredWhen<{ check_plat_detail_changes?: boolean }>(({ check_plat_detail_changes: checks }) => !!checks),
  check_plat_detail_changes: flag().default(false),
  property_sheet_period: text().max(20).default('yearly'),
  check_property_sheet_changes: flag().default(false),
  property_sheet_changes_date: date()
    .default(null)
    .requiredWhen<{ check_property_sheet_changes?: boolean }>(({ check_property_sheet_changes: checks }) => !!checks),
})

/** The same of one kind of extract, for several parcels at once. */
export const WatchedSchema = record({
  active: flag(),
  date: date()
    .optional()
    .requiredWhen<{ active?: boolean }>(({ active }) => !!active),
  period: text()
    .max(20)
    .optional()
    .requiredWhen<{ active?: boolean }>(({ active }) => !!active),
})

/** What a farm keeps about a parcel. */
export const PlatUserDataSchema = record({
  ...base,
  plat_id: text(),
  /** The extracts that were bought last, however long: of the parcel, and of its property sheet. */
  plat_detail_data: free(Infinity).optional(),
  property_sheet_data: free(Infinity).optional(),
  /** The requests that brought them, or are to. */
  plat_detail_queue_ids: ids(),
  property_sheet_queue_ids: ids(),
  ...TrackingSchema.fields,
  /** Who has agreed that extracts of a kind are bought for it, and pays for them. */
  plat_detail_agreed_by: text().optional(),
  property_sheet_agreed_by: text().optional(),
  /** When an extract first named others than the one before it, and whom that had named. */
  owners_changed: date().optional(),
  former_owners: text().optional(),
  last_update: date().optional().label('cuzk.platUserData.lastUpdate'),
  created: base.created.label('cuzk.platUserData.created'),
})
