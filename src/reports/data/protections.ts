import { as, type Doc, list, method, record, text } from '../../platform/data.ts'
import type { CropActivityRow, CropRow } from './commonRows.ts'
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
  /** Per hectare; an amount on land that nobody has measured stays as it was written down. */
  dose: number
  doseUnit: string
  reason: string | undefined
  /** What the product is approved against, joined by commas; null when nobody knows. */
  targetOrganism: string | null
  activeSubs: ActiveSubstance[] | null
  isEfficient: boolean | undefined
}

export interface PlantProtectionActivity extends CropActivityRow {
  activity_type: string | undefined
  inputs: PlantProtectionInput[]
  applicationType?: 'tank' | 'tank-mix'
}

export interface PlantProtectionRow extends CropRow {
  activities: PlantProtectionActivity[]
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
}
