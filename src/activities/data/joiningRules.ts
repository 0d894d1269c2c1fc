import { Units } from '../../core/data/units.ts'
import type { Activity } from './activityRecords.ts'
import type { Ways } from './joiningFields.ts'
import { onlyReason } from './lacking.ts'
import { ApplicationTypes } from './tables/applicationTypes.ts'

// What becomes of each field when several works are one from now on, or more of a product is added to a work. The record
// books read one record: whatever it says they take for all its land, all its litres and all its people.

type Land = NonNullable<Activity['land_areas']>[number]
type Group = NonNullable<Activity['land_areas_groups']>[number]
type Input = NonNullable<Activity['inputs']>[number]
type OwnObject = NonNullable<Activity['custom_objects']>[number]
type ActivityData = NonNullable<Activity['activity_data']>

/** A track that a machine proposes says nothing of what was done. */
const isEntered = (work: Activity) => !work.is_not_confirmed
const spreads = (...types: string[]) => ({
  of: (work: Activity) => isEntered(work) && !!work.inputs?.some(input => types.includes(input.input_type)),
})

export const waysOfWork = {
  _id: 'own',
  user_id: 'first',
  company_id: 'first',
  created: 'own',
  archived: 'own',
  version: 'first',
  last_update: 'own',
  closed: 'latest',
  closed_for: 'own',
  year: 'first',
  // the question before merging names the three; whose hours they were the shifts go on telling
  activity_type: 'first',
  machine_id: 'first',
  driver_id: 'first',
  coworkers: 'first',
  application_type: {
    label: 'packages.ui-activities.components.ActivityInputs.placeholders.activityTypeSelect',
    empty: ApplicationTypes.OWN,
    ...spreads('protection', 'fertilizer', 'crop', 'other'),
  },
  note: 'lines',
  done: 'first',
  planned: 'first',
  deadline: 'latest',
  assignees: 'set',
  price: 'sum',
  price_vat: 'workedOut',
  straw_decomposition: { label: 'activities.merge.straw', empty: false, ...spreads('fertilizer') },
  inputs: 'workedOut',
  outputs: 'workedOut',
  merged_from: 'workedOut',
  merged_to: 'own',
  divided_from: 'own',
  shifts: 'workedOut',
  distance: 'sum',
  custom_attributes: 'workedOut',
  custom_objects: 'workedOut',
  refueling_id: 'workedOut',
  merged_transactions: 'set',
  user_confirmed: 'every',
  // what is his own is paid to nobody, and stands apart in the book of rides
  private_track: {
    label: 'activities.rewritten.private',
    empty: false,
    refusal: ['incorect_private', 'activities.merge.private'],
  },
  from_date: 'workedOut',
  to_date: 'workedOut',
  duration: 'workedOut',
  time_worked: 'workedOut',
  from_time: 'own',
  to_time: 'own',
  length_told: 'own',
  secondary_employment: { label: 'activities.form.secondaryEmployment', empty: false, of: isEntered },
  // empty leaves it to the kind of work, which is something else than yes and no
  not_included_in_fuel_report: { label: 'activities.form.report.title', of: isEntered },
  fuel: 'workedOut',
  mth_start: 'first',
  mth_end: 'first',
  fuel_input: 'sum',
  fuel_input_place: 'lines',
  machine_repair_hours: 'sum',
  machine_repair_price: 'sum',
  machine_repair_note: 'lines',
  drift_reduction: {
    label: 'activities.form.nozzles',
    empty: Units.DRIFT_REDUCTIONS[0].value,
    ...spreads('protection'),
  },
  water: 'workedOut',
  implements: { label: 'activities.form.implements', ifTold: true, of: isEntered },
  department_id: { label: 'activities.form.department', ifTold: true, of: isEntered },
  land_areas: 'workedOut',
  covered_area: 'workedOut',
  covered_area_ratio: 'workedOut',
  // in the order of the first record's fields, which stand ahead
  land_areas_docs: 'first',
  land_areas_groups: 'workedOut',
  activity_data: 'workedOut',
  // yields and doses that a record once had were meant for its own land alone
  activity_data_history: 'own',
  left_behind: 'own',
  former_land: 'own',
  rewritten: 'own',
  confirmed_by: 'own',
  is_not_confirmed: 'first',
  proposed_by_scout: 'first',
  // a track is that of one machine
  from_location: 'first',
  to_location: 'first',
  first_record_id: 'first',
  last_record_id: 'first',
  telematics: 'first',
} as const satisfies Ways<Activity>

const people = ['activity_type', 'machine_id', 'driver_id', 'coworkers', 'done'] as const
/** What holds for all pieces of one work, and so for the next piece too; hectares, doses and notes are of each. */
export const ofEachPiece = <W extends { [K in keyof Activity]?: unknown }>(work: W): Partial<W> =>
  Object.fromEntries(
    Object.entries(work).filter(
      ([field]) =>
        (people as readonly string[]).includes(field) || typeof waysOfWork[field as keyof Activity] === 'object',
    ),
  ) as Partial<W>

/** One record holds one product, and one card of a store. */
const ofGain = {
  of: (data: ActivityData) => !!(data.yield || data.amount),
  refusal: ['incorect_product', 'activities.merge.products'],
} as const

export const waysOfData = {
  // manure has to be worked in within a day, and the book of fertilisers says whether it was
  tilling_from_date: { label: 'packages.ui-activities.components.FormActivityWork.label.startTilling' },
  tilling_to_date: { label: 'packages.ui-activities.components.FormActivityWork.label.endTilling' },
  tilling_type: { label: 'activities.form.tillingType', ifTold: true },
  amount: 'workedOut',
  unit: 'workedOut',
  yield: 'workedOut',
  yield_unit: 'workedOut',
  product_name: { label: 'activities.form.productName', ...ofGain },
  store_item_id: { label: 'activities.form.toStore', ...ofGain },
  store_filled_in: 'any',
  item_move_id: 'any',
  new_in: 'any',
  gave_way: 'any',
  product_quality: { label: 'activities.form.quality', ifTold: true },
  crop_id: 'any',
  crop_name: 'any',
  fertilizer_id: { label: 'activities.form.manure', ...ofGain },
  fertilizer_name: 'any',
} as const satisfies Ways<ActivityData>

export const waysOfLand = {
  land_area_id: 'first',
  land_areas_group_id: 'any',
  covered_area: 'sum',
  polygon: 'any',
  full_area: 'largest',
  water_length: 'largest',
  opvz: 'set',
  joined: 'set',
  duration: 'sum',
  from: 'earliest',
  to: 'latest',
  visited_at: 'set',
  visits: 'sum',
  scout_area_last_update: 'latest',
} as const satisfies Ways<Land>

export const waysOfGroup = { land_areas_group_id: 'first', covered_area: 'sum' } as const satisfies Ways<Group>

export const waysOfObject = {
  custom_object_id: 'first',
  name: 'any',
  from_date: 'earliest',
  to_date: 'latest',
  duration: 'sum',
} as const satisfies Ways<OwnObject>

/** Of entries of one product; or of one herd. */
export const waysOfInput = {
  id: 'first',
  input_type: 'first',
  input_id: 'first',
  input_name: 'first',
  dose: 'workedOut',
  dose_unit: 'first',
  store_item_id: 'first',
  item_move_id: 'any',
  added: 'workedOut',
  fertilizer: { fields: { selected_rules: 'set' } },
  seed: { fields: { varieties: { label: 'activities.form.varieties' } } },
  protection: {
    fields: {
      targetOrganism: { label: 'activities.form.organism', empty: onlyReason },
      // all that the register knew of then; it counts where nobody has chosen
      reason: {
        label: 'activities.form.organism',
        of: ({ targetOrganism }: { targetOrganism?: string }) => !targetOrganism,
      },
      selected_rules: 'set',
      is_efficient: { label: 'activities.form.efficient', empty: true },
    },
  },
  livestock: {
    fields: {
      stalling_type: 'first',
      feeding_category_id: 'first',
      feeding_category_name: 'any',
      number: 'workedOut',
      number_unit: 'first',
    },
  },
} as const satisfies Ways<Input>
