import { yearOf } from '../../core/data/clock.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { addUnder } from '../../platform/data.ts'
import { endOfEntry } from './annualCrops.ts'
import type { BulkEditItem } from './cells.ts'
import { shareOfField } from './enteredCrops.ts'
import { isSownFor } from './season.ts'

/** Whether a season's plan is what a crop belongs to: it is harvested then, and was sown for that. Meadows belong to none. */
function isOfSeason(crop: FieldCrop, year: number): boolean {
  const end = endOfEntry(crop)
  return !!end && yearOf(end) === year && isSownFor(crop, year)
}

/** Whoever clears or dates a season as a whole doesn't mean meadows that have stood for ten years. */
export const isMeant = ({ withSeason, fieldCrop }: BulkEditItem, seasons: readonly number[]): boolean =>
  !withSeason || !fieldCrop || seasons.some(season => isOfSeason(fieldCrop, season))

export interface Removal {
  going: readonly BulkEditItem[]
  /** They were ticked with a season as a whole, and grow in others too. */
  staying: readonly BulkEditItem[]
  /** A group's crop grows on all of its fields; it is removed with the group's own dialog. */
  ofGroups: number
  /** How many of those that go also leave seasons in which nobody has ticked them. */
  lasting: number
  /** How many have grown already: what was done on their land is left without a crop. */
  grown: number
  /** What these have of their fields, of each no more than all of it. */
  grownHectares: number
}

/** What "delete" means for ticked cells. `crops` are all that the farm has: some have what others leave of their fields. */
export function removalOf(
  items: readonly BulkEditItem[],
  seasons: readonly number[],
  crops: readonly FieldCrop[],
  now = new Date(),
): Removal {
  const planted = items.filter(({ fieldCrop }) => fieldCrop)
  const own = planted.filter(({ fieldCrop }) => fieldCrop!.land_area_id)
  const going = own.filter(item => isMeant(item, seasons))
  const grown = going.filter(({ fieldCrop }) => fieldCrop!.valid_from < now)
  const onFields = new Map<string, FieldCrop[]>()
  for (const crop of crops) addUnder(onFields, crop.land_area_id ?? '', crop)
  const land = new Map<string, number>()
  for (const { landArea, fieldCrop } of grown) {
    const { _id, size = 0 } = landArea
    const hectares = size * shareOfField(fieldCrop!, onFields.get(_id) ?? [], landArea)
    land.set(_id, Math.min(size, (land.get(_id) ?? 0) + hectares))
  }
  return {
    going,
    staying: own.filter(item => !going.includes(item)),
    ofGroups: planted.length - own.length,
    lasting: going.filter(({ fieldCrop, year }) => !isOfSeason(fieldCrop!, year)).length,
    grown: grown.length,
    grownHectares: [...land.values()].reduce((sum, size) => sum + size, 0),
  }
}
