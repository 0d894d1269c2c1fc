import { PICK_FIELDS } from '../../fields/data/permissions.ts'
import { as, date, type Doc, flag, list, method, number, record, text } from '../../platform/data.ts'
import type { FertilizerReportRow } from './fertilizerRows.ts'
import { cropBookFilters } from './filters.ts'
import type { Overview } from './overview.ts'

const texts = () => list(text()).optional()
const whichPart = {
  omitActivityId: text().optional(),
  /** Of a crop that stays for years, the harvest of this day is meant; without it the latest. */
  day: date().optional(),
}
/** Whoever writes down work needs the sums; the single works in them are listed for those alone who may see them. */
const balance = { may: PICK_FIELDS, on: 'reader' } as const

const FertilizersFilters = record({
  ...cropBookFilters,
  activityType: texts(),
  driverId: texts(),
  districts: texts(),
})
export type FertilizersAsked = Doc<typeof FertilizersFilters>
const question = { args: [FertilizersFilters], may: 'evidences.view', on: 'reader' } as const

export const FieldsFertilizersReportApi = {
  getReport: method('Orvana_Reports_GetFieldsFertilizersReport', {
    ...question,
    gives: as<FertilizerReportRow[]>(),
  }),
  getOverview: method('Orvana_Reports_GetFieldsFertilizersOverview', {
    ...question,
    gives: as<Overview<FertilizerReportRow[]>>(),
  }),

  /**
   * What a crop has got so far, without one activity if its form is open. A crop that was entered for a group of fields
   * has a balance on each, so `fieldId` says which is meant. Without a crop it is the one that the field has on `day`, if
   * that is only the grass of a meadow. Null where there is none.
   */
  getCropReport: method('Orvana_Reports_GetCropFertilizersReport', {
    args: [record({ ...whichPart, fieldCropId: text().optional(), fieldId: text().optional() })],
    ...balance,
    gives: as<FertilizerReportRow | null>(),
  }),

  /**
   * The same for many fields at once, in the order asked. Without a crop that one is meant which fertilising so many
   * hectares on `day` counts for: before a crop is sown that is the next one.
   */
  getCropsReport: method('Orvana_Reports_GetCropsFertilizersReport', {
    args: [
      record({
        ...whichPart,
        /** The open form tells of a sowing, which says with the others how much of the field the crop is on. */
        isSowing: flag().optional(),
        /** What the open form spreads: with others of the same kind it may be one of several goes. */
        spreading: record({
          activity_type: text().optional(),
          inputs: list(record({ input_type: text(), input_id: text().optional(), input_name: text().optional() })),
        }).optional(),
        fields: list(
          record({ fieldId: text(), fieldCropId: text().optional(), covered_area: number().optional() }),
        ).max(2000),
      }),
    ],
    ...balance,
    gives: as<(FertilizerReportRow | null)[]>(),
  }),

  /** Every harvest of a field, the latest first. */
  getFieldReport: method('Orvana_Reports_GetFieldFertilizersReport', {
    args: [record({ fieldId: text() })],
    ...balance,
    gives: as<FertilizerReportRow[]>(),
  }),
}
