import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, free, list, number, record, text } from '../../../platform/data.ts'

/** What grows on a field, or on all fields of a group, during an interval. */
export const FieldCropsSchema = record({
  ...SchemaDefs.base(),
  /** A crop grows somewhere: on a field, or on a group of them. */
  land_area_id: text()
    .requiredWhen<{ land_areas_group_id?: string }>(crop => !crop.land_areas_group_id)
    .label('packages.fields.FieldCropsSchema.parcel'),
  land_areas_group_id: text().optional().label('packages.fields.FieldCropsSchema.areal'),
  /** The mixture that this crop is a part of. */
  parent_id: text().optional().label('packages.fields.FieldCropsSchema.parent'),
  valid_from: date()
    .default(() => new Date())
    .label('packages.fields.FieldCropsSchema.validFrom'),
  valid_to: date().optional().label('packages.fields.FieldCropsSchema.validTo'),
  crop_id: text().label('packages.fields.FieldCropsSchema.crop'),
  crop_name: text().optional().label('packages.fields.FieldCropsSchema.crop'),
  varieties: list(
    record({
      variety: text().optional(),
      share: number().max(100).optional().label('packages.ui-crops.components.Crop.labels.share'),
    }),
  )
    .max(20)
    .optional()
    .label('packages.fields.FieldCropsSchema.varieties'),
  crops: list(free(5000))
    .max(50)
    .default([])
    .label('Plodiny')
    .check((crops: unknown[], crop: { mixture?: boolean }) => !crop.mixture || crops.length > 0 || 'required'),
  /** An intercrop, which feeds the soil. */
  fertilizer: flag().optional().label('packages.fields.FieldCropsSchema.fertilizer'),
  mixture: flag().optional().label('packages.fields.FieldCropsSchema.mixture'),
  /** A crop sown in autumn counts in the reports of its harvest year, unless this is set. */
  show_first_year_in_report: flag().default(false).label('packages.fields.FieldCropsSchema.showFirstYear'),
  eagri_crop_record: free().optional(),
  parcel: free().optional(),
  /** Answers that the nitrogen limits ask for, named by the crops that they are asked for. */
  nitro: record({
    q_105_108: flag().optional().label('packages.fields.FieldCropsSchema.nitroa'),
    q_96: flag().optional().label('packages.fields.FieldCropsSchema.nitroy'),
    q_1_430: flag().optional().label('packages.fields.FieldCropsSchema.nitror'),
    fertilizer_straw: flag().optional().label('packages.fields.FieldCropsSchema.straw'),
  }).optional(),
  /** Season and hectares, as records from elsewhere carry them. */
  year: number().optional(),
  covered_area: number().optional(),
  /**
   * What stands for years, while its field got other hectares: until each of these ends of a year it had so many times the hectares
   * that it has now.
   */
  measured: list(record({ until: date(), times: number() })).optional(),
  /** Its field was divided or merged while it grew: it goes on growing on the new land, and its harvest counts there. */
  passed_on: flag().optional(),
  /** The crop of a group that its field had, and has kept as its own since its land changed. */
  kept_of: text().optional(),
  /** It was on some of a field that was divided, and each part has a share of it: nobody has said yet where it is not. */
  on_each_part: flag().optional(),
  /** It has its hectares whatever becomes of its field's: it was on a part until those were corrected to no more than that. */
  was_on_part: flag().optional(),
  /** When it was removed another one stood on its land at the same time, so it may come back beside that. */
  stood_beside: flag().optional(),
}).period('valid_from', 'valid_to')

/** What was sown, apart from its place and time. */
export const SOWN = ['crop_id', 'fertilizer', 'mixture', 'varieties', 'nitro', 'crops'] as const

/** The place and time of a crop, for which others are looked for that are there. */
export const CropPlace = record({
  _id: text().optional(),
  land_area_id: text().optional(),
  land_areas_group_id: text().optional(),
  valid_from: date(),
  valid_to: date().optional(),
})
