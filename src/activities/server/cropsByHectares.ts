// Where crops stand side by side, the hectares of a work tell for which of them it was, or those of all its goes do.
//
// For example a field has 6 ha of beet and 4 ha of rye. Who sprays 4 ha has sprayed the rye. If he sprays 2 ha more on the next
// day, all 6 ha were beet.
import { LEAST_WORKED, ofHectares, someOf, TRACE } from '../../crops/data/sharedField.ts'
import type { TreatedCrop } from '../../reports/data/protections.ts'
import type { Activity } from '../data/activities.ts'
import { ALL_OVER, BARE, workedInGoes } from '../data/goes.ts'
import { sizesOf } from '../data/joinedLand.ts'

/** The crops that stand on each field, by the id of that. */
export type CropsByField = Readonly<Record<string, readonly TreatedCrop[]>>

export const fieldsOf = (works: readonly Activity[]): string[] =>
  works.flatMap(({ land_areas = [] }) => land_areas.map(({ land_area_id }) => land_area_id))

/** Tells for which of the crops that stand on its fields each of these works was. */
export function cropsByHectares(works: readonly Activity[]): (work: Activity, standing: CropsByField) => CropsByField {
  const worked = sharesWorked(works)
  /**
   * By the crops of a field, how much of it was worked in all the goes of each work: fifty works on all fields ask for the same
   * again and again.
   */
  const found = new WeakMap<readonly TreatedCrop[], ReadonlyMap<string, number>>()
  function sharesInGoes(fieldId: string, crops: readonly TreatedCrop[]): ReadonlyMap<string, number> {
    const shares = worked.get(fieldId)!
    const inGoes =
      found.get(crops) ??
      workedInGoes(
        [...shares.keys()],
        work => shares.get(work)!,
        (work, share) => partWorked(crops, work, share),
      )
    found.set(crops, inGoes)
    return inGoes
  }
  function cropsOn(fieldId: string, work: Activity, crops: readonly TreatedCrop[] = []): readonly TreatedCrop[] {
    const isOnAll = crops.length === 1 && crops[0]!.share === 1
    if (!crops.length || isOnAll) return crops
    return cropsWorked(crops, work, sharesInGoes(fieldId, crops).get(work._id) ?? worked.get(fieldId)!.get(work)!)
  }
  return (work, standing) => Object.fromEntries(fieldsOf([work]).map(id => [id, cropsOn(id, work, standing[id])]))
}

/** How much of each field the works on it were on, by its id: there may be hundreds of both. */
function sharesWorked(works: readonly Activity[]): ReadonlyMap<string, ReadonlyMap<Activity, number>> {
  const sizes = sizesOf(works)
  const byField = new Map<string, Map<Activity, number>>()
  for (const work of works)
    for (const { land_area_id: id, covered_area } of work.land_areas ?? []) {
      const shares = byField.get(id) ?? new Map<Activity, number>()
      const share = (Number(covered_area) || 0) / (sizes.get(id) || NaN)
      byField.set(id, shares.set(work, (shares.get(work) ?? 0) + share))
    }
  return byField
}

/** Those of the crops on a field that a work on so much of it was for. */
function cropsWorked(crops: readonly TreatedCrop[], { from_date }: Activity, worked: number): TreatedCrop[] {
  const parts = crops.map((crop): [TreatedCrop, number] => [crop, crop.share])
  return ofHectares(parts, worked, ({ valid_from }) => valid_from <= from_date).map(([crop, share]) => ({
    ...crop,
    share,
  }))
}

/** The one part of the field that a work on so much of it was on, or all of it; nothing where it may have been on several. */
function partWorked(crops: readonly TreatedCrop[], work: Activity, worked: number): string | undefined {
  // where there are several crops, each may have been worked by itself instead
  if (Math.abs(worked - 1) < TRACE) return crops.length > 1 ? ALL_OVER : 'all'
  const meant = cropsWorked(crops, work, worked)
  const [crop, ...others] = meant
  if (!crop) return BARE
  if (others.length) return someOf(meant, crops) ?? (worked > LEAST_WORKED ? ALL_OVER : undefined)
  return crop.share < 1 ? undefined : crop._id
}
