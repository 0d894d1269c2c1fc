import { addDays } from '../../core/data/dates.ts'
import { Tangled } from '../../core/data/geometry/index.ts'
import { ownedWhere } from '../../platform/data.ts'
import { type Field, Fields } from '../data/fields.ts'
import { storedHectares } from '../data/outlineCheck.ts'
import { boxed, sharedHectares } from '../data/sharedLand.ts'
import { MEASURED } from '../data/sizeChange.ts'
import { alive } from '../data/validity.ts'

/** Days for which what is done on land may be for a harvest that is still to come. */
const SEASON = 365
/** How much of an archived field has to be drawn anew: on less land its works would be more than that has. */
const NEARLY_ALL = 0.85

/** Parts that were made in the list of a block have all of its outline, and nobody knows where they lie. */
const isWhereDrawn = ({ polygon, size = 0 }: Readonly<Field>): boolean =>
  !!polygon && size >= MEASURED * storedHectares(polygon)

/** Hectares of a new field that an archived one had too, if most of it lies there. */
function sharedWith(former: Readonly<Field>, made: Readonly<Field>): number {
  if (!isWhereDrawn(former) || !isWhereDrawn(made)) return 0
  try {
    const shared = sharedHectares(boxed(made.polygon!), boxed(former.polygon!))
    return shared > storedHectares(made.polygon!) / 2 ? shared : 0
  } catch (fault) {
    if (fault instanceof Tangled) return 0
    throw fault
  }
}

/** All fields that were drawn on the land of an archived one, once they have nearly all of that. */
function drawnOn(former: Readonly<Field>): { field: Readonly<Field>; shared: number }[] {
  const { _id, archived, polygon } = former
  const since = Fields.find(ownedWhere({ ...alive, created: { $gte: archived } })).frozen()
  const drawn = since
    .filter(({ previous_field_id }) => !previous_field_id || previous_field_id === _id)
    .map(field => ({ field, shared: sharedWith(former, field) }))
    .filter(({ shared }) => shared)
  const hectares = drawn.reduce((sum, { shared }) => sum + shared, 0)
  return hectares >= NEARLY_ALL * storedHectares(polygon!) ? drawn : []
}

/**
 * Whoever archives a field and draws its land anew, as one or as several, goes on with its crop: what was spread before counts
 * for the same limit of nitrogen, and that is told by the soil block.
 */
export function goOnFromArchived(made: Field): void {
  const lately = { archived: { $gt: addDays(new Date(), -SEASON) }, valid_to: null, joined_into: null }
  for (const former of Fields.find(ownedWhere(lately), { sort: { archived: -1 } }).frozen()) {
    const { _id: previous_field_id, land_area, yield_level } = former
    const drawn = sharedWith(former, made) ? drawnOn(former) : []
    for (const { field, shared } of drawn) {
      if (field.previous_field_id) continue
      const isOnItsBlock = shared >= MEASURED * storedHectares(field.polygon!)
      const isNew = isOnItsBlock && !!land_area?.ZKOD && !field.land_area?.ZKOD
      const land = { ...(isNew && { land_area }), ...(yield_level && { yield_level }) }
      Fields.update(field._id, { $set: { previous_field_id, ...land } })
    }
    if (drawn.length) return
  }
}
