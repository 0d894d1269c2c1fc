import { addDays } from '../../core/data/dates.ts'
import { Tangled } from '../../core/data/geometry/index.ts'
import { ownedWhere } from '../../platform/data.ts'
import { type Field, Fields } from '../data/fields.ts'
import { storedHectares } from '../data/outlineCheck.ts'
import { boxed, sharedHectares } from '../data/sharedLand.ts'
import { MEASURED } from '../data/sizeChange.ts'

/** Days for which what is done on land may be for a harvest that is still to come. */
const SEASON = 365

/** How much of the land of a new field an archived one had. Parts that were made in the list of a block have all of its outline. */
function shareOf({ polygon: made }: Readonly<Field>, { polygon: former, size = 0 }: Readonly<Field>): number {
  if (!made || !former || size < MEASURED * storedHectares(former)) return 0
  try {
    const shared = sharedHectares(boxed(made), boxed(former))
    return shared > storedHectares(former) / 2 ? shared / storedHectares(made) : 0
  } catch (fault) {
    if (fault instanceof Tangled) return 0
    throw fault
  }
}

/**
 * Whoever archives a field and draws most of its land anew goes on with its crop: what was spread before counts for the same
 * limit of nitrogen, and that is told by the soil block.
 */
export function goOnFromArchived(made: Field): void {
  const lately = { archived: { $gt: addDays(new Date(), -SEASON) }, valid_to: null, joined_into: null }
  for (const former of Fields.find(ownedWhere(lately), { sort: { archived: -1 } }).frozen()) {
    const share = shareOf(made, former)
    if (share <= 1 / 2) continue
    const { land_area, yield_level } = former
    const isOnItsBlock = share >= MEASURED && !!land_area?.ZKOD && !made.land_area?.ZKOD
    const land = { ...(isOnItsBlock && { land_area }), ...(yield_level && { yield_level }) }
    return void Fields.update(made._id, { $set: { previous_field_id: former._id, ...land } })
  }
}
