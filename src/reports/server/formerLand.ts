import { Fields } from '../../fields/data/fieldRecords.ts'
import { formerOf, lineageOf } from '../../fields/data/lineage.ts'
import { owned } from '../../platform/data.ts'

/** The fields with all that they were made of, and how much of each went to them: 1 is all of it. */
export function withFormerLand(fieldIds: readonly string[]): ReadonlyMap<string, number> {
  const lineage = lineageOf(Fields.find(owned(fieldIds)).frozen())
  const shares = new Map(fieldIds.map(id => [id, 1]))
  const former = formerOf(fieldIds, lineage)
  for (const { _id } of [...lineage.fields].reverse())
    if (former.has(_id) && !shares.has(_id)) {
      const share = lineage.became(_id).reduce((sum, { to, given }) => sum + given * (shares.get(to._id) ?? 0), 0)
      shares.set(_id, Math.min(1, share))
    }
  return shares
}
