import { chosen } from '../../core/data/schemas/defs.ts'
import { date, list, number, record, text } from '../../platform/data.ts'

/** A product that works must have used to be listed. */
export const ReportInputItem = record({
  _id: text().optional(),
  type: text().optional(),
  title: text().optional(),
})

const texts = () => list(text()).optional()
/** What all record books of crops are asked for; without a period everything is meant. */
export const cropBookFilters = {
  season: number(),
  eagriUserId: text().optional(),
  /** Business name of the land's user; "-1" stands for any. */
  customer: text().optional(),
  from: date().optional(),
  to: date().optional(),
  machineId: text().optional(),
  machinesIds: texts(),
  fieldIds: chosen().optional(),
  inputItems: list(ReportInputItem).optional(),
  cropNames: texts(),
}
