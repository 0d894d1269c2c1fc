import { same } from '../../platform/data.ts'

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
  Object.keys(before ?? {})
    .filter(isOther(stored, before))
    .filter(isOther(stored, wanted))

export const only = (attributes: Attributes, keys: readonly string[]): Record<string, unknown> =>
  Object.fromEntries(keys.map(key => [key, attributes?.[key] ?? null]))
