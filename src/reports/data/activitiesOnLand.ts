import { isWithHerd } from '../../activities/data/workTime.ts'
import { round } from '../../core/data/numbers.ts'
import { as, type Doc, list, method, record, text } from '../../platform/data.ts'
import type { CropActivityRow, CropRow } from './commonRows.ts'
import { cropBookFilters } from './filters.ts'
import type { Overview, Sums } from './overview.ts'

export interface LandActivity extends CropActivityRow {
  /** Hectares of all fields of the work together. */
  completeArea: number
  /** Minutes of the work, and those of them that this field took. */
  duration: number
  fieldDuration: number
  activity_type: string | undefined
  tilling_type?: number | undefined
}

export interface LandActivitiesRow extends CropRow {
  activities: LandActivity[]
}

const texts = () => list(text()).optional()

const LandWorkFilters = record({
  ...cropBookFilters,
  activityTypes: texts(),
  driverIds: texts(),
  department: text().optional(),
  activityGroup: text().optional(),
})
export type LandWorkAsked = Doc<typeof LandWorkFilters>
const question = { args: [LandWorkFilters], may: 'evidences.view', on: 'reader' } as const

export const ActivitiesReportApi = {
  getReport: method('Orvana_Reports_GetFieldsActivitiesReport', { ...question, gives: as<LandActivitiesRow[]>() }),
  getOverview: method('Orvana_Reports_GetFieldsActivitiesOverview', {
    ...question,
    gives: as<Overview<LandActivitiesRow[]>>(),
  }),
}

/** Days and nights of a herd on its pasture are nobody's work. */
export const sumsOfWork = ({ coveredAreaHa, fieldDuration, activity_type }: LandActivity): Sums => ({
  hectares: coveredAreaHa,
  minutes: isWithHerd(activity_type) ? 0 : fieldDuration,
})

/** The minutes of a work shared out by the hectares of its fields; the last takes the rest, so that none is lost. */
export function sharesOf(minutes: number, hectares: readonly number[]): number[] {
  const whole = hectares.reduce((sum, each) => sum + each, 0)
  const shares = hectares.slice(0, -1).map(each => (whole ? round((minutes * each) / whole) : 0))
  return [...shares, ...(hectares.length ? [minutes - shares.reduce((sum, each) => sum + each, 0)] : [])]
}
