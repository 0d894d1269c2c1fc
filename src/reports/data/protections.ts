import { as, list, method, record, text } from '../../platform/data.ts'
import type { CropActivityRow, CropRow } from './commonRows.ts'
import { cropBookFilters } from './filters.ts'

export interface ActiveSubstance {
  name: string | undefined
  dose: string | undefined
  unit: string | undefined
}

export interface PlantProtectionInput {
  name: string | undefined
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

export const PlantsProtectionsReportApi = {
  getReport: method('Orvana_Reports_GetPlantsProtectionReport', {
    args: [record({ ...cropBookFilters, driverId: list(text()).optional() })],
    may: 'evidences.view',
    on: 'reader',
    gives: as<PlantProtectionRow[]>(),
  }),
}
