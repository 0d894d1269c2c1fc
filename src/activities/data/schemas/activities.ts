import { date, type Doc, flag, free, list, number, record, text } from '../../../platform/data.ts'
import { ActivityInputsSchema, HarvestingSchema, MovingSchema, MovingToFieldSchema } from './inputs.ts'
import {
  ActivityLandAreaSchema,
  commonFields,
  landFields,
  outlinesFit,
  ownership,
  trackedArea,
  workFields,
} from './works.ts'

/** The soil is worked after fertilising, which the forms of that offer. */
export const tillingDates = {
  tilling_from_date: date().optional(),
  tilling_to_date: date().optional(),
}

/** Whatever some kind of work records of its own; the rules of each stand in its own schema. */
export const ActivityDataSchema = record({
  ...tillingDates,
  ...MovingSchema.fields,
  ...MovingToFieldSchema.partial().fields,
  ...HarvestingSchema.partial().fields,
  // a storekeeper may correct a harvest to nothing
  yield: number().optional(),
  amount: number().optional(),
  unit: text().optional(),
  tilling_type: number().optional(),
})

const StoredAreas = list(ActivityLandAreaSchema.extend(trackedArea)).max(2000).check(outlinesFit)

const PlannedArea = ActivityLandAreaSchema.pick('land_area_id', 'covered_area', 'full_area', 'joined')

/** Characters: works of a whole year that were merged name each field with all its days. */
const MERGED_YEAR = 2_000_000

export interface LeftBehind {
  land_areas?: Doc<typeof StoredAreas> | undefined
  inputs?: Doc<typeof ActivityInputsSchema> | undefined
}

/** An activity as it is stored, whatever its type. */
export const ActivitySchema = record({
  ...ownership,
  ...commonFields.fields,
  ...workFields.fields,
  ...landFields.fields,
  // one from before a crew had a limit can still be changed
  coworkers: list(text()).optional().label('activities.form.coworkers'),
  land_areas: StoredAreas.optional().label('packages.ui-activities.components.ActivityLandAreas.titles.landAreas'),
  activity_data: ActivityDataSchema.optional().label('activities.form.dataOfType'),
  /** By type, what the record last held under it: a type chosen by mistake loses nothing. */
  activity_data_history: free<Record<string, object | undefined>>().optional(),
  /** By type, the fields and inputs that it had under it and that the next one had no place for. */
  left_behind: free<Record<string, LeftBehind | undefined>>(MERGED_YEAR).optional(),
  /** Of a plan whose fields have become others: what it had on each `before`, and what it has had `since`. */
  former_land: record({ before: list(PlannedArea), since: list(PlannedArea) }).optional(),

  /** Proposed from a machine's track, and not confirmed by anybody yet. */
  is_not_confirmed: flag().optional(),
  /** Who has made a work of what was proposed. */
  confirmed_by: text().optional(),
  proposed_by_scout: flag().optional(),
  planned: flag().optional(),
  /** The first and last report of the GPS unit; their ids tell when the drive began and ended. */
  first_record_id: text().optional(),
  last_record_id: text().optional(),
  /** km/h, metres, and what else the track last told: whatever differs from it in the record, a person has typed. */
  telematics: record({ avgSpeed: number().optional(), distance: number().optional() }).open().optional(),

  /** What it had said before people wrote into it since a merge, or since it came back out of one, and who they were. */
  rewritten: record({
    was: free<Record<string, unknown>>(MERGED_YEAR),
    by: list(record({ user_id: text().optional(), date: date() })),
    /** Its moves of stock, before the storekeeper changed them. */
    moves: list(
      record({
        move_id: text(),
        amount: number(),
        date: date(),
        unit_price: number().optional(),
        note: text().optional(),
      }),
    ).optional(),
  }).optional(),

  /** Milliseconds that a merged record took, without the pauses between its works. */
  time_worked: number().optional(),
  /** Worked area over the fields' whole area, of a merged record. */
  covered_area_ratio: number().optional(),
  land_areas_docs: list(record({ size: number().optional() }).open()).optional(),
  /** Older records name whole groups of fields. */
  land_areas_groups: list(
    record({ land_areas_group_id: text().optional(), covered_area: number().optional() }),
  ).optional(),
})
