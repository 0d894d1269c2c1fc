import { ownedWhere, type Selector } from '../../platform/data.ts'
import { type Field, Fields, withoutOutline } from './fieldRecords.ts'

// The family tree of fields. What was cut off a field names that as its `previous_field_id`; fields that were joined name the one
// that they became by `joined_into`.

type Link = 'previous_field_id' | 'joined_into'
type Linked = Readonly<Pick<Field, '_id' | Link>>

/** One way through the tree: by which name a field is found from here, and which name of its own leads on. */
interface Way {
  namedBy: Link
  names: Link
}
/** To the fields that one was made of. */
export const MADE_OF: Way = { namedBy: 'joined_into', names: 'previous_field_id' }
/** To those that took its place. */
export const BECAME: Way = { namedBy: 'previous_field_id', names: 'joined_into' }

/** Finds the next fields on the ways. */
export function nextTo(
  fields: readonly Linked[],
  ways: readonly Way[],
  known: ReadonlySet<string> = new Set(),
): Selector {
  const ids = fields.map(({ _id }) => _id)
  const next = ways.flatMap(({ namedBy, names }) => {
    const named = fields.flatMap(field => field[names] ?? []).filter(id => !known.has(id))
    return [{ [namedBy]: { $in: ids } }, ...(named.length ? [{ _id: { $in: named } }] : [])]
  })
  return ownedWhere({ $and: [{ $or: next }] })
}

/** All that fields were made of, or became, step by step; also through archived ones, whose own parts may still be there. */
export const relativesOf = (fields: readonly Linked[], ...ways: Way[]): Readonly<Field>[] =>
  [...generations(fields, ways)].flat()

function* generations(fields: readonly Linked[], ways: readonly Way[]): Generator<Readonly<Field>[]> {
  const known = new Set(fields.map(({ _id }) => _id))
  for (let last = fields; last.length;) {
    const next = Fields.find(nextTo(last, ways, known), withoutOutline)
      .frozen()
      .filter(({ _id }) => !known.has(_id))
    for (const { _id } of next) known.add(_id)
    yield next
    last = next
  }
}

/** What the land of fields was each time before it was divided or joined, the latest first. */
export const formerLand = (fields: readonly Linked[]): Readonly<Field>[][] => [...generations(fields, [MADE_OF])]

type Later = Pick<Field, 'archived' | 'valid_from' | 'created'>

/** A division that was taken back is over, though its archived parts still name what they were made of. */
export function notTakenBack<F extends Later>(
  { valid_to: end, returned }: Pick<Field, 'valid_to' | 'returned'>,
  next: readonly F[],
): F[] {
  const latest = Math.max(...next.map(({ created }) => Number(created)))
  // the field has gone on after these began, or was divided anew, or took its place again
  const isOver = ({ archived, valid_from, created }: F) =>
    !!archived && (!end || valid_from < end || Number(archived) < latest || (!!returned && created <= returned))
  return next.filter(each => !isOver(each))
}
