import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { UnitTable } from '../../../core/data/tables/units.ts'
import { date, flag, free, list, number, record, smallerThan, text } from '../../../platform/data.ts'
import { ActivityInputsSchema, ActivityOutputSchema, store_filled_in } from './inputs.ts'

const { _id, user_id, company_id, created, archived } = SchemaDefs.base()
/** Whose an activity is; set by the server, never by a form. */
export const ownership = { user_id, company_id, created, archived }

const ids = () => list(text()).optional()
/** Works in a merged one, which can be merged again: those of a whole year have come together so. */
const MOST_MERGED = 10_000
/** Each of them is paid for each day of the work. The largest crews pick fruit, and are some hundred people. */
const MOST_COWORKERS = 500
const amount = () => number().min(0).optional()
const place = () => record({ _id: text().optional(), name: text().optional() }).optional()

/** What every activity has. */
export const commonFields = record({
  _id,
  version: number()
    .optional()
    .onSave(() => 3),
  last_update: date()
    .optional()
    .onSave(() => new Date()),
  /** When its tracking ended; what still runs can't be merged. */
  closed: date().optional(),
  closed_for: ids(),
  year: SchemaDefs.fields.year(),
  activity_type: text()
    .optional()
    .hint({ hidden: true, firstOption: '(vyberte aktivitu)' })
    .label('activities.form.type'),
  application_type: text()
    .optional()
    .label('packages.ui-activities.components.ActivityInputs.placeholders.activityTypeSelect'),
  note: text().default('').hint({ rows: 2, placeholder: 'Vložte poznámku...' }).label('activities.form.note'),
  /** Carried out; a planned task isn't yet. */
  done: flag().optional().label('activities.form.planned'),
  deadline: date().optional().hint({ kind: 'date' }).label('activities.form.deadline'),
  assignees: ids().label('activities.form.assignees'),
  from_location: place(),
  to_location: place(),
  /** Without VAT, whose rate stands beside it in per cent. */
  price: number().optional().label('activities.form.price'),
  price_vat: number().optional().label('activities.form.vat'),
  straw_decomposition: flag().optional(),
  inputs: ActivityInputsSchema.optional().label('packages.ui-activities.components.ActivityInputs.titles.inputs'),
  outputs: list(ActivityOutputSchema).max(500).optional(),
  merged_from: list(text()).max(MOST_MERGED).optional(),
  merged_to: text().optional(),
  /** The first work of which this is a part: its fields were left out of that, or of another part. */
  divided_from: text().optional(),
  /** What the works that it was merged from say of their times, people, kinds and land, its first one's ahead. */
  shifts: list(
    record({
      work_id: text(),
      from_date: date(),
      to_date: date(),
      activity_type: text().optional(),
      driver_id: text().optional(),
      coworkers: ids(),
      land_areas: list(record({ land_area_id: text(), covered_area: amount() })).optional(),
    }),
  )
    .max(MOST_MERGED)
    .optional(),
  coworkers: list(text()).max(MOST_COWORKERS).optional().label('activities.form.coworkers'),
  /** Metres. */
  distance: amount().label('packages.ui-activities.components.FormActivityWork.label.distance'),
  custom_attributes: free()
    .check(smallerThan(20_000, 'activities.tooLarge'))
    .optional()
    .label('widgets.filters.customAttributes'),
  custom_objects: list(
    record({
      custom_object_id: text().optional(),
      name: text().optional(),
      from_date: date().optional(),
      to_date: date().optional(),
      duration: amount(),
    }),
  )
    .optional()
    .label('packages.ui-activities.components.ActivityLandAreas.titles.objects'),
  refueling_id: text().optional(),
  merged_transactions: ids(),
  /** The worker has confirmed it. */
  user_confirmed: flag().optional(),
  private_track: flag().optional(),
})

const now = () => new Date()
const times = {
  /** Milliseconds. */
  duration: number().optional(),
  from_time: text().optional().hint({ kind: 'time' }),
  to_time: text().optional().hint({ kind: 'time' }),
  /** When somebody told its length alone: its hours only follow from that, and make room for what he tells later. */
  length_told: date().optional(),
}
const atWork = {
  from_date: date()
    .default(now)
    .hint({ kind: 'date' })
    .label('packages.ui-activities.components.FormActivityWork.label.fromDate'),
  to_date: date()
    .default(now)
    .hint({ kind: 'date' })
    .label('packages.ui-activities.components.FormActivityWork.label.toDate'),
}

export const WaterSchema = record({
  amount: amount(),
  unit: text().allowed(UnitTable.LIQUID_VALUES),
})

/** Merged works of a whole year burn less. */
export const consumed = () => number().min(0).max(100_000).label('activities.form.fuel')

export const ActivityFuelSchema = record({
  consumed: consumed().optional(),
  unit: text().optional().hint({ options: UnitTable.LIQUID_LITER }),
  store_item_id: text().optional(),
  store_filled_in,
  item_move_id: text().optional(),
  /** As measured. */
  real_consumed: amount(),
  real_unit: text().optional(),
})

/** Who worked when, with what machine. */
export const workFields = record({
  ...atWork,
  ...times,
  machine_id: text().optional().label('activities.form.machine'),
  driver_id: text().optional().label('activities.form.driver'),
  secondary_employment: flag().optional().label('activities.form.secondaryEmployment'),
  not_included_in_fuel_report: flag().optional().label('activities.form.report.title'),
  fuel: ActivityFuelSchema.optional().label('activities.form.fuel'),
  /** The engine-hour meter. */
  mth_start: amount(),
  mth_end: amount(),
  /** Filled during the work. */
  fuel_input: amount(),
  fuel_input_place: text().optional(),
  machine_repair_hours: amount(),
  machine_repair_price: amount(),
  machine_repair_note: text().optional(),
  drift_reduction: text().optional().label('activities.form.nozzles'),
  water: WaterSchema.optional().label('activities.form.water'),
  implements: ids().label('activities.form.implements'),
  department_id: text().optional().label('activities.form.department'),
}).period('from_date', 'to_date')

/** What a GPS unit has told of the work on a field. No form knows it, so a save keeps it. */
export const trackedArea = {
  duration: number().optional(),
  from: date().optional(),
  to: date().optional(),
  visited_at: list(date()).max(MOST_MERGED).optional(),
  visits: number().optional(),
  scout_area_last_update: date().optional(),
}

export const ActivityLandAreaSchema = record({
  land_area_id: text(),
  land_areas_group_id: text().optional(),
  /** Hectares. */
  covered_area: amount().label('packages.ui-activities.components.ActivityLandAreas.labels.coveredArea'),
  polygon: free().check(smallerThan(50_000, 'activities.tooLarge')).optional(),
  full_area: amount(),
  /** Metres of the field's edge along water. */
  water_length: amount().label('packages.ui-activities.components.ActivityLandAreas.hranaLabel.edge'),
  /** Protection zones of water sources that the field lies in. */
  opvz: ids(),
  /** The fields that a plan was for, if they were joined since: a joining that is taken back gives it to them again. */
  joined: list(record({ land_area_id: text(), covered_area: amount() })).optional(),
})

const outlines = smallerThan(500_000, 'activities.tooLarge')
/** Lists read hundreds of works at once, so all outlines of one together are limited; the days on its fields are not. */
export const outlinesFit = (areas: readonly { polygon?: unknown }[]) => outlines(areas.map(({ polygon }) => polygon))

/** Where on the land. */
export const landFields = record({
  land_areas: list(ActivityLandAreaSchema).max(2000).check(outlinesFit).optional(),
  covered_area: amount(),
})
