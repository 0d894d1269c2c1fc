import { pageOf } from '../../core/data/listRequest.ts'
import {
  type AnyRecord,
  type Collection,
  type Detail,
  type Doc,
  type Document,
  Failure,
  latinise,
  owned,
  ownedAlive,
  t,
  unchangedSince,
} from '../../platform/data.ts'
import { transact } from '../../platform/server.ts'
import type { ListAsked, ListPage } from '../data/listing.ts'

export function listed<T extends object>(all: readonly T[], asked: Doc<typeof ListAsked>): ListPage<T> {
  const { items, totalItems } = pageOf(all, { ...asked, itemsPerPage: Math.max(0, asked.itemsPerPage) })
  return { items, serverItemsLength: totalItems }
}

/** One that was deleted is still told to those whose records hold it. */
export function known<D extends Document>(records: Collection<D, never>, id: string): D {
  const found = records.findOne(owned(id))
  if (!found) throw new Failure(404, 'common.notFound')
  return found
}

const isSame = (one: string | undefined, other: string | undefined) =>
  latinise(one ?? '').trim() === latinise(other ?? '').trim()

/**
 * Of two with one name nobody would know which he chooses, whatever their capitals. `field` is that of the form; what has
 * its name already keeps it.
 */
export function mustBeNew(
  field: string,
  name: string | undefined,
  stored: string | undefined,
  others: () => readonly (string | undefined)[],
): void {
  if (isSame(name, stored)) return
  if (others().some(other => isSame(other, name))) throw refusedAt(field, 'definitions.nameTaken')
}

type Given = { _id?: string | undefined; before?: Readonly<Record<string, unknown>> | undefined } & Record<
  string,
  unknown
>

/** Told at the field of the form that it is about. */
export const refusedAt = (name: string, reason: string, type = 'refused') =>
  new Failure(409, reason, [{ name, type, message: t(reason) } satisfies Detail])

/**
 * Stores a new record, or of one that exists the fields that were changed in its form: a colleague's others stay.
 * `check` gets the record as it will be, which it may still put in order, and as it was.
 */
export function save<D extends Document>(
  records: Collection<D, never>,
  { fields }: AnyRecord,
  { _id, before, ...values }: Given,
  check: (next: Partial<D>, stored?: D) => void = () => {},
): D {
  return transact(() => {
    if (!_id) {
      check(values as Partial<D>)
      return records.findOne(records.insert(values as never))!
    }
    const stored = records.findOne(ownedAlive(_id))
    if (!stored) throw new Failure(404, 'common.notFound')
    unchangedSince<Document>(stored, before, values)
    const names = Object.keys(fields).filter(name => name !== '_id')
    // what was emptied isn't among the values, and goes
    const changed = names.filter(name => !before || Object.hasOwn(before, name))
    const next = { ...stored, ...Object.fromEntries(changed.map(name => [name, values[name]])) }
    check(next, stored)
    records.update(_id, { $set: Object.fromEntries(names.map(name => [name, next[name as keyof D]])) })
    return records.findOne(_id)!
  })
}
