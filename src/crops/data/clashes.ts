import { farmTime, instantAt, yearOf } from '../../core/data/clock.ts'
import { addDays, dayOf, startOfDay } from '../../core/data/dates.ts'
import { addUnder } from '../../platform/data.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import { isReapedInAutumn, wasHarvestedBefore } from './annualCrops.ts'
import type { BulkEditItem } from './cells.ts'
import { standBeside } from './enteredCrops.ts'

interface Stand {
  valid_from: Date
  valid_to?: Date | null | undefined
}

interface Placed extends Stand {
  item: BulkEditItem
  index: number
}

/** Whether the crops of two cells stand on parts of their field already. */
const areBeside = ({ landArea, fieldCrop: one }: BulkEditItem, { fieldCrop: other }: BulkEditItem) =>
  !!one && !!other && standBeside(one, other, landArea)

/** Which of them would grow in each other's place on one field, by their `index`. */
export function clashesAmong(placed: readonly Placed[]): Set<number> {
  const byField = new Map<string, Placed[]>()
  for (const each of placed) {
    const field = each.item.landArea._id
    addUnder(byField, field, each)
  }
  return new Set(
    [...byField.values()].flatMap(crops =>
      crops
        .filter(crop =>
          crops.some(other => other !== crop && overlaps(crop, other) && !areBeside(crop.item, other.item)),
        )
        .map(({ index }) => index),
    ),
  )
}

/**
 * From when a new crop can grow without anybody cutting short what is there: after the former ones, if the last of them ends
 * within its time.
 */
export function freeAfter(former: readonly Stand[], wanted: Partial<Stand>): Date | undefined {
  const ends = former.flatMap(({ valid_to }) => valid_to?.getTime() ?? [])
  const last = new Date(Math.max(...ends))
  const { valid_from, valid_to } = wanted
  if (!ends.length || ends.length < former.length || !valid_from) return undefined
  return last >= valid_from && (!valid_to || last < valid_to) ? startOfDay(addDays(last, 1)) : undefined
}

interface Former extends Stand {
  crop_id: string
  show_first_year_in_report?: boolean | undefined
}

/** Whether it was sown before its field was divided or joined in spring: only such an entry is marked to count at once. */
const hasGrownOn = ({ valid_from, show_first_year_in_report }: Former): boolean =>
  !!show_first_year_in_report && valid_from < instantAt(yearOf(valid_from), 7)

/**
 * Whether a crop can end on the day before another begins. Nobody sows on New Year's Day: a crop that begins then was given
 * the whole year, and for that no wheat or rape ends before its harvest. Nor do beet, maize or potatoes for a winter crop
 * that is entered from the first of September. What was sown on a former field and went on to this one within that year ends
 * here at once, and the new crop begins after it.
 */
export function mayEndBefore(former: Former, begins: Date): boolean {
  const [sown, day] = [dayOf(former.valid_from), dayOf(begins)]
  const year = day.slice(0, 4)
  const shown = farmTime(begins)
  const isNewYear = !shown.getUTCMonth() && shown.getUTCDate() === 1
  if (sown >= day) return isNewYear && !former.valid_to && sown.startsWith(year) && hasGrownOn(former)
  const isUnripe = sown >= `${year}-01-01` && day >= `${year}-07-01` && day <= `${year}-09-01`
  if (isUnripe && isReapedInAutumn({ cropId: former.crop_id })) return false
  return !isNewYear || !former.valid_to
}

/**
 * The last day that a crop can have before another begins. Wheat without an end, which was harvested last summer, doesn't stand
 * until barley is sown: it would count beside that.
 */
export function endBefore(former: Former, begins: Date): Date {
  if (former.valid_from >= begins) return former.valid_from
  const year = yearOf(begins)
  return addDays(wasHarvestedBefore(year, former, begins) ? instantAt(year, 1) : begins, -1)
}
