import type { AnyCollection, Cursor } from '../../documents/collection.ts'
import { matcher, sorter } from '../../documents/selector.ts'
import type { Document, Options, Selector } from '../../documents/types.ts'
import { encode } from '../wire.ts'
import type { Viewer } from './viewer.ts'

/** A question that one or many connections have open. */
export interface LiveQuery {
  readonly key: string
  readonly collection: AnyCollection
  readonly selector: Selector
  readonly options: Options
  /** Queries of a collection that show the same fields have the same. */
  readonly shape: string
  readonly matches: (document: Document) => boolean
  /** Equalities of which every matching document fulfils one; without them each change must be tested. */
  readonly found: readonly [field: string, value: string][] | undefined
  readonly viewers: Set<Viewer>
  /** The page of a query with a limit, as its viewers know it: that can't be told from a document alone. */
  readonly page: Set<string> | undefined
}

const open = new Map<string, LiveQuery>()
const byValue = new Map<string, Set<LiveQuery>>()
const unfound = new Map<string, Set<LiveQuery>>()
const fieldsInUse = new Map<string, Set<string>>()

const valueKey = (collection: string, field: string, value: unknown) => `${collection}\n${field}\n${String(value)}`

/** The query that asks this; all who ask the same share one. */
export function queryFor({ collection, selector, options }: Cursor<unknown>): LiveQuery {
  const key = encode([collection.name, selector, options])
  const known = open.get(key)
  if (known) return known
  const query = { key, collection, selector, options }
  return {
    ...query,
    shape: JSON.stringify(options.fields ?? ''),
    found: equalities(selector),
    matches: matcher(selector),
    viewers: new Set(),
    page: options.limit || options.skip ? new Set(readIds(query)) : undefined,
  }
}

/** What the store gives for it now. */
export function readIds({ collection, selector, options }: Pick<LiveQuery, 'collection' | 'selector' | 'options'>) {
  const found = collection.find(selector, { ...options, fields: { _id: 1 } }).frozen()
  return found.map(document => document._id)
}

export const holds = (query: LiveQuery, document: Document): boolean =>
  query.page?.has(document._id) ?? query.matches(document)

/** Whether a change may have moved the document on its page, onto it or from it. */
export const turns = ({ options }: LiveQuery, before: Document, after: Document): boolean =>
  sorter(options.sort ?? {})(before, after) !== 0

export function join(query: LiveQuery, viewer: Viewer): void {
  query.viewers.add(viewer)
  if (open.has(query.key)) return
  const { name } = query.collection
  open.set(query.key, query)
  for (const [field, value] of query.found ?? []) {
    setOf(byValue, valueKey(name, field, value)).add(query)
    setOf(fieldsInUse, name).add(field)
  }
  if (!query.found) setOf(unfound, name).add(query)
}

export function leave(query: LiveQuery, viewer: Viewer): void {
  query.viewers.delete(viewer)
  if (query.viewers.size) return
  open.delete(query.key)
  unfound.get(query.collection.name)?.delete(query)
  for (const [field, value] of query.found ?? []) {
    const key = valueKey(query.collection.name, field, value)
    byValue.get(key)?.delete(query)
    if (!byValue.get(key)?.size) byValue.delete(key)
  }
}

/** All open queries that may have matched the document before or match it now. */
export function* candidates(
  collection: string,
  before: Document | undefined,
  after: Document | undefined,
): Iterable<LiveQuery> {
  yield* unfound.get(collection) ?? []
  const seen = new Set<LiveQuery>()
  for (const field of fieldsInUse.get(collection) ?? []) {
    for (const value of new Set([before?.[field], after?.[field]].flat())) {
      for (const query of byValue.get(valueKey(collection, field, value)) ?? []) {
        if (seen.has(query)) continue
        seen.add(query)
        yield query
      }
    }
  }
}

/** The equality of a condition with a text, or one of each of its alternatives. */
function equalities(selector: Selector): [string, string][] | undefined {
  for (const [key, value] of Object.entries(selector)) {
    if (!key.startsWith('$') && !key.includes('.') && typeof value === 'string') return [[key, value]]
  }
  const alternatives = (selector.$or as Selector[] | undefined)?.map(equalities)
  if (alternatives?.every(found => found !== undefined)) return alternatives.flat()
  for (const part of (selector.$and as Selector[] | undefined) ?? []) {
    const found = equalities(part)
    if (found) return found
  }
  return undefined
}

function setOf<K, V>(map: Map<K, Set<V>>, key: K): Set<V> {
  let set = map.get(key)
  if (!set) map.set(key, (set = new Set()))
  return set
}
