import { chosen } from '../../core/data/schemas/defs.ts'
import { ActivityFilterSchema } from '../../activities/data/schemas/filters.ts'
import { date, type Doc, list, record, text } from '../../platform/data.ts'
import { ReportInputItem } from './filters.ts'

const texts = () => list(text()).optional()

/** What both record books of machines are asked for; without a period everything is meant. */
export const MachineBookFilters = record({
  from: date().optional(),
  to: date().optional(),
  eagriUserId: text().optional(),
  activityTypes: texts(),
  activityGroup: text().optional(),
  /** Business name of the land's user; "-1" stands for any. */
  customer: text().optional(),
  department: text().optional(),
  machineId: text().optional(),
  /** Goes before the single one. */
  machinesIds: texts(),
  fieldIds: chosen().optional(),
  inputItems: list(ReportInputItem).optional(),
  cropNames: texts(),
  /** True, false, or `ActivityFilters.ONLY_TRANSPORTS`. */
  showTransports: ActivityFilterSchema.fields.showTransportsFilter,
})
export type MachineBookAsked = Doc<typeof MachineBookFilters>
