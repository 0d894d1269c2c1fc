import { yearOf } from '../../core/data/clock.ts'

/** What decides on the season of a crop. */
interface Grown {
  valid_from: Date
  valid_to?: Date | null
  show_first_year_in_report?: boolean
  /** It was not harvested when it ended: it goes on with the land that has taken the field's place. */
  passed_on?: boolean | undefined
}

/** Computed in universal time, as record books have always counted. */
export function seasonOf({ valid_from, valid_to }: Grown) {
  const year = valid_from.getUTCFullYear()
  return {
    /** 0 when the crop starts and ends in one year. */
    sameYear: valid_to ? valid_to.getUTCFullYear() - year : 1,
    validFromMonth: valid_from.getUTCMonth() + 1,
    validFromNextYear: new Date(Date.UTC(year + 1, 0, 1)),
  }
}

/** What is sown in the second half of a year and harvested in the next counts from January on, unless it is marked. */
export function countsFrom(crop: Grown): Date {
  const { sameYear, validFromMonth, validFromNextYear } = seasonOf(crop)
  const atOnce = crop.show_first_year_in_report || sameYear === 0 || validFromMonth <= 6
  return atOnce ? crop.valid_from : validFromNextYear
}

export const countsInReport = (crop: Grown, from: Date, to: Date): boolean =>
  countsFrom(crop) <= to && (!crop.valid_to || crop.valid_to >= from)

/** From when it grows on new land. Passed on in autumn, this year's crop would count as one sown for the next. */
export const onNewLand = (crop: Grown, at: Date) =>
  crop.valid_from >= at
    ? { valid_from: crop.valid_from }
    : { valid_from: at, show_first_year_in_report: countsFrom(crop) <= at }

/**
 * The year that a crop is called by: that of its harvest, as the record books count it. What stands for several years is
 * called by the year of the day that is looked at.
 */
export function harvestYear(crop: Grown, day = new Date()): number {
  const first = yearOf(countsFrom(crop.passed_on ? { ...crop, valid_to: null } : crop))
  const last = crop.valid_to ? yearOf(crop.valid_to) : Infinity
  return Math.max(first, Math.min(last, yearOf(day)))
}
