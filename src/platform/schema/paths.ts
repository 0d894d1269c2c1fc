/*
 * Finds fields by dotted path and cuts a schema down to chosen paths, where `$` stands for the
 * entries of a list. `fieldAt` and `picked` throw at a name that the schema lacks, while
 * `memberAt` follows the path of a value and gives undefined there.
 */
import { addUnder } from '../lists/lists.ts'
import type { AnyField } from './fields.ts'

const member = (field: AnyField | undefined, name: string): AnyField | undefined => {
  // Own members alone count, or a name such as `constructor` would find what objects inherit.
  const { inner } = field?.rules ?? {}
  return inner && Object.hasOwn(inner, name) ? inner[name] : undefined
}

function knownMember(field: AnyField, name: string): AnyField {
  const found = member(field, name)
  if (!found) throw new Error(`The schema has no field ${name}`)
  return found
}

export function fieldAt(field: AnyField, path: string): AnyField {
  return path.split('.').reduce(knownMember, field)
}

/** The field that describes a value's part, if one does. */
export function memberAt(field: AnyField, path: readonly PropertyKey[]): AnyField | undefined {
  return path.reduce<AnyField | undefined>(
    (at, step) => member(at, typeof step === 'number' ? '$' : String(step)),
    field,
  )
}

/** The field cut down to what the paths name. */
export function picked(field: AnyField, paths: readonly string[]): AnyField {
  const below = new Map<string, string[]>()
  for (const path of paths) {
    const [name = '', ...rest] = path.split('.')
    addUnder(below, name, rest.join('.'))
  }
  // A path that ends at a member leaves an empty rest, and then the whole member stays even if
  // other paths name parts of it.
  const inner = [...below].map(([name, rests]) => {
    const found = knownMember(field, name)
    return [name, rests.includes('') ? found : picked(found, rests)]
  })
  return field.with({ inner: Object.fromEntries(inner) as Record<string, AnyField> })
}
