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
/** All of a field, with each of its crops and what is bare beside them. Whoever doesn't finish it goes on the next day. */
export const ALL_OVER = 'all over'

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

/** Goes of one work, and of all the works after them. */
interface Way {
  goes: readonly Activity[]
  part: unknown
  /** How unlikely it is that the works were done this way: 1 for each that is left without a part. */
  doubt: number
  then?: Way
}
/** Half a crop may be as large as what is bare beside it. */
const DOUBT_IF_BARE = 0.5
/** Nobody does the same work on the barley once more the next day. */
const DOUBT_IF_AGAIN = 0.25
/** Who names the hectares of one crop after those of the other may have worked each by itself. */
const DOUBT_IF_ALL_OVER = 0.1

/**
 * Puts works, which come in order, together as goes of one. They are if they come to one part of the field, and that leaves the
 * least doubt: four hectares may be all of the barley, but with two more, which alone are no crop, they are the wheat. Of ways
 * that are as likely the one with each work by itself: three hectares and two are the barley and the maize, though the wheat has
 * five.
 */
function inGoes(
  works: readonly Activity[],
  shareOf: (work: Activity) => number,
  partOf: PartOf,
): (readonly Activity[])[] {
  const daysSince = works.map((work, i) => (i ? daysBetween(works[i - 1]!.from_date, work.from_date) : 0))
  const isLate = daysSince.map(days => days > APART)
  /** From each work on the likeliest way for each part to which its first goes may have come. */
  const ways: (readonly Way[])[] = []
  for (let first = works.length - 1; first >= 0; first--) {
    const found = new Map<unknown, Way>()
    for (let next = first + 1; next <= Math.min(works.length, first + MOST_GOES); next++) {
      const goes = works.slice(first, next)
      if (goes.length > 1 && isLate[next - 1]) break
      const part = partOfAll(goes, sumOf(goes, shareOf), partOf)
      if (!part && goes.length > 1) continue
      if (part === ALL_OVER && daysSince.slice(first + 1, next).some(days => days > 1)) continue
      const own = doubtOf(part)
      const after = (ways[next] ?? []).map((then): Way => {
        const isAgain = !!part && then.part === part && !isLate[next]
        return { goes, part, doubt: own + then.doubt + (isAgain ? DOUBT_IF_AGAIN : 0), then }
      })
      const way = likeliest(after) ?? { goes, part, doubt: own }
      found.set(part, likeliest([way, ...(found.has(part) ? [found.get(part)!] : [])])!)
    }
    ways[first] = [...found.values()]
  }
  const together: (readonly Activity[])[] = []
  for (let way = likeliest(ways[0] ?? []); way; way = way.then) together.push(way.goes)
  return together
}

function doubtOf(part: unknown): number {
  if (part === ALL_OVER) return DOUBT_IF_ALL_OVER
  return part === BARE ? DOUBT_IF_BARE : part ? 0 : 1
}

const likeliest = (ways: readonly Way[]): Way | undefined =>
  [...ways].sort((one, other) => one.doubt - other.doubt || one.goes.length - other.goes.length)[0]

function partOfAll([first, ...others]: readonly Activity[], share: number, partOf: PartOf): unknown {
  const part = first && partOf(first, share)
  return part && others.every(work => partOf(work, share) === part) ? part : undefined
}
