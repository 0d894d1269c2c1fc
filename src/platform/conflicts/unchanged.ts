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

/**
 * Refuses a change to fields that somebody else has changed since the caller began to edit them. `before` has the fields
 * as they were at that time, `wanted` what the caller makes of them: where both came to the same, nobody is asked.
 * Who sends no `before` has seen the newer values and wants his own all the same.
 */
export function unchangedSince<D extends { _id: string }>(
  current: D,
  before: { [F in keyof D]?: unknown } | undefined,
  wanted: { [F in keyof D]?: unknown } = {},
): void {
  const fields = Object.keys(before ?? {}).filter(name => {
    const now = current[name as keyof D]
    return !equal(now, before?.[name as keyof D]) && !(name in wanted && equal(now, wanted[name as keyof D]))
  })
  if (!fields.length) return
  const who = fields.map(field => changerName(current._id, field)).find(name => name !== undefined)
  const now = Object.fromEntries(fields.map(name => [name, current[name as keyof D] ?? null]))
  const details: ChangedMeanwhile = { ...(who && { who }), fields, now }
  throw new Failure('common.changedMeanwhile', undefined, details)
}
