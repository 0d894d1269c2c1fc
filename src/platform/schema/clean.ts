import type { AnyField, Owner } from './fields.ts'
import { copied, isRecord } from './free.ts'
import { withoutHeights } from './geometry.ts'
import { isHuge } from './rows.ts'

export interface CleanOptions {
  /** False for a document that exists already: what it lacks is not filled with defaults. */
  insert?: boolean
  /** Emptied texts and null stay as null, so that a partial change can empty what it names. */
  clearing?: boolean
}

/** A tidy copy of the value, not yet checked: what cannot be converted stays as it is. */
export function cleaned(field: AnyField, value: unknown, options: CleanOptions = {}): unknown {
  const { rules } = field
  const given = value !== undefined
  const tidy = given && value !== null ? converted(field, value, options) : undefined
  if (tidy !== undefined) return tidy
  if (given && options.clearing && rules.optional) return null
  if (rules.default !== undefined && options.insert !== false) return fresh(rules.default)
  return given && rules.default === null ? null : undefined
}

function converted(field: AnyField, value: unknown, options: CleanOptions): unknown {
  switch (field.kind) {
    case 'text':
      if (typeof value === 'number' || typeof value === 'boolean') return String(value)
      return typeof value === 'string' ? value.trim() || undefined : value
    case 'number':
    case 'whole':
      return typeof value === 'string' ? numberIn(value.trim()) : value
    case 'date':
      if (typeof value === 'number') return new Date(value)
      return typeof value === 'string' ? dateIn(value.trim()) : value
    case 'flag':
      return typeof value === 'string' ? flagIn(value.trim()) : value
    case 'list': {
      if (!Array.isArray(value) || isHuge(field, value)) return value
      const { $: item } = field.rules.inner!
      return value.map(entry => cleaned(item!, entry, options)).filter(entry => entry !== undefined)
    }
    case 'geometry':
      return withoutHeights(value)
    case 'record':
      return isRecord(value) ? tidyRecord(field, value, options) : value
    default:
      return value
  }
}

function tidyRecord({ rules }: AnyField, value: Owner, options: CleanOptions): Owner {
  const members = Object.entries(rules.inner!)
  const tidy: Owner = rules.open ? { ...value } : {}
  for (const [name, field] of members) {
    // an empty id is none
    const member = cleaned(field, value[name], name === '_id' ? { ...options, clearing: false } : options)
    if (member === undefined) delete tidy[name]
    else tidy[name] = member
  }
  // last, as it may be worked out from the others
  for (const [name, field] of members) {
    const onSave = field.rules.onSave as ((owner: Owner) => unknown) | undefined
    if (onSave) tidy[name] = onSave(tidy)
  }
  return tidy
}

const fresh = (value: unknown): unknown => (typeof value === 'function' ? (value as () => unknown)() : copied(value))

/** "1 234,5" as it is typed here, or as a program writes it. */
function numberIn(text: string): unknown {
  if (!text) return undefined
  const isNumber = /^[-+]?(?:\d+|\d{1,3}(?:\s\d{3})+)(?:[.,]\d+)?(?:e[-+]?\d+)?$/i.test(text)
  return isNumber ? Number(text.replace(/\s/g, '').replace(',', '.')) : text
}

function dateIn(text: string): unknown {
  if (!text) return undefined
  const [, day] = /^(\d{4}-\d\d-\d\d)(?:T\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[-+]\d\d:\d\d)?)?$/.exec(text) ?? []
  // the 31st of April would turn into the 1st of May
  const exists = day && new Date(`${day}T00:00Z`).getUTCDate() === Number(day.slice(8))
  return exists ? new Date(text) : text
}

function flagIn(text: string): unknown {
  if (!text) return undefined
  return text === 'true' ? true : text === 'false' ? false : text
}
