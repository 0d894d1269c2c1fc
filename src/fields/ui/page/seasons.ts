import { harvestYear } from '../../data/cropReports.ts'
import type { FieldCrop } from '../../data/fieldCrops.ts'

type Grown = Pick<FieldCrop, 'crop_id' | 'valid_from' | 'valid_to'>

/** Fields of a group that grow the same for one harvest have one season, though each has a record of its own. */
export const isSameSeason = (one: Grown, other: Grown): boolean =>
  one.crop_id === other.crop_id && harvestYear(one) === harvestYear(other)

/** Each season of a group once, by the record that began it. */
export const eachSeason = <C extends Grown>(crops: readonly C[]): C[] =>
  crops.filter((crop, i) => crops.findIndex(each => isSameSeason(each, crop)) === i)
