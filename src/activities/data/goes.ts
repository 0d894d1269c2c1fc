// A part of a field may be worked in several goes: a bout in the evening, and the rest when the rain has passed.
import { addDays } from '../../core/data/dates.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import { all, live, onFields } from './filterQuery.ts'
import { confirmed, notPlanned } from './finderQueries.ts'
import { isLivestock } from './joinedInputs.ts'
import { productsOf } from './joinedLand.ts'

/** Days from one go to the next at most: who comes back after a week does the same work once more. */
const APART = 5
/** Nobody comes back to one part more often, and to try more of them takes time by the square. */
const MOST_GOES = 10
/** Days before and after a work in which its other goes are looked for. */
const AROUND = 3 * APART
/** The part of a field on which nothing grows. */
export const BARE = 'bare'

/** Works of one kind used the same products and brought the same ones. */
const kindOf = (work: Activity): string =>
  [work.activity_type, work.activity_data?.crop_id ?? work.activity_data?.product_name, productsOf(work)].join('\n')

/** When there may have been other goes of these works. */
export function timeOfGoes(works: readonly Activity[]): { from: Date; to: Date } {
  const begun = works.map(({ from_date }) => from_date.getTime())
  return { from: addDays(new Date(Math.min(...begun)), -AROUND), to: addDays(new Date(Math.max(...begun)), AROUND) }
}

/** The farm's finished works on these fields that are of the same types. */
export const likeThese = (works: readonly Activity[], fieldIds: readonly string[]): Selector =>
  ownedWhere(
    all(
      { activity_type: { $in: [...new Set(works.map(work => work.activity_type))] } },
      onFields(fieldIds),
      live,
      confirmed,
      notPlanned,
    ),
  )

/**
 * How much of a field was worked in all the goes of a work, by the ids of these. Goes are one work if they come to one part
 * of the field; `partOf` tells which part a work on so much of the field was on, and nothing where it may have been on several.
 */
export function workedInGoes(
  works: readonly Activity[],
  shareOf: (work: Activity) => number,
  partOf: (work: Activity, share: number) => unknown,
): Map<string, number> {
  const kinds = new Map<string, Activity[]>()
  for (const work of works) {
    // a herd comes back to its pasture every day
    if (work.inputs?.some(isLivestock)) continue
    // half a crop may be as large as what is bare beside it
    const part = partOf(work, shareOf(work))
    if (part && part !== BARE) continue
    const kind = kindOf(work)
    kinds.set(kind, [...(kinds.get(kind) ?? []), work])
  }
  const worked = new Map<string, number>()
  for (const ofKind of kinds.values()) {
    const left = [...ofKind].sort((one, other) => one.from_date.getTime() - other.from_date.getTime())
    while (left.length) {
      const goes = firstGoes(left, shareOf, partOf)
      const share = sumOf(goes, shareOf)
      for (const { _id } of goes) worked.set(_id, share)
      left.splice(0, goes.length || 1)
    }
  }
  return worked
}

const sumOf = (works: readonly Activity[], shareOf: (work: Activity) => number) =>
  works.reduce((sum, work) => sum + shareOf(work), 0)

/** The first works and as many after them as come to one part; none where they don't. */
function firstGoes(
  works: readonly Activity[],
  shareOf: (work: Activity) => number,
  partOf: (work: Activity, share: number) => unknown,
): readonly Activity[] {
  const isLater = ({ from_date }: Activity, i: number) => i > 0 && from_date > addDays(works[i - 1]!.from_date, APART)
  const pause = works.findIndex(isLater)
  const near = works.slice(0, Math.min(MOST_GOES, pause < 0 ? works.length : pause))
  for (; near.length > 1; near.pop()) {
    const share = sumOf(near, shareOf)
    const [part, ...others] = new Set(near.map(work => partOf(work, share)))
    if (part && !others.length) return near
  }
  return []
}
