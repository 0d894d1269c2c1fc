import type { Field } from '../../fields/data/fieldRecords.ts'
import type { Lineage } from '../../fields/data/lineage.ts'
import type { Growing } from '../data/activitiesUnderCrops.ts'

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
  const kept = (fieldId: string, goesTo: (laterId: string) => boolean) =>
    became(fieldId)
      .filter(({ to }) => listed.has(to._id) && goesTo(to._id))
      .reduce((left, { to, given }) => left - given * askedOf(to._id), askedOf(fieldId))

  /** How much of each field has had a crop, the earlier fields first. */
  const grown = new Map<string, number>()
  for (const { _id } of known) {
    const before = madeOf(_id).reduce((sum, { from, taken }) => sum + taken * grown.get(from._id)!, 0)
    const here = listed.has(_id) ? cropsOn(_id).reduce((sum, { share }) => sum + share, 0) : 0
    grown.set(_id, Math.min(1, Math.max(before, here)))
  }
  return {
    grownOn: ({ field, share, next }) => share * kept(field._id, id => next.has(id)),
    bareOn: id => (1 - grown.get(id)!) * kept(id, () => true),
  }
}

/** Measures and fractions leave a trace of what is nothing: less than ten square metres of ten hectares. */
export const isSome = (share: number): boolean => share > 1e-4
