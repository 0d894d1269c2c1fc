import type { Field } from '../../fields/data/fieldRecords.ts'
import type { Lineage, PassedLand } from '../../fields/data/lineage.ts'
import { type Growing, landOfCrop } from '../data/activitiesUnderCrops.ts'

/** Of a list of crops: how much of its field each row tells of, 1 being all of it. */
export interface ListedLand {
  /** A crop that grew on stands with what its field became. */
  grownOn(growing: Growing): number
  /** What no crop of the list stood on, neither before the field began. */
  bareOn(fieldId: string): number
}

/**
 * Each hectare of the fields once, also where they were divided or joined within the time of the list. `askedOf` says how
 * much of a field belongs to the list: where single fields were chosen, only their part of what they were made of.
 */
export function listedLand(
  fields: readonly Readonly<Field>[],
  { fields: known, became, madeOf }: Lineage,
  cropsOn: (fieldId: string) => readonly Growing[],
  askedOf: (fieldId: string) => number,
): ListedLand {
  const listed = new Set(fields.map(field => field._id))
  /** What of some land of a field is asked for, and has not gone on to a listed one. */
  function kept(fieldId: string, land: readonly [PassedLand, number][], goesOn: (laterId: string) => boolean): number {
    const askedIn = (parts: typeof land) => parts.reduce((sum, [{ to }, part]) => sum + part * askedOf(to._id), 0)
    const isChosen = !land.length || askedOf(fieldId) === 1
    return (
      (isChosen ? askedOf(fieldId) : askedIn(land)) -
      askedIn(land.filter(([{ to }]) => listed.has(to._id) && goesOn(to._id)))
    )
  }

  /** How much of each field has had a crop, the earlier fields first. */
  const grown = new Map<string, number>()
  for (const { _id } of known) {
    const before = madeOf(_id).reduce((sum, { from, taken }) => sum + taken * grown.get(from._id)!, 0)
    const here = listed.has(_id) ? cropsOn(_id).reduce((sum, { share }) => sum + share, 0) : 0
    grown.set(_id, Math.min(1, Math.max(before, here)))
  }
  return {
    grownOn(growing) {
      const { field, share, next } = growing
      return share * kept(field._id, landOfCrop(growing, became(field._id)), id => next.has(id))
    },
    bareOn(id) {
      const land = became(id).map((passed): [PassedLand, number] => [passed, passed.given])
      return (1 - grown.get(id)!) * kept(id, land, () => true)
    },
  }
}

/** Measures and fractions leave a trace of what is nothing: less than ten square metres of ten hectares. */
export const isSome = (share: number): boolean => share > 1e-4
