import { getDateByPresetDate } from '../../../widgets/data/presets.ts'

/** Everybody, with the hours of this month. */
export const usualFilters = () => ({
  companyBranch: [] as string[],
  ...getDateByPresetDate('current-month'),
  users: [] as string[],
  customAttributes: {} as Record<string, unknown>,
})
