import type { Activity } from '../../activities/data/activities.ts'
import { dayOf, type Day } from '../../core/data/dates.ts'
import { chosen, SchemaDefs } from '../../core/data/schemas/defs.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { ripeFrom } from '../../crops/data/whoseHarvest.ts'
import { daysAfter } from '../../crops/data/harvests.ts'
import { as, collection, date, type Doc, list, method, number, record, text } from '../../platform/data.ts'
import type { CropRow } from './commonRows.ts'
import { ENTERED_WITHIN, seedsOf } from './sowings.ts'

/** A crop of a field, with its sowing and its harvest where they are known. */
export interface CropsReportRow extends CropRow {
  /** The field's. */
  _id: string
  /** Hectares of its soil block, and of the field itself. */
  landAreaHa: number | undefined
  coveredAreaHa: number | undefined
  /** How much of the field that is, unless it is all of it. */
  share?: number
  crop_id: string | undefined
  variety: string
  planting_activity_id?: string
  fromDate?: Date
  toDate?: Date
  harvesting_activity_id?: string
  harvestingFromDate?: Date
  harvestingToDate?: Date
}

type OfField = '_id' | 'fieldName' | 'landArea' | 'square' | 'code'
type Crop = Omit<CropsReportRow, OfField | 'field_id' | 'field_crop_id' | 'crops' | 'variety'> &
  Partial<Pick<CropsReportRow, 'crops' | 'variety'>>

/** Crops by their fields, as they are sent: the sequence of many years says what is known of a field once. */
export interface FieldSequence extends Pick<CropsReportRow, OfField> {
  sequence: Crop[]
}

export function byFields(rows: readonly CropsReportRow[]): FieldSequence[] {
  const fields: FieldSequence[] = []
  for (const row of rows) {
    const { _id, fieldName, landArea, square, code, field_id: _, field_crop_id: __, crops, variety, ...crop } = row
    if (fields.at(-1)?._id !== _id) fields.push({ _id, fieldName, landArea, square, code, sequence: [] })
    fields.at(-1)!.sequence.push({ ...crop, ...(crops.length && { crops }), ...(variety && { variety }) })
  }
  return fields
}

export const rowsOf = (fields: readonly FieldSequence[]): CropsReportRow[] =>
  fields.flatMap(({ sequence, ...field }) =>
    sequence.map(crop => ({
      field_id: field._id,
      field_crop_id: undefined,
      crops: [],
      variety: '',
      ...field,
      ...crop,
    })),
  )

type SowingOrHarvest = Pick<Activity, '_id' | 'activity_type' | 'from_date' | 'to_date' | 'inputs'> &
  Partial<Pick<Activity, 'activity_data'>>
export interface Ends {
  sowing?: SowingOrHarvest | undefined
  harvest?: SowingOrHarvest | undefined
}

/** A crop as it was entered, and whether a sowing that names a plant may have been its own. */
export interface Sown {
  begun: Day
  /** Last day of its entry; none where that is open. */
  end?: Day | undefined
  isIt: (cropId: string) => boolean
}

/**
 * The sowing and the harvest among the works for a crop, which come in order. Crops that the registry has entered begin with
 * the year, so a winter crop was sown before; and a harvest before it can be ripe was that of another crop. They may also run to its
 * end, when the next one is sown already: a sowing that names this crop goes before those that name none. One that names
 * other plants comes last, as a mixture is sown by its parts.
 */
export function sownAndHarvested(works: readonly SowingOrHarvest[], { begun, end, isIt }: Sown): Ends {
  const of = (type: string) => works.filter(work => work.activity_type === type)
  const isSince = (work: SowingOrHarvest) => dayOf(work.from_date) >= begun
  const all = of(ActivityType.PLANTING)
  const named = all.filter(work => seedsOf(work).some(isIt))
  const unnamed = all.filter(work => !seedsOf(work).length)
  const isAround = (work: SowingOrHarvest) =>
    daysAfter(begun, -ENTERED_WITHIN) <= dayOf(work.from_date) &&
    dayOf(work.from_date) <= daysAfter(begun, ENTERED_WITHIN)
  const sowings = [named, unnamed].find(found => found.length) ?? all.filter(isAround)
  const ripe = ripeFrom({ sown: begun, end })
  const harvests = of(ActivityType.HARVESTING).filter(work => dayOf(work.from_date) >= ripe && !isStraw(work))
  return {
    sowing: sowings.find(isSince) ?? sowings.at(-1),
    harvest: harvests.reduce<SowingOrHarvest | undefined>(
      (last, next) => (last && last.to_date > next.to_date ? last : next),
      undefined,
    ),
  }
}

/** It is fetched days after the crop, and is written down as a harvest too. */
const isStraw = ({ activity_data }: SowingOrHarvest) => /^sl[aá]ma|sl[aá]ma$/i.test(activity_data?.product_name ?? '')

/** Who asks for a crop's file gets a key, by which the server makes it. */
export const CropsReportCsvSchema = record({
  ...SchemaDefs.base(),
  season: text(),
  hash: text(),
})
export const CropsReportCsv = collection('Kelmora.Reports.CropsReportCsv', CropsReportCsvSchema, { grows: true })

const texts = () => list(text()).optional()
const day = () => date().optional()
const asked = {
  eagriUserId: text().optional(),
  customer: text().optional(),
  from: day(),
  to: day(),
  fieldIds: chosen().optional(),
}
const asking = { may: 'evidences.view', on: 'server' } as const
const SequenceFilters = record({
  ...asked,
  districts: texts(),
  cropNames: texts(),
  datePlantingFrom: day(),
  datePlantingTo: day(),
  dateHarvestingFrom: day(),
  dateHarvestingTo: day(),
})
export type CropSequenceAsked = Doc<typeof SequenceFilters>
const question = { args: [SequenceFilters], may: 'evidences.view', on: 'reader' } as const

export const CropsReportApi = {
  report: method('Kelmora_CropsReport', { ...question, gives: as<CropsReportRow[]>() }),
  getSequence: method('Orvana_Reports_GetCropSequence', { ...question, gives: as<FieldSequence[]>() }),
  reportCsv: method('Kelmora_CropsReport_Csv', {
    args: [record({ ...asked, season: number() })],
    ...asking,
    gives: as<string>(),
  }),
}
