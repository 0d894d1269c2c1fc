// A part of a field may be worked in several goes: a bout in the evening, and the rest when the rain has passed.
import { addDays, daysBetween } from '../../core/data/dates.ts'
import { addUnder, ownedWhere, type Selector } from '../../platform/data.ts'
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

/** Which part of a field a work on so much of it was on; nothing where it may have been on several. */
type PartOf = (work: Activity, share: number) => unknown

/** How much of a field was worked in all the goes of a work, by the ids of these. */
export function workedInGoes(
  works: readonly Activity[],
  shareOf: (work: Activity) => number,
  partOf: PartOf,
): Map<string, number> {
  const kinds = new Map<string, Activity[]>()
  for (const work of works) {
    // a herd comes back to its pasture every day
    if (work.inputs?.some(isLivestock)) continue
    const kind = kindOf(work)
    addUnder(kinds, kind, work)
  }
  const worked = new Map<string, number>()
  for (const ofKind of kinds.values()) {
    const inOrder = [...ofKind].sort((one, other) => one.from_date.getTime() - other.from_date.getTime())
    for (const goes of inGoes(inOrder, shareOf, partOf)) {
      const share = sumOf(goes, shareOf)
      for (const { _id } of goes) worked.set(_id, share)
    }
  }
  return worked
}

const sumOf = (works: readonly Activity[], shareOf: (work: Activity) => number) =>
  works.reduce((sum, work) => sum + shareOf(work), 0)

/**
 * Puts works, which come in order, together as goes of one. They are if they come to one part of the field, and fewer works
 * are left without a part so: four hectares may be all of the barley, but with two more, which alone are no crop, they are
 * the wheat. Of ways that leave as many the one with longer works: nobody comes back to the barley the next day.
 */
function inGoes(works: readonly Activity[], shareOf: (work: Activity) => number, partOf: PartOf): Activity[][] {
  /** From each work on: which go is the next that isn't with it, and how many works are left without a part at best. */
  const ways: { next: number; left: number }[] = []
  ways[works.length] = { next: works.length, left: 0 }
  const isLate = works.map((work, i) => i > 0 && daysBetween(works[i - 1]!.from_date, work.from_date) > APART)
  for (let first = works.length - 1; first >= 0; first--)
    for (let next = first + 1; next <= Math.min(works.length, first + MOST_GOES); next++) {
      const goes = works.slice(first, next)
      if (goes.length > 1 && isLate[next - 1]) break
      const part = partOfAll(goes, sumOf(goes, shareOf), partOf)
      if (!part && goes.length > 1) continue
      // half a crop may be as large as what is bare beside it
      const left = ways[next]!.left + (part === BARE ? 0.5 : part ? 0 : 1)
      if (left <= (ways[first]?.left ?? Infinity)) ways[first] = { next, left }
    }
  const together: Activity[][] = []
  for (let first = 0; first < works.length; first = ways[first]!.next)
    together.push(works.slice(first, ways[first]!.next))
  return together
}

function partOfAll([first, ...others]: readonly Activity[], share: number, partOf: PartOf): unknown {
  const part = first && partOf(first, share)
  return part && others.every(work => partOf(work, share) === part) ? part : undefined
}
