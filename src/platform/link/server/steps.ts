import { project, same } from '../../documents/selector.ts'
import type { Document } from '../../documents/types.ts'
import { encode, type ToBrowser } from '../wire.ts'
import type { LiveQuery } from './queries.ts'

type View = Record<string, unknown> | undefined
type Seen = readonly [document: Document | undefined, by: readonly LiveQuery[]]

/**
 * What to send whose queries showed a document like this before and show it like that now. Those to whom it is the same
 * get the same text, made once.
 */
export function stepsOf(collection: string, id: string): (was: Seen, is: Seen) => string | undefined {
  const made = new Map<string, string | undefined>()
  return (was, is) => {
    const [before, now] = [shape(was[1]), shape(is[1])]
    if (was[0] === is[0] && before === now) return undefined
    const kind = `${before}\n${now}`
    if (!made.has(kind)) made.set(kind, step(collection, id, view(...was), view(...is)))
    return made.get(kind)
  }
}

const shape = (queries: readonly LiveQuery[]) => [...new Set(queries.map(query => query.shape))].sort().join()

/** All fields that the queries together show of a document. */
function view(document: Document | undefined, queries: readonly LiveQuery[]): View {
  if (!document || !queries.length) return undefined
  const { hidden } = queries[0]!.collection
  const whole = queries.some(query => !query.options.fields)
  const shown = whole
    ? { ...document }
    : [...new Map(queries.map(query => [query.shape, query.options.fields!])).values()]
        .map(fields => project(document, fields) as Record<string, unknown>)
        .reduce(joined)
  for (const field of hidden) delete shown[field]
  delete (shown as Partial<Document>)._id
  return shown
}

function joined(a: Record<string, unknown>, b: Record<string, unknown>): Record<string, unknown> {
  const both = { ...a }
  for (const [key, value] of Object.entries(b)) {
    const other = both[key]
    both[key] = isRecord(other) && isRecord(value) ? joined(other, value) : value
  }
  return both
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)

function step(collection: string, id: string, was: View, is: View): string | undefined {
  if (!was && !is) return undefined
  let message: ToBrowser
  if (!is) message = { msg: 'removed', collection, id }
  else if (!was) message = { msg: 'added', collection, id, fields: is }
  else {
    const fields = Object.fromEntries(Object.entries(is).filter(([key, value]) => !same(value, was[key])))
    const cleared = Object.keys(was).filter(key => is[key] === undefined)
    if (!cleared.length && !Object.keys(fields).length) return undefined
    message = { msg: 'changed', collection, id, fields, ...(cleared.length && { cleared }) }
  }
  return encode(message)
}
