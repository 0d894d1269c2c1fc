import { Activities, type Activity } from '../../../activities/data/activities.ts'
import { visible } from '../../../activities/data/rights.ts'
import { addUnder, type Selector } from '../../../platform/data.ts'

export interface Counted {
  /** Those on the list, or the ones that they count in today. */
  works: Readonly<Activity>[]
  /** Ids of the list that no record has. */
  gone: string[]
  /** What counted in the place of this one until a merge, or until that was undone. */
  former(work: string): readonly string[]
}

/** Narrows a query to the works that are looked at. */
type Scope = (query: Selector) => Selector

/** The wholes that each part was taken out of again. A part doesn't name them, and they are in the archive. */
function undoneMerges(among: Scope): Map<string, string[]> {
  const undone = new Map<string, string[]>()
  const archived = Activities.find(among({ archived: { $ne: null } }), { fields: { merged_from: 1 } }).frozen()
  for (const { _id, merged_from = [] } of archived) for (const part of merged_from) addUnder(undone, part, _id)
  return undone
}

/** All that a work was merged with and taken apart into, itself first. */
export function familiesIn(
  among: Scope,
  known: ReadonlyMap<string, Readonly<Activity>>,
): (work: Readonly<Activity>) => Readonly<Activity>[] {
  const undone = undoneMerges(among)
  const linked = ({ _id, merged_from = [], merged_to }: Readonly<Activity>) => [
    ...merged_from,
    ...(merged_to ? [merged_to] : []),
    ...(undone.get(_id) ?? []),
  ]
  const find = (id: string) => known.get(id) ?? Activities.findOne(among({ _id: id }))
  return work => {
    const family = new Map([[work._id, work]])
    // it grows while it is gone through
    for (const one of family.values())
      for (const other of linked(one).flatMap(id => (family.has(id) ? [] : (find(id) ?? []))))
        family.set(other._id, other)
    return [...family.values()]
  }
}

/**
 * Follows what was merged and taken apart since it was listed. Whoever lists one part of an undone merge reports the
 * others with it: the portal may have them in the whole, which goes.
 */
export function countedToday(listed: readonly string[]): Counted {
  const known = new Map(
    Activities.find(visible({ _id: { $in: [...listed] } }))
      .frozen()
      .map((work): [string, Readonly<Activity>] => [work._id, work]),
  )
  const gone = [...new Set(listed)].filter(id => !known.has(id))
  const familyOf = familiesIn(visible, known)

  const works = new Map<string, Readonly<Activity>>()
  const former = new Map<string, string[]>()
  const followed = new Set<string>()
  for (const work of known.values()) {
    if (followed.has(work._id)) continue
    const family = familyOf(work)
    for (const { _id } of family) followed.add(_id)

    const live = family.filter(({ archived }) => !archived)
    const past = family.flatMap(({ _id, archived }) => (archived ? _id : [])).sort()
    for (const one of live.length ? live : [work]) works.set(one._id, one)
    if (past.length) for (const { _id } of live) former.set(_id, past)
  }
  return { works: [...works.values()], gone, former: id => former.get(id) ?? [] }
}
