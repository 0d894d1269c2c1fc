import { same } from '../documents/selector.ts'
import { Failure } from '../methods/failure.ts'

/** What `changedMeanwhile` says of a conflict. */
export interface ChangedMeanwhile {
  /** The name of whoever changed it; unknown after a restart of the server. */
  who?: string
  /** The fields that both have changed. */
  fields: string[]
  /** What stands in them now. */
  now: Record<string, unknown>
}

type ChangerName = (id: string, field: string) => string | undefined
let changerName: ChangerName = () => undefined
/** The server remembers who changed what; a trial in the browser names nobody. */
export const setChangerName = (known: ChangerName): void => void (changerName = known)

const missing = (value: unknown) => value === undefined || value === null
const equal = (a: unknown, b: unknown) => (missing(a) ? missing(b) : same(a, b))

const isHolder = (value: unknown): value is object => typeof value === 'object' && value !== null

/** Forms name a part of a record by its dotted path; whoever spreads the parts out has the whole path as a name. */
function held(holder: unknown, path: string): { value: unknown } | undefined {
  if (!isHolder(holder)) return undefined
  if (Object.hasOwn(holder, path)) return { value: holder[path as never] }
  const dot = path.indexOf('.')
  const part = dot > 0 && held(holder, path.slice(0, dot))
  return part ? held(part.value, path.slice(dot + 1)) : undefined
}

/** What a form knew of a record, with what somebody has read since in one of these fields, or in a part of one. */
export function withNews(before: object, path: string, value: unknown): object {
  const dot = path.indexOf('.')
  const [name, rest] = [path.slice(0, dot), path.slice(dot + 1)]
  const part = (before as Record<string, unknown>)[name]
  if (dot < 0 || Object.hasOwn(before, path) || !isHolder(part)) return { ...before, [path]: value }
  return { ...before, [name]: withNews(part, rest, value) }
}

/** More than any form has: the farm's own attributes and the chips of a machine have one each. */
const MOST_NAMED = 1000

/** A part that is named beside its whole is told with it: each of very many would repeat what stands below. */
function outermost(paths: readonly string[]): string[] {
  if (paths.length > MOST_NAMED) throw new Failure(501, 'common.badArguments')
  const wholes = paths.map(path => `${path}.`)
  return paths.filter(path => !wholes.some(whole => path.startsWith(whole)))
}

/** Fields of a record, and parts of them by dotted paths. */
type Known<D> = { readonly [F in keyof D]?: unknown } & { readonly [part: `${string}.${string}`]: unknown }

/**
 * Refuses a change to fields that somebody else has changed since the caller began to edit them. `before` has the fields
 * as they were at that time, `wanted` what the caller makes of them: where both came to the same, nobody is asked.
 * Who sends no `before` has seen the newer values and wants his own all the same.
 */
export function unchangedSince<D extends { _id: string }>(
  current: D,
  before: Known<D> | undefined,
  wanted: { [F in keyof D]?: unknown } = {},
): void {
  const nowIn = (path: string) => held(current, path)?.value
  const fields = outermost(Object.keys(before ?? {})).filter(path => {
    const now = nowIn(path)
    const asked = held(wanted, path)
    return !equal(now, before?.[path as keyof Known<D>]) && !(asked && equal(now, asked.value))
  })
  if (!fields.length) return
  const who = fields.map(path => changerName(current._id, path)).find(name => name !== undefined)
  const now = Object.fromEntries(fields.map(path => [path, nowIn(path) ?? null]))
  const details: ChangedMeanwhile = { ...(who && { who }), fields, now }
  throw new Failure('common.changedMeanwhile', undefined, details)
}

/**
 * What a form that sends all its fields makes of a stored record: those that were changed in it, and of the others what
 * stands there now, which a colleague may have changed. Refuses like `unchangedSince`.
 */
export function edited<V extends object>(
  stored: { _id: string },
  values: V,
  began: Readonly<Record<string, unknown>> | undefined,
): V {
  unchangedSince(stored, began, values)
  if (!began) return values
  const changed = new Set(Object.keys(began).map(path => path.split('.')[0]))
  const kept = Object.entries(stored).filter(([name]) => name in values && !changed.has(name))
  return { ...values, ...Object.fromEntries(kept) }
}
