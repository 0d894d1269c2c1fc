import { endOfDay } from '../../core/data/dates.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'

/** What a card holds as the lists of the stores say it: up to the end of today. */
export async function stockToday(_id: string): Promise<number> {
  const stats = await StoreItemsApi.getStats.call({ _id, date_to: new Date() })
  return stats[_id]?.amount ?? 0
}

/** A move of such a day is in no stock yet. */
export const isStillToCome = (day: Date): boolean => day > endOfDay(new Date())
