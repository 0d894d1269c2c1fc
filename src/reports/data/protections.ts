import type { Purposeful } from '../../activities/data/lacking.ts'
import { EDIT_ACTIVITIES, SEE_ACTIVITIES } from '../../activities/data/rights.ts'
import { asList } from '../../core/data/registry.ts'
import type { Product } from '../../eagri/data/codeLists/protections.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { as, date, type Doc, list, method, number, record, text } from '../../platform/data.ts'
import type { CropActivityRow, CropRow } from './commonRows.ts'
import type { ActivityInput } from './fertilizerInputs.ts'
import { cropBookFilters } from './filters.ts'
import type { Overview } from './overview.ts'

export interface ActiveSubstance {
  name: string | undefined
  dose: string | undefined
  unit: string | undefined
}

export interface PlantProtectionInput {
  name: string | undefined
  /** The number under which the product is authorised. */
  registration?: string | undefined
  /**
   * Per hectare; an amount on land that nobody has measured stays as it was written down. Nothing where nobody knows how much
   * went there.
   */
  dose: number | undefined
  /** Nobody has filled it in yet. */
  lacksDose?: true
  doseUnit: string
  /** What the form noted with the product, often all that it was approved against then. */
  reason: string | undefined
  /** What it was used against; several where nobody has said which of them. */
  purposes: string[]
  /** What the product is approved against, joined by commas; null when nobody knows. */
  targetOrganism: string | null
  activeSubs: ActiveSubstance[] | null
  isEfficient: boolean | undefined
}

export const isProduct = (input: ActivityInput): boolean => input.input_type === 'protection'

/** What a product is approved against by the last decision about it. */
export const organismsOf = (product: Product | undefined): string[] => [
  ...new Set(asList(asList(product?.ROZHODNUTI).at(-1)?.POUZITI).flatMap(({ SO }) => SO || [])),
]

/** What the form noted with a product. Some names of the register have commas of their own. */
function organismsIn(reason: string, known: readonly string[]): Set<string> {
  const found = new Set<string>()
  let left = `, ${reason}, `
  for (const name of known)
    while (left.includes(`, ${name}, `)) {
      found.add(name)
      left = left.replace(`, ${name}, `, ', ')
    }
  return new Set([...found, ...left.split(', ').filter(Boolean)])
}

/**
 * What a product was used against: the one thing that somebody has chosen, else all that it may have been by what the
 * form noted with it, or is approved against. Only a single one is known.
 */
export function purposesOf({ protection }: Purposeful, approved: readonly string[]): string[] {
  const { targetOrganism, reason } = protection ?? {}
  if (targetOrganism) return [targetOrganism]
  return [...(reason ? organismsIn(reason, approved) : approved)]
}

/** What is known of a spraying. How the book shows it, column by column, stands in `protectionColumns.ts`. */
export interface PlantProtectionActivity extends CropActivityRow {
  activity_type: string | undefined
  inputs: PlantProtectionInput[]
  /** Whether several products were mixed. */
  applicationType?: 'tank' | 'tank-mix'
}

export interface PlantProtectionRow extends CropRow {
  activities: PlantProtectionActivity[]
}

export interface TreatedCrop extends Pick<FieldCrop, '_id' | 'crop_id' | 'crop_name' | 'valid_from'> {
  /** How much of the field it is on. */
  share: number
}

const ProtectionsFilters = record({ ...cropBookFilters, driverId: list(text()).optional() })
export type ProtectionsAsked = Doc<typeof ProtectionsFilters>
const question = { args: [ProtectionsFilters], may: 'evidences.view', on: 'reader' } as const

export const PlantsProtectionsReportApi = {
  getReport: method('Orvana_Reports_GetPlantsProtectionReport', { ...question, gives: as<PlantProtectionRow[]>() }),
  getOverview: method('Orvana_Reports_GetPlantsProtectionOverview', {
    ...question,
    gives: as<Overview<PlantProtectionRow[]>>(),
  }),
  /** Under which crops the books put a work on each field at that time, a spraying if nothing is said; none is bare land. */
  getTreatedCrops: method('Orvana_Reports_GetTreatedCrops', {
    args: [
      record({
        fieldIds: list(text()).max(2000),
        at: date(),
        activity_type: text().optional(),
        /** How much of the fields was worked; without it, all crops side by side were. */
        land_areas: list(record({ land_area_id: text(), covered_area: number() }))
          .max(2000)
          .optional(),
        /** What a harvest says that it brought. */
        cropId: text().optional(),
        product: text().optional(),
        /** The codes of the crops whose seed was sown. */
        seeds: list(text()).max(100).optional(),
        /** The codes of what was sprayed: that may be allowed in one alone of the crops side by side. */
        products: list(text()).max(100).optional(),
      }),
    ],
    may: [...SEE_ACTIVITIES, ...EDIT_ACTIVITIES],
    on: 'reader',
    gives: as<Record<string, TreatedCrop[]>>(),
  }),
}
