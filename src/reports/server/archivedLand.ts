import { yearIn } from '../../crops/data/harvests.ts'
import { KnownLand } from '../../fields/data/countedTwice.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { boxed, meet } from '../../fields/data/sharedLand.ts'
import { MEASURED } from '../../fields/data/sizeChange.ts'
import { addUnder, Failure } from '../../platform/data.ts'
import { inTurns } from '../../platform/server.ts'
import type { Growing } from '../data/whoseWork.ts'
import type { ListedLand } from './listedLand.ts'

/** How much of a field's land another one has too, by outlines that are drawn by now: 1 is all of it. */
interface Shared {
  field: Readonly<Field>
  share: number
}

function hectaresOfBoth({ polygon, size }: Readonly<Field>, other: Readonly<Field>): number {
  const land = new KnownLand()
  land.add(other)
  try {
    return land.under({ polygon: polygon!, size })[0]?.hectares ?? 0
  } catch (fault) {
    // whoever opens the list can't help it that these are too long to be compared
    if (fault instanceof Failure) return 0
    throw fault
  }
}

/** Two outlines of the same land differ along its border, as neighbours do. */
const shareOf = (hectares: number, { size = 0 }: Readonly<Field>) =>
  hectares >= MEASURED * size ? 1 : hectares > (1 - MEASURED) * size ? hectares / size : 0

/**
 * The listed land, with that of archived fields once: other fields may have taken its place since, also in the years before.
 * Their crops stand in place of what `grew` on it, and that in place of their bare land.
 */
export async function archivedOnce(
  { grownOn, bareOn }: ListedLand,
  fields: readonly Readonly<Field>[],
  grew: (fieldId: string) => readonly Growing[],
): Promise<ListedLand> {
  const drawn = fields.flatMap(field => (field.polygon ? { field, ...boxed(field.polygon) } : []))
  const archived = drawn.filter(({ field }) => field.archived && grew(field._id).length)
  const living = drawn.filter(({ field }) => !field.archived)
  const shared = new Map<string, Shared[]>()
  for await (const { field, box } of inTurns(archived))
    for (const { field: other } of living.filter(each => meet(each.box, box))) {
      const hectares = hectaresOfBoth(field, other)
      if (!hectares) continue
      addUnder(shared, field._id, { field: other, share: shareOf(hectares, field) })
      addUnder(shared, other._id, { field, share: shareOf(hectares, other) })
    }

  const grownBeside = (id: string, isMeant: (growing: Growing) => boolean) =>
    (shared.get(id) ?? []).reduce((sum, { field, share }) => {
      const crops = grew(field._id).filter(isMeant)
      return sum + share * crops.reduce((all, growing) => all + grownOn(growing), 0)
    }, 0)
  return {
    grownOn(growing) {
      const { field, stands } = growing
      const years = new Set(stands.map(({ harvest }) => yearIn(harvest.to)))
      const isOfYear = (other: Growing) => other.stands.some(({ harvest }) => years.has(yearIn(harvest.to)))
      return field.archived ? grownOn(growing) * Math.max(0, 1 - grownBeside(field._id, isOfYear)) : grownOn(growing)
    },
    bareOn: id => Math.max(0, bareOn(id) - grownBeside(id, () => true)),
  }
}
