import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, geometry, list, number, record, text } from '../../../platform/data.ts'

/** Fields that a farm works as one, each with the hectares that belong to the group. */
export const FieldsGroupsSchema = record({
  ...SchemaDefs.base(),
  last_update: date()
    .optional()
    .onSave(() => new Date()),
  name: text(),
  land_areas: list(
    record({
      land_area_id: text(),
      covered_area: number().min(0).optional(),
      /** Outline and land use as they were when the group was saved: maps draw a group without its fields. */
      polygon: geometry('Polygon', 'MultiPolygon').optional(),
      eagriTypeId: text().optional(),
    }),
  ),
  /** What it consisted of until a field gave way to others, or somebody changed it; the earliest first. */
  former: list(
    record({
      until: date(),
      /** By hand: its crops stay on their land, but work that is written down later finds the group as it is now. */
      edited: flag().optional(),
      land_areas: list(record({ land_area_id: text(), covered_area: number().min(0).optional() })),
    }),
  )
    // a group of 600 fields, of which in ten years 160 are divided or drawn anew: the next one takes most of a second
    .max(100_000)
    .optional(),
  note: text().optional(),
  covered_area: number(),
  lpis_parcel_id: text().optional(),
})
