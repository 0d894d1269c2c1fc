import { farmTime, instantAt } from '../../core/data/clock.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import type { Field } from '../../fields/data/fields.ts'
import { endOfEntry } from './annualCrops.ts'
import { isSownFor, seasonPeriod } from './season.ts'

/** A cell of the crop plan: a field in a season, and one of the crops that it has there. */
export interface BulkEditItem {
  landArea: Pick<Field, '_id' | 'name' | 'size' | 'land_area'>
  year: number
  /** Where it was ticked with several seasons, the last of them. */
  lastYear?: number
  /** Its own crop, or that of a group that the field belongs to. */
  fieldCrop?: FieldCrop | undefined
  checked?: boolean
  /** Nobody has ticked it by itself. */
  withSeason?: boolean
  key?: string
}

/** A crop that spans two seasons stands in two cells, and is one crop. */
export const keyOf = ({ fieldCrop, landArea, year }: BulkEditItem): string =>
  fieldCrop?._id ?? `${landArea._id}_${year}`

export interface CropPeriod {
  valid_from?: Date | null | undefined
  valid_to?: Date | null | undefined
}

/** 29 February falls on the 28th in other years. */
function inYear(date: Date, year: number): Date {
  const shown = farmTime(date)
  const month = shown.getUTCMonth() + 1
  const day = Math.min(shown.getUTCDate(), new Date(Date.UTC(year, month, 0)).getUTCDate())
  return instantAt(year, month, day)
}

/**
 * From when to when a cell's crop will grow. Of what was typed for several seasons only day and month count; what ends
 * before it begins, as winter wheat does, ends in the next year. A crop that is there keeps its own years of sowing and
 * harvest, whichever season it was ticked in. An empty end leaves the cell's own.
 */
export function periodOf({ year, fieldCrop }: BulkEditItem, edited: CropPeriod, usingYear: boolean): CropPeriod {
  const moved = (date: Date, to: number) => (usingYear ? date : inYear(date, to))
  const sown = fieldCrop ? farmTime(fieldCrop.valid_from).getUTCFullYear() : year
  const harvested = fieldCrop?.valid_to ? farmTime(fieldCrop.valid_to).getUTCFullYear() : sown
  const valid_from = edited.valid_from ? startOfDay(moved(edited.valid_from, sown)) : fieldCrop?.valid_from
  if (!edited.valid_to) return { valid_from, valid_to: fieldCrop?.valid_to }
  const end = moved(edited.valid_to, harvested)
  const isNextYear = !usingYear && valid_from && end < valid_from
  return { valid_from, valid_to: endOfDay(isNextYear ? inYear(end, harvested + 1) : end) }
}

/** Whether another crop is chosen in place of one that has had earlier seasons there. */
export const isAfterFormer = (
  { year, fieldCrop }: Pick<BulkEditItem, 'year' | 'fieldCrop'>,
  cropId: string | undefined,
): boolean => !!fieldCrop && !!cropId && cropId !== fieldCrop.crop_id && !isSownFor(fieldCrop, year)

/**
 * From when to when another crop grows after the cell's own, which keeps its earlier seasons. It begins with the season unless
 * a day is said. Undefined where the crop that is there is put right as a whole.
 */
export function periodAfterFormer(
  item: BulkEditItem,
  { crop_id, crop_name = '', ...edited }: CropPeriod & { crop_id?: string | undefined; crop_name?: string | undefined },
  usingYear: boolean,
): Pick<FieldCrop, 'valid_from' | 'valid_to'> | undefined {
  const former = item.fieldCrop
  if (!former || !crop_id || !isAfterFormer(item, crop_id)) return undefined
  const daysIn = (year: number) => {
    const said = periodOf({ ...item, year, fieldCrop: undefined }, edited, usingYear)
    const valid_from = said.valid_from ?? seasonPeriod(year).from
    const valid_to = said.valid_to ?? former.valid_to
    return { valid_from, valid_to: endOfEntry({ crop_id, crop_name, valid_from, valid_to }) }
  }
  const { valid_from } = daysIn(item.year)
  return valid_from > former.valid_from
    ? { valid_from, valid_to: daysIn(item.lastYear ?? item.year).valid_to }
    : undefined
}

/** Several seasons at once are edited by day and month. */
export const ofOneSeason = (items: readonly BulkEditItem[]): boolean =>
  items.every(({ year }) => year === items[0]!.year)
