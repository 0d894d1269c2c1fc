import { element } from '../../core/data/objects.ts'
import { type ChangedMeanwhile, Failure, only, ownedWhere, same, unchangedSince } from '../../platform/data.ts'
import { CustomAttributes } from './customAttributes.ts'

// The farm's own attributes stand in one field of a record, yet two people may fill in different ones at a time.

export type Attributes = Readonly<Record<string, unknown>> | null | undefined

const isOther = (one: Attributes, other: Attributes) => (key: string) => !same(one?.[key] ?? null, other?.[key] ?? null)

/** The stored attributes with those that were changed; null takes one out. Without `before` all the given ones were. */
export function withAttributes(stored: Attributes, given: Attributes, before: Attributes): Record<string, unknown> {
  const keys = Object.keys({ ...before, ...given }).filter(before ? isOther(given, before) : () => true)
  const changed = Object.fromEntries(keys.map(key => [key, given?.[key]]))
  return Object.fromEntries(Object.entries({ ...stored, ...changed }).filter(([, value]) => (value ?? null) !== null))
}

/** Those that somebody else has changed since, and otherwise. */
export const contested = (stored: Attributes, before: Attributes, wanted: Attributes): string[] =>
  Object.keys({ ...before, ...wanted })
    .filter(isOther(stored, before))
    .filter(isOther(stored, wanted))

type Fields = Readonly<Record<string, unknown>>

/**
 * The changes that a form makes of a record, ready to be stored: attributes that the form has left alone stay as they are
 * by now. Refuses like `unchangedSince`, the attributes once nobody has to be asked about another field: that refusal
 * names them, and holds those alone that both have changed, so that the form keeps what else was typed.
 */
export function mergedChanges<C extends Fields>(
  stored: { _id: string },
  before: Fields | undefined,
  changes: C,
  path = 'custom_attributes',
): C {
  const { [path]: began, ...others } = before ?? {}
  const now = element(stored, path) as Attributes
  unchangedSince<{ _id: string }>(stored, others, changes)
  if (!before || !Object.hasOwn(changes, path)) return changes
  const wanted = withAttributes(now, changes[path] as Attributes, (began ?? {}) as Attributes)
  const keys = contested(now, began as Attributes, wanted)
  const byPath = (attributes: unknown) =>
    Object.fromEntries(
      Object.entries(only(attributes as Attributes, keys)).map(([id, value]) => [`${path}.${id}`, value]),
    )
  try {
    unchangedSince<{ _id: string }>(stored, byPath(began), byPath(wanted))
  } catch (refusal) {
    throw refusal instanceof Failure ? ofAttributes(refusal, path, keys) : refusal
  }
  return { ...changes, [path]: wanted }
}

/** Forms have a name for the field, and none for each attribute: `what` has those that the farm has given them. */
function ofAttributes({ error, reason, details }: Failure, path: string, keys: readonly string[]): Failure {
  const what = CustomAttributes.find(ownedWhere({ _id: { $in: keys } }))
    .map(({ name }) => name)
    .join(', ')
  return new Failure(error, reason, { ...(details as ChangedMeanwhile), fields: [path], ...(what && { what }) })
}
