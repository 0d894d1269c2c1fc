/*
 * Turns a declared field into a zod type and judges values by it. `checked` throws what `examined`
 * finds, and `examined` hands it back as a list. On the way the type is built or looked up, the
 * value is parsed, zod's issues are renamed to the schema's own rule names, and the field's own
 * rules add their faults before `told` words them. Nothing is converted or filled in here;
 * `cleaned` does that beforehand.
 */
import * as z from 'zod/mini'
import { type Detail, SchemaError } from './error.ts'
import type { AnyField, Owner } from './fields.ts'
import { harmless, isRecord } from './free.ts'
import { isShape } from './geometry.ts'
import { type Fault, told } from './messages.ts'
import { memberAt } from './paths.ts'
import { isHuge } from './rows.ts'
import { brokenRules, isRuled } from './rules.ts'
import { isOnCalendar, isShort, largest } from './sizes.ts'

/** More than anybody reads; a huge wrong value must not cost a message for each of its parts. */
const mostDetails = 100

/** The value, copied, if it is what the field describes. */
export function checked(field: AnyField, value: unknown): unknown {
  const { details, data } = examined(field, value)
  if (details.length) throw new SchemaError(details)
  return data
}

export function examined(field: AnyField, value: unknown): { details: Detail[]; data?: unknown } {
  const { data, issues } = parsed(typeOf(field), value)
  const faults = issues.slice(0, mostDetails).flatMap(issue => faultsIn(issue, field))
  if (isRuled(field)) {
    const known = new Set(faults.map(fault => fault.path.join('.')))
    // A failed parse gives no data, so the rules then read the value as it was sent. A path that
    // already has a fault gets no second one from a rule.
    const more = brokenRules(field, issues.length ? value : data, issues.length > 0)
    faults.push(...more.slice(0, mostDetails).filter(fault => !known.has(fault.path.join('.'))))
  }
  // One issue can name up to 100 undeclared keys, so even 100 issues may become far more faults;
  // this last cut holds the whole list to 100.
  return { details: faults.slice(0, mostDetails).map(told), data }
}

function parsed(type: z.ZodMiniType, value: unknown): { data?: unknown; issues: readonly z.core.$ZodIssue[] } {
  try {
    // `reportInput` puts the wrong value on each issue. Without it `faultsIn` would see undefined
    // everywhere and call every such fault 'required'.
    const result = type.safeParse(value, { reportInput: true })
    return result.success ? { data: result.data, issues: [] } : { issues: result.error.issues }
  } catch (error) {
    // Only this error becomes a fault, a single 'expectedType' at the value itself; others go on
    // to the caller.
    if (!(error instanceof RangeError)) throw error
    // more faults than can be gathered
    return { issues: [{ code: 'custom', path: [], message: '', params: { type: 'expectedType' }, input: value }] }
  }
}

/**
 * Keyed by the field object. `with` makes a new field, so changed rules get a type of their own,
 * but rules altered in place after first use would go unnoticed.
 */
const types = new WeakMap<AnyField, z.ZodMiniType>()
const onCalendar = z.refine<Date>(isOnCalendar, { params: { type: 'badDate' } })

/** Built when a schema is first used: a program declares hundreds and starts with a few. */
function typeOf(field: AnyField): z.ZodMiniType {
  let type = types.get(field)
  if (!type) {
    const { optional, default: filling, onSave, onInsert } = field.rules
    // Whatever may be filled in elsewhere may be missing here. The default is compared with
    // undefined, so 0, false and null count as defaults too.
    type = optional || filling !== undefined || onSave || onInsert ? z.nullish(builtType(field)) : builtType(field)
    types.set(field, type)
  }
  return type
}

function builtType(field: AnyField): z.ZodMiniType {
  const { kind, rules } = field
  const { min, max, pattern, allowed, inner = {}, open, shapes } = rules
  const most = (max as number | undefined) ?? largest[kind as keyof typeof largest]
  const length = [min !== undefined && z.minLength(min as number), most !== undefined && z.maxLength(most)]
  const range = [min !== undefined && z.gte(min), max !== undefined && z.lte(max)]
  const choice = allowed && z.refine(value => allowed.includes(value), { params: { type: 'notAllowed' } })
  const given = (checks: unknown[]) => checks.filter(Boolean) as z.core.$ZodCheck<unknown>[]

  switch (kind) {
    case 'text':
      return z.string().check(...given([...length, pattern && z.regex(pattern), choice]))
    case 'number':
      return z.number().check(...given([...range, choice]))
    case 'whole':
      return z.int().check(...given([...range, choice]))
    case 'date':
      return z.date().check(...given([...range, onCalendar, choice]))
    case 'flag':
      return z.boolean().check(...given([choice]))
    case 'list':
      // The pipe stops at its first failure, so a list that is too long costs one fault and its
      // entries are not parsed.
      return z.pipe(
        custom(value => !isHuge(field, value), 'maxCount'),
        z.array(typeOf(inner.$!)).check(...given(length)),
      )
    case 'record': {
      const members = Object.fromEntries(Object.entries(inner).map(([name, member]) => [name, typeOf(member)]))
      const others = (value: unknown) =>
        Object.fromEntries(Object.entries(value as object).filter(([name]) => !Object.hasOwn(inner, name)))
      const record = open
        ? z.pipe(
            custom(isOpenRecord),
            z.pipe(
              custom(value => isShort(others(value)), 'maxSize'),
              z.looseObject(members),
            ),
          )
        : z.strictObject(members)
      // Enough keys stay to prove the fault. With 5 declared members at most 105 keys are copied,
      // of which at least 100 are undeclared and fill the list of details; an open record still
      // exceeds `largest.keys`.
      const mostKeys = (open ? largest.keys : Object.keys(members).length) + mostDetails
      return z.pipe(
        z.transform(value => ownKeys(value, mostKeys)),
        record,
      )
    }
    // `harmless` comes first, as it refuses a value that holds itself before its size is measured.
    case 'free':
      return z.pipe(
        custom(value => isRecord(value) && harmless(value)),
        custom(value => isShort(value, most), 'maxSize'),
      )
    // A wrong kind, bad coordinates and too many corners all give the same 'expectedType'.
    case 'geometry':
      return custom(value => isShape(value, shapes, most))
    case 'any':
      return z.pipe(
        custom(
          value => !Array.isArray(value) || value.length <= ((max as number | undefined) ?? largest.any),
          'maxCount',
        ),
        z.pipe(
          custom(value => value !== null && value !== undefined && harmless(value)),
          custom(value => isShort(value, max as number | undefined), 'maxSize'),
        ),
      )
  }
}

const isOpenRecord = (value: unknown) => harmless(value) && Object.keys(Object(value) as object).length <= largest.keys

const custom = (test: (value: unknown) => boolean, type = 'expectedType') =>
  z.unknown().check(z.refine(test, { params: { type } }))

/**
 * Documents inherit their helpers, which are none of their keys; and a key set to undefined is not there. Of more than can be
 * right so many are left as show it: to copy all of them would hold up everybody.
 */
function ownKeys(value: unknown, most: number): unknown {
  if (!isRecord(value)) return value
  const keys = Object.keys(value)
  if (keys.length > most) {
    const there = keys.filter(key => value[key] !== undefined).slice(0, most)
    return Object.fromEntries(there.map(key => [key, value[key]]))
  }
  // A copy, so that deleting keys leaves the caller's object as it was.
  const own: Owner = { ...value }
  for (const key of keys) if (own[key] === undefined) delete own[key]
  return own
}

function faultsIn(issue: z.core.$ZodIssue, root: AnyField): Fault[] {
  const { path, input: value } = issue
  if (issue.code === 'unrecognized_keys')
    return issue.keys.slice(0, mostDetails).map(key => ({ path: [...path, key], type: 'keyNotInSchema' }))
  const field = memberAt(root, path)
  return [{ path, field, value, type: value === undefined || value === null ? 'required' : faultType(issue, field) }]
}

function faultType(issue: z.core.$ZodIssue, field: AnyField | undefined): string {
  // The kind of field picks the ending: a text of 2 characters with a minimum of 3 gives
  // 'minString', a list that is too short 'minCount'.
  const measured = { text: 'String', list: 'Count', date: 'Date' }[field?.kind as string] ?? 'Number'
  switch (issue.code) {
    case 'too_small':
      return `min${measured}`
    case 'too_big':
      return `max${measured}`
    case 'invalid_format':
      return 'regEx'
    case 'invalid_type':
      // For 3.5 in a whole number zod expects 'int', hence 'noDecimal'. An invalid Date also
      // arrives as a wrong type and is known by its input.
      return issue.expected === 'int' ? 'noDecimal' : issue.input instanceof Date ? 'badDate' : 'expectedType'
    default:
      return issue.code === 'custom' ? String(issue.params?.type) : 'expectedType'
  }
}
