import { writeDate } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import type { CropEconomics, Sale } from './cropRows.ts'

/** Sales that were entered in the store have no work whose day they could carry. */
export const dayOfSale = ({ activity_from_date, date }: Sale): Date => activity_from_date ?? date

/** What the crop had brought or cost by the end of each day on which something happened, by "dd.MM.yyyy". */
export function runningBalance({ cost_items = [], revenue_items = [] }: CropEconomics): Map<string, number> {
  const changes = [
    ...cost_items.map(({ from_date, total_price }) => [from_date, -total_price] as const),
    ...revenue_items.map(sale => [dayOfSale(sale), sale.total_price] as const),
  ].sort(([one], [other]) => one.getTime() - other.getTime())
  const days = new Map<string, number>()
  let sum = 0
  for (const [date, change] of changes) days.set(writeDate(date), round((sum += change), 2))
  return days
}
