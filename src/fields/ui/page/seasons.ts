import { harvestYear } from '../../data/cropReports.ts'
import type { FieldCrop } from '../../data/fieldCrops.ts'

type Grown = Pick<FieldCrop, 'valid_from' | 'valid_to'>

/** What the fields of a group grow for one harvest belongs together, be it wheat on one and barley on the next. */
export const isSameSeason = (one: Grown, other: Grown): boolean => harvestYear(one) === harvestYear(other)

/** Each season of a group once, by the record that began it. */
export const eachSeason = <C extends Grown>(crops: readonly C[]): C[] =>
  crops.filter((crop, i) => crops.findIndex(each => isSameSeason(each, crop)) === i)
