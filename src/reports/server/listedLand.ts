import type { Day } from '../../core/data/dates.ts'
import { sumOfShares } from '../../crops/data/sharedField.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import type { Lineage, PassedLand } from '../../fields/data/lineage.ts'
import { landOfCrop, wasDeletedFrom } from '../data/activitiesUnderCrops.ts'
import type { Growing } from '../data/whoseWork.ts'

/** Of a list of crops: how much of its field each row tells of, 1 being all of it. */
export interface ListedLand {
  /** A crop that grew on stands with what its field became. */
  grownOn(growing: Growing): number
  /** What no crop of the list stood on, neither before the field began. */
  bareOn(fieldId: string): number
}

/**
 * Each hectare of the fields once, also where they were divided or joined within the time of the list. `askedOf` says how
 * much of a field belongs to the list: where single fields were chosen, only their part of what they were made of. What stood for
 * years stays in a list that begins while it did, though it was deleted from a part of its land.
 */
export function listedLand(
  fields: readonly Readonly<Field>[],
  { fields: known, became, madeOf }: Lineage,
  cropsOn: (fieldId: string) => readonly Growing[],
  askedOf: (fieldId: string) => number,
  begins: Day,
): ListedLand {
  const isGone = (growing: Growing, later: Readonly<Field>) => wasDeletedFrom(growing, later, begins)
  const listed = new Set(fields.map(field => field._id))
  /** What of some land of a field is asked for, and has not gone on to a listed one. */
  function kept(
    fieldId: string,
    land: readonly [PassedLand, number][],
    goesOn: (later: Readonly<Field>) => boolean,
  ): number {
    const askedIn = (parts: typeof land) => parts.reduce((sum, [{ to }, part]) => sum + part * askedOf(to._id), 0)
    const isChosen = !land.length || askedOf(fieldId) === 1
    return (
      (isChosen ? askedOf(fieldId) : askedIn(land)) -
      askedIn(land.filter(([{ to }]) => listed.has(to._id) && goesOn(to)))
    )
  }

  const listedOn = (fieldId: string) => (listed.has(fieldId) ? cropsOn(fieldId) : [])
  /** What of a field a crop had there, by where that went. */
  const landOnParts = (growing: Growing): [PassedLand, number][] =>
    landOfCrop(growing, became(growing.field._id)).flatMap(([passed, part]): [PassedLand, number][] =>
      isGone(growing, passed.to) ? [] : [[passed, growing.share * part]],
    )
  /** How much of each field has had no crop, the earlier fields first. */
  const bare = new Map<string, number>()
  /** The same of what a field passed on: crops that grew on leave the rest of it to the parts that were not theirs. */
  function barePart({ from, to, given }: PassedLand): number {
    const goingOn = listedOn(from._id).filter(({ next }) => next.size)
    const land = goingOn.flatMap(landOnParts)
    const there = land.filter(([passed]) => passed.to === to)
    const left = Math.max(0, given - sumOfShares(there))
    return left && (bare.get(from._id)! * left) / given / Math.max(left, 1 - sumOfShares(land))
  }
  for (const { _id } of known) {
    const before = madeOf(_id).map((passed): [PassedLand, number] => [passed, passed.taken * barePart(passed)])
    const here =
      1 -
      listedOn(_id).reduce(
        (sum, crop) => sum + (crop.deletedFrom.size ? sumOfShares(landOnParts(crop)) : crop.share),
        0,
      )
    bare.set(_id, Math.max(0, before.length ? Math.min(here, sumOfShares(before)) : here))
  }
  return {
    grownOn(growing) {
      const { field, share, next } = growing
      const land = landOfCrop(growing, became(field._id))
      return share * kept(field._id, land, to => next.has(to._id) || isGone(growing, to))
    },
    bareOn(id) {
      const land = became(id).map((passed): [PassedLand, number] => [passed, passed.given])
      return bare.get(id)! * kept(id, land, () => true)
    },
  }
}

/** Measures and fractions leave a trace of what is nothing: less than ten square metres of ten hectares. */
export const isSome = (share: number): boolean => share > 1e-4
