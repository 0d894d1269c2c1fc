import { owned, ownedWhere } from '../../platform/data.ts'
import { uncutFieldOf } from './endedFields.ts'
import { Fields, withoutOutline } from './fieldRecords.ts'
import type { Plot } from './hangsOnField.ts'

/** By fields, the shares of some land that came from them. */
type Origins = Map<string, number>

/**
 * Whose the land of fields was: the shares of those that are `back`, and for the rest of those that had given it last. A gave 3 ha
 * to C, and B 2 ha: of the land of C three fifths are A's and two fifths B's.
 */
export function originsOf(land: readonly Plot[], back: readonly Plot[]): Origins {
  const isBack = (_id: string) => back.some(field => field._id === _id)
  // land that was divided and joined again and again has each of its former fields on many ways
  const known = new Map<string, Origins>()
  function originsOfField(_id: string): Origins {
    const itself: Origins = new Map([[_id, 1]])
    const field = isBack(_id) ? undefined : Fields.findOne(owned(_id), withoutOutline)
    if (!field) return itself
    const joined = Fields.find(ownedWhere({ joined_into: _id }), withoutOutline).fetch()
    const former = joined.length ? joined : Fields.find(owned(field.previous_field_id ?? []), withoutOutline).fetch()
    const origins = together(former)
    return [...origins.keys()].some(isBack) ? origins : new Map([[uncutFieldOf(field), 1]])
  }
  function together(plots: readonly Plot[]): Origins {
    const hectares = plots.reduce((sum, { size = 0 }) => sum + size, 0)
    const all: Origins = new Map()
    for (const { _id, size = 0 } of plots) {
      const part = hectares ? size / hectares : 1 / plots.length
      if (!known.has(_id)) known.set(_id, originsOfField(_id))
      for (const [origin, share] of known.get(_id)!) all.set(origin, (all.get(origin) ?? 0) + share * part)
    }
    return all
  }
  return together(land)
}
