import { Fields } from '../../fields/data/fieldRecords.ts'
import { formerOf, laterOf, type Lineage, lineageOf } from '../../fields/data/lineage.ts'
import { owned } from '../../platform/data.ts'
import type { Standing } from '../data/activitiesUnderCrops.ts'

/** The fields with all that they were made of, and how much of each went to them: 1 is all of it. */
export const withFormerLand = (fieldIds: readonly string[]): ReadonlyMap<string, number> =>
  sharesOfLand(fieldIds, lineageOf(Fields.find(owned(fieldIds)).frozen()))

function sharesOfLand(fieldIds: readonly string[], lineage: Lineage): ReadonlyMap<string, number> {
  const shares = new Map(fieldIds.map(id => [id, 1]))
  const former = formerOf(fieldIds, lineage)
  for (const { _id } of [...lineage.fields].reverse())
    if (former.has(_id) && !shares.has(_id)) {
      const share = lineage.became(_id).reduce((sum, { to, given }) => sum + given * (shares.get(to._id) ?? 0), 0)
      shares.set(_id, Math.min(1, share))
    }
  return shares
}

/**
 * How much of a work belongs to the chosen fields, or to all where none were: also what was done on their land before they
 * began, and what stands with later fields since.
 */
export function shareAsked(
  fieldIds: readonly string[] | undefined,
  lineage: Lineage,
): (standing: Pick<Standing, 'land' | 'on'>) => number {
  if (!fieldIds?.length) return () => 1
  const shares = sharesOfLand(fieldIds, lineage)
  const later = laterOf(fieldIds, lineage)
  return ({ land, on }) => shares.get(on._id) ?? (later.has(on._id) ? (shares.get(land._id) ?? 0) : 0)
}
