import type { AnyCollection, Cursor } from '../../documents/collection.ts'
import { matcher, project, same } from '../../documents/selector.ts'
import type { Change, Document, Options, Selector } from '../../documents/types.ts'
import { encode, type ToBrowser } from '../wire.ts'

/** One connection, as far as live documents are concerned. */
export interface Viewer {
  send(text: string): void
  /** The queries it follows, by collection; one that several subscriptions share stands there several times. */
  readonly follows: Map<string, LiveQuery[]>
}

/** A question that one or many connections have open. */
interface LiveQuery {
  readonly key: string
  readonly collection: AnyCollection
  readonly selector: Selector
  readonly options: Options
  readonly matches: (document: Document) => boolean
  /** Equalities of which every matching document fulfils one; without them each change must be tested. */
  readonly found: readonly [field: string, value: string][] | undefined
  readonly viewers: Map<Viewer, number>
  /** What a query with a limit holds now: that can't be told from a document alone. */
  ids: Set<string> | undefined
}

type View = Record<string, unknown> | undefined

const open = new Map<string, LiveQuery>()
const byValue = new Map<string, Set<LiveQuery>>()
const unfound = new Map<string, Set<LiveQuery>>()
const fieldsInUse = new Map<string, Set<string>>()

const valueKey = (collection: string, field: string, value: unknown) => `${collection}\n${field}\n${String(value)}`

/** Lets a connection follow these cursors in place of former ones; it is told of the difference. */
export function follow(
  viewer: Viewer,
  cursors: readonly Cursor<unknown>[],
  former: readonly LiveQuery[] = [],
): LiveQuery[] {
  const taken = cursors.map(({ collection, selector, options }) => queryFor(collection, selector, options))
  const documents = new Map<string, Map<string, Document>>()
  for (const query of new Set([...former, ...taken])) {
    const known = documents.get(query.collection.name) ?? new Map<string, Document>()
    documents.set(query.collection.name, known)
    // whole documents, as the fields that are shown need not be those that are asked by
    const found = query.collection.find(query.selector, { ...query.options, fields: undefined }).frozen()
    if (isLimited(query.options) && !query.ids) query.ids = new Set(found.map(document => document._id))
    for (const document of found) known.set(document._id, document)
  }
  for (const [collection, known] of documents) {
    const before = viewer.follows.get(collection) ?? []
    const after = [...before]
    for (const query of former) if (query.collection.name === collection) after.splice(after.indexOf(query), 1)
    after.push(...taken.filter(query => query.collection.name === collection))
    for (const document of known.values()) {
      const was = view(
        document,
        before.filter(query => holds(query, document)),
      )
      const is = view(
        document,
        after.filter(query => holds(query, document)),
      )
      const message = step(collection, document._id, was, is)
      if (message) viewer.send(message)
    }
    viewer.follows.set(collection, after)
  }
  for (const query of taken) query.viewers.set(viewer, (query.viewers.get(viewer) ?? 0) + 1)
  former.forEach(query => leave(viewer, query))
  return taken
}

/** A closed connection needs no messages, only to be forgotten. */
export function forget(viewer: Viewer): void {
  for (const queries of viewer.follows.values()) queries.forEach(query => leave(viewer, query))
  viewer.follows.clear()
}

/** Tells everybody whom a committed change concerns. */
export function announce(change: Change): void {
  const { collection, id, before, after } = change
  const touched = new Map<Viewer, { was: LiveQuery[]; is: LiveQuery[] }>()
  const moved = new Map<LiveQuery, { held: Set<string>; now: Set<string> }>()
  for (const query of candidates(collection, before, after)) {
    const was = before !== undefined && query.matches(before)
    const is = after !== undefined && query.matches(after)
    if (!was && !is) continue
    if (query.ids) moved.set(query, { held: query.ids, now: idsOf(query) })
    for (const viewer of query.viewers.keys()) {
      let views = touched.get(viewer)
      if (!views) touched.set(viewer, (views = { was: [], is: [] }))
      if (was) views.was.push(query)
      if (is) views.is.push(query)
    }
  }
  const texts = new Map<string, string | undefined>()
  for (const [viewer, { was, is }] of touched) {
    if ([...was, ...is].some(query => query.ids)) {
      announceMoves(viewer, change, moved)
      continue
    }
    const kind = `${shape(was)}\n${shape(is)}`
    if (!texts.has(kind)) texts.set(kind, step(collection, id, view(before, was), view(after, is)))
    const text = texts.get(kind)
    if (text) viewer.send(text)
  }
  for (const [query, { now }] of moved) query.ids = now
}

/** Where a query has a limit, a change may push other documents out or let them in. */
function announceMoves(viewer: Viewer, { collection, id, before, after }: Change, moved: Moves): void {
  const queries = viewer.follows.get(collection) ?? []
  const ids = new Set([id])
  for (const query of queries) {
    const { held, now } = moved.get(query) ?? { held: new Set<string>(), now: new Set<string>() }
    for (const each of held) if (!now.has(each)) ids.add(each)
    for (const each of now) if (!held.has(each)) ids.add(each)
  }
  for (const each of ids) {
    const present = each === id ? after : queries[0]?.collection.find(each).frozen()[0]
    const past = each === id ? before : present
    const was = queries.filter(query => past && (query.ids ? query.ids.has(each) : query.matches(past)))
    const is = queries.filter(
      query => present && ((moved.get(query)?.now ?? query.ids)?.has(each) ?? query.matches(present)),
    )
    const message = step(collection, each, view(past, was), view(present, is))
    if (message) viewer.send(message)
  }
}

type Moves = ReadonlyMap<LiveQuery, { held: Set<string>; now: Set<string> }>
const idsOf = (query: LiveQuery) =>
  new Set(
    query.collection
      .find(query.selector, query.options)
      .frozen()
      .map(document => document._id),
  )
const isLimited = (options: Options) => Boolean(options.limit ?? options.skip)
const holds = (query: LiveQuery, document: Document) => query.ids?.has(document._id) ?? query.matches(document)
const shape = (queries: LiveQuery[]) => queries.map(query => JSON.stringify(query.options.fields ?? '')).join()

/** All fields that the queries together show of a document. */
function view(document: Document | undefined, queries: readonly LiveQuery[]): View {
  if (!document || !queries.length) return undefined
  const { hidden } = queries[0]!.collection
  const whole = queries.some(query => !query.options.fields)
  const shown = whole
    ? { ...document }
    : queries.map(query => project(document, query.options.fields!) as Record<string, unknown>).reduce(joined)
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

function* candidates(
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

function queryFor(collection: AnyCollection, selector: Selector, options: Options): LiveQuery {
  const key = encode([collection.name, selector, options])
  const known = open.get(key)
  if (known) return known
  const found = equalities(selector)
  const query: LiveQuery = {
    key,
    collection,
    selector,
    options,
    found,
    matches: matcher(selector),
    viewers: new Map(),
    ids: undefined,
  }
  open.set(key, query)
  if (found) {
    for (const [field, value] of found) {
      setOf(byValue, valueKey(collection.name, field, value)).add(query)
      setOf(fieldsInUse, collection.name).add(field)
    }
  } else setOf(unfound, collection.name).add(query)
  return query
}

function leave(viewer: Viewer, query: LiveQuery): void {
  const count = (query.viewers.get(viewer) ?? 0) - 1
  if (count > 0) query.viewers.set(viewer, count)
  else query.viewers.delete(viewer)
  if (query.viewers.size) return
  open.delete(query.key)
  unfound.get(query.collection.name)?.delete(query)
  for (const [field, value] of query.found ?? []) {
    const key = valueKey(query.collection.name, field, value)
    byValue.get(key)?.delete(query)
    if (!byValue.get(key)?.size) byValue.delete(key)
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

export type { LiveQuery }
