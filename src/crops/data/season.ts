import { farmTime, instantAt, yearOf } from '../../core/data/clock.ts'

/** A season is a calendar year. */
export const seasonPeriod = (year: number): { from: Date; to: Date } => ({
  from: instantAt(year, 1),
  to: instantAt(year, 12, 31, 23, 59, 59, 999),
})

const [JULY, AUGUST, SEPTEMBER] = [7, 8, 9]
/** Whether a crop has no earlier season than this one: what is sown from July on is for the next year. */
export const isSownFor = ({ valid_from }: { valid_from: Date }, year: number): boolean =>
  valid_from >= instantAt(year - 1, JULY)

/** The last summer by a day: what was sown before it is for an earlier season. */
export const summerBefore = (day: Date): Date => {
  const year = yearOf(day)
  return instantAt(day < instantAt(year, JULY) ? year - 1 : year, JULY)
}

/** What is sown by then may be harvested in the same year. */
export const isBeforeSummer = (day: Date): boolean => day < instantAt(yearOf(day), JULY)

/** By its name a crop that stands over the winter, and leaves the field for the next sowing. */
export const isWinterCrop = (cropName = ''): boolean => /ozim/i.test(cropName)
export const harvestEnd = (year: number): Date => instantAt(year, AUGUST, 31)
/** The autumn in which a winter crop of this season is sown begins where the last one has left the field. */
export const autumnBefore = (year: number): Date => instantAt(year - 1, SEPTEMBER, 1)

/**
 * When a crop ends as long as nobody says so. What is sown in autumn is harvested in the next year and leaves the field
 * for the next sowing; all else holds it to the end of the year.
 */
export function usualEnd(sown: Date, cropName = ''): Date {
  const shown = farmTime(sown)
  const [year, month] = [shown.getUTCFullYear(), shown.getUTCMonth() + 1]
  // rape is sown in August, as intercrops are
  const isInAutumn = month >= (isWinterCrop(cropName) ? AUGUST : SEPTEMBER)
  return isInAutumn ? harvestEnd(year + 1) : instantAt(year, 12, 31)
}

/** Whether what was sown on a day stands over the winter: not every name of wheat, rye or triticale says so. */
export function standsOverWinter(sown: Date, cropName = ''): boolean {
  const isSownInAutumn = yearOf(usualEnd(sown, cropName)) > yearOf(sown)
  const isOpen = /pšenice|špalda|žito|tritikale/i.test(cropName) && !/jarn/i.test(cropName)
  return isWinterCrop(cropName) || (isSownInAutumn && isOpen)
}
