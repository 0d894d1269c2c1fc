import { addDays, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import type { Selector } from '../../platform/data.ts'
import { cropOfCard, StoreItems } from '../../stores/data/storeItems.ts'
import type { Activity } from './activityRecords.ts'
import { all, live, onFields } from './filterQuery.ts'
import { confirmed, notPlanned } from './finderQueries.ts'
import type { StoredCrop } from './questions.ts'

// What has come to the stores, or left them, by another way already: a work that is written down would book it twice.

/** Whoever fills up every few weeks burns at one work what was filled up before another, and beets lie beside their field. */
const DAYS_AROUND = 30
export const daysAround = (day: Date) => ({
  $gte: startOfDay(addDays(day, -DAYS_AROUND)),
  $lte: endOfDay(addDays(day, DAYS_AROUND)),
})

/** Of a machine's fillings the last one up to the end of the day, else the next. */
export function fillingNear(fillings: readonly Date[], day: Date): Date | undefined {
  const { $gte, $lte } = daysAround(day)
  const near = fillings.filter(date => date >= $gte && date <= $lte).sort((one, other) => +one - +other)
  return near.filter(date => date <= endOfDay(day)).at(-1) ?? near[0]
}

const otherWay: Readonly<Record<string, string>> = {
  [ActivityType.MOVING]: ActivityType.HARVESTING,
  [ActivityType.HARVESTING]: ActivityType.MOVING,
}

/** Finds works of the other kind that have brought the crop of these fields to one of the cards. */
export function bringingCrop(
  {
    _id,
    activity_type,
    fieldIds,
    day,
  }: { _id?: string; activity_type: string; fieldIds: readonly string[]; day: Date },
  cards: readonly string[],
): Selector | undefined {
  const other = otherWay[activity_type]
  if (!other || !fieldIds.length) return undefined
  const stored = {
    // what is carting now may have been written down as the harvest
    ...(_id && { _id: { $ne: _id } }),
    activity_type: other,
    from_date: daysAround(day),
    'activity_data.store_item_id': { $in: [...cards] },
    'activity_data.item_move_id': { $ne: null },
  }
  return all(stored, live, confirmed, notPlanned, onFields(fieldIds))
}

export function storedBy(work: Readonly<Activity> | undefined): StoredCrop | undefined {
  const card = work?.activity_data?.store_item_id
  return work && card ? { day: work.from_date, card } : undefined
}

/** Whether a card is for a crop that others have stored. Each is told by its card, or by its crop where it has none yet. */
export function isOfSameCrop(card: string, stored: readonly string[]): boolean {
  const cropOn = (id: string) => {
    const known = StoreItems.findOne(id)
    return (known && cropOfCard(known)) ?? id
  }
  return stored.map(cropOn).includes(cropOn(card))
}
