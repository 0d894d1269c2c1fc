import { owned, ownedWhere } from '../../platform/data.ts'
import { type FieldCrop, FieldCrops } from './cropRecords.ts'
import { harvestYear } from './cropReports.ts'
import { type Field, Fields } from './fieldRecords.ts'
import type { Correction } from './hangsOnField.ts'
import { type Lineage, lineageOf } from './lineage.ts'
import { smallestField, storedHectares } from './outlineCheck.ts'
import { type BoxedLand, boxed, sharedHectares } from './sharedLand.ts'
import { mayBeOtherLand } from './sizeChange.ts'

// Two fields, one with barley and one with wheat, had become one. A border that is drawn there later and leaves out some of the wheat
// takes nothing from the barley.

/** A field that was joined: the crop that it had, its hectares, and those that lie within the border. */
interface Joined {
  crop: string
  had: number
  within: number
}

/**
 * The hectares of crops on a joined field once its border is drawn, by their ids. Nothing is said of a harvest whose crops didn't each
 * come with fields of their own, or where nobody knows how these lay.
 */
export function onOwnLand(
  crops: readonly FieldCrop[],
  { field, size, polygon }: Correction,
): ReadonlyMap<string, number> {
  const found = new Map<string, number>()
  const lineage = polygon && lineageOf([field])
  const former = lineage?.madeOf(field._id) ?? []
  if (!lineage || former.length < 2) return found

  const yearOf = (crop: FieldCrop) => harvestYear(crop, field.valid_from)
  const within = former.map(({ from }) => hectaresWithin(boxed(polygon), from._id, lineage))
  const all = within.reduce((sum, hectares) => sum + hectares, 0)
  if (mayBeOtherLand(size, all)) return found
  for (const year of new Set(crops.map(yearOf))) {
    const joined = former.flatMap(({ from, given }, i): Joined[] => {
      const crop = onlyCropOf(from, field.valid_from, each => yearOf(each) === year)
      return crop ? [{ crop, had: (from.size ?? 0) * given, within: within[i]! }] : []
    })
    const ofYear = crops.filter(crop => yearOf(crop) === year)
    const sumOf = (what: 'had' | 'within', { crop_id }: FieldCrop) =>
      joined.reduce((sum, each) => (each.crop === crop_id ? sum + each[what] : sum), 0)
    const isOnItsOwn = (crop: FieldCrop) =>
      !!crop.covered_area &&
      !mayBeOtherLand(crop.covered_area, sumOf('had', crop)) &&
      sumOf('within', crop) >= smallestField
    if (joined.length === former.length && ofYear.every(isOnItsOwn))
      for (const crop of ofYear) found.set(crop._id, (sumOf('within', crop) * size) / all)
  }
  return found
}

/** How much of a field lies there. One that was made in the list of its block lay somewhere in that of which it was a part. */
function hectaresWithin(land: BoxedLand, id: string, lineage: Lineage): number {
  const { polygon, size = 0 } = Fields.findOne(owned(id)) ?? {}
  if (polygon) return (size * sharedHectares(boxed(polygon), land)) / storedHectares(polygon)
  const [whole, ...others] = lineage.madeOf(id)
  return whole && !others.length ? hectaresWithin(land, whole.from._id, lineage) : 0
}

/** The crop that all of a field had, or was to have, when it was joined. */
function onlyCropOf(
  { _id, size = 0 }: Readonly<Field>,
  at: Date,
  isMeant: (crop: FieldCrop) => boolean,
): string | undefined {
  // one that was only planned has left no other trace there
  const wentOn = [{ archived: null, passed_on: true }, { archived: at }]
  const found = FieldCrops.find(ownedWhere({ land_area_id: _id, parent_id: null, $and: [{ $or: wentOn }] }))
  const [crop, ...others] = found.fetch().filter(isMeant)
  return others.length || mayBeOtherLand(size, crop?.covered_area ?? size) ? undefined : crop?.crop_id
}
