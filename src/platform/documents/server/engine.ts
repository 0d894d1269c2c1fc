import { getHeapStatistics } from 'node:v8'
import { Failure } from '../../methods/failure.ts'
import { currentCaller } from '../../rights/caller.ts'
import { type AnyCollection, collections } from '../collection.ts'
import { setEngine, type Engine } from '../engine.ts'
import { same } from '../selector.ts'
import { changedCorners, countCorners, mustHaveRoom } from './corners.ts'
import { sealSecrets } from './secrets.ts'
import { openStore, type Store, type Table } from './store.ts'
import type { Noted } from './transactions.ts'

interface Opened {
  table: Table
  secrets: readonly string[]
  outlines: readonly string[]
}

let store: Store | undefined
const tables = new Map<AnyCollection, Opened>()

interface Listener {
  /** Hears of everything that a call has changed, once it is committed. */
  committed(changes: readonly Noted[]): void
  /** Hears of writes outside a call that changed something, as a part of each, and by how many bytes the store has grown. */
  written(grown: number): void
  /** Hears of such writes that could not be kept after all. */
  lost(error: unknown): void
  /** Milliseconds that the server has worked on what is running, while all others wait; none for what it does by itself. */
  heldUp(): number
}
let listener: Listener | undefined

const theStore = (): Store => {
  if (!store) throw new Error('The store is not open')
  return store
}

/** Opens the data for this process. */
export function openData(file: string, told: Listener): void {
  store = openStore(file)
  listener = told
  setEngine(storeEngine)
}

/** Opens them for a thread beside the one that writes. */
export function openDataToRead(file: string): void {
  store = openStore(file, true)
  setEngine(storeEngine)
}

/** Makes the tables of all collections that have none yet. */
export function openTables(): void {
  transact(() => {
    for (const each of collections.values()) if (!each.local) open(each)
  })
}

export function closeData(): void {
  store?.close()
  store = undefined
  tables.clear()
}

/**
 * Milliseconds after which work that somebody has asked for ends, and is undone if it is a change: all others wait meanwhile. The largest
 * of an honest farm needs one second, and a slow server three.
 */
const LONGEST_WORK = 4000
function mustEndSoon(): void {
  if (listener && listener.heldUp() >= LONGEST_WORK) throw new Failure(413, 'common.tookTooLong')
}

/** Runs a whole call; its answer, and what others see of it, waits for the commit. */
export function transactCall<R>(body: () => R, committed: (result: R) => void, failed: (error: unknown) => void): void {
  const tell = (result: R, changes: Noted[]) => {
    if (changes.length) listener?.committed(changes)
    committed(result)
  }
  theStore().transact(body, tell, failed)
}

/** Whether the running transaction has done anything so far. */
export const hasWritten = (): boolean => theStore().hasWritten()

/** What the running transaction has written so far. */
export const written = (): readonly Noted[] => theStore().written()

/** About how long all documents are that a farm has of a kind. */
export const lengthOf = (of: AnyCollection, farm: string, counted: Parameters<Table['length']>[1]): number =>
  open(of).table.length({ [farmIn(of)!]: farm }, counted)

/** What all documents take, with what the running transaction has written so far. */
export const storedBytes = (): number => theStore().bytes()

/** Runs the work once what the running transaction has written stands. */
export const afterCommit = (work: () => void): void => theStore().afterCommit(work)

/** Runs the work when everything that can be read is committed; never if the store has been closed. */
export const settled = (work: () => void): void => store?.settled(work)

/** All that the body writes stands or falls together; within a call it is a part of that call. */
export function transact<R>(body: () => R): R {
  if (theStore().transacting()) return theStore().nested(body)
  let outcome: { result: R } | { error: unknown } | undefined
  const kept = () => {
    try {
      const before = storedBytes()
      const result = body()
      if (hasWritten()) listener?.written(storedBytes() - before)
      outcome = { result }
      return result
    } catch (error) {
      outcome = { error }
      throw error
    }
  }
  transactCall(
    kept,
    () => {},
    error => {
      if (!outcome) outcome = { error }
      else if (!('error' in outcome)) listener?.lost(error)
    },
  )
  if (!outcome || 'error' in outcome) throw (outcome?.error ?? new Error('The store did not answer')) as Error
  return outcome.result
}

/** The field that says which farm a document of this kind belongs to, if any does. */
export const farmIn = (of: AnyCollection): string | undefined =>
  ['company_id', 'companyId'].find(field => field in of.schema.fields)

function open(of: AnyCollection): Opened {
  let opened = tables.get(of)
  if (!opened) {
    if (of.local) throw new Error(`${of.name} lives in the browser`)
    const kinds = new Map<string, string>()
    const secrets: string[] = []
    const outlines: string[] = []
    of.schema.walk((field, path) => {
      kinds.set(path, field.kind)
      if (field.rules.secret) secrets.push(path)
      if (field.kind !== 'geometry') return
      const outline = path.replaceAll('.$', '')
      kinds.set(outline, field.kind)
      outlines.push(outline)
    })
    kinds.set('_id', 'text')
    const { name, references } = of
    const farm = farmIn(of)
    // all that a farm has of it is measured
    const isMeasured = farm && !of.grows && !of.indexes.some(index => index.split(',')[0] === farm)
    const indexes = isMeasured ? [...of.indexes, farm] : of.indexes
    const table = theStore().table(name, { indexes, references, kinds: path => kinds.get(path), outlines })
    tables.set(of, (opened = { table, secrets, outlines }))
  }
  return opened
}

/**
 * Characters of the documents that one question of somebody gives. On a farm of 600 fields none needs even what is given `usually`.
 * `whileHalfIsFree` of the memory, it is about what can be sent to one person at all. A short list is given also while the memory
 * is `nearlyFull`, or somebody who has filled it would end everybody's work.
 */
const MOST_GIVEN = { whileHalfIsFree: 60_000_000, usually: 10_000_000, nearlyFull: 2_000_000 }

/**
 * Characters that one question looks through, also those of documents that it doesn't give: others wait for two seconds then.
 * All works of the largest farms have half of them.
 */
const MOST_LOOKED_THROUGH = 300_000_000

/** Each time that so many more characters are read, the memory is looked at. */
const BETWEEN_LOOKS = 100_000

/** For one question: whether there is room for what it has read and for what it gives. */
function room(): (read: number, given: number) => boolean {
  let nextLook = BETWEEN_LOOKS
  return (read, given) => {
    if (read < nextLook) return true
    nextLook = read + BETWEEN_LOOKS
    // the server's own questions may be about all farms, and what is to be changed is never refused
    if (!currentCaller().userId || theStore().transacting()) return true
    if (read > MOST_LOOKED_THROUGH) return false
    if (given < BETWEEN_LOOKS) return true
    const { used_heap_size: used, heap_size_limit: all } = getHeapStatistics()
    // garbage is collected before it takes half of what is free, so much of this is in use
    if (used > all * 0.75) return given < MOST_GIVEN.nearlyFull && used < all * 0.9
    return given < (used < all / 2 ? MOST_GIVEN.whileHalfIsFree : MOST_GIVEN.usually)
  }
}

const storeEngine: Engine = {
  find(of, selector, options) {
    mustEndSoon()
    const { table } = open(of)
    if (typeof selector._id === 'string' && Object.keys(selector).length === 1 && !options.fields && !options.skip) {
      const document = table.byId(selector._id)
      return document ? [document] : []
    }
    return table.find(selector, options, room())
  },
  count: (of, selector) => open(of).table.count(selector, room()),
  put(of, document, before) {
    const { table, secrets, outlines } = open(of)
    if (secrets.length) sealSecrets(document, before, secrets)
    if (before && same(before, document)) return
    const drawn = outlines.length ? changedCorners(outlines, document, before) : []
    mustHaveRoom(of, outlines, drawn)
    if (before) table.put(document)
    // an id may be made from what a client sends, and must not open another's document
    else if (!table.add(document)) throw new Failure(409, 'common.alreadyExists', { collection: of.name })
    countCorners(of, drawn)
    theStore().noteChange({
      collection: of.name,
      id: document._id,
      ...(before && { before: { ...before } }),
      after: { ...document },
      by: currentCaller(),
    })
  },
  remove(of, document) {
    const { table, outlines } = open(of)
    table.remove(document._id)
    if (outlines.length) countCorners(of, changedCorners(outlines, undefined, document))
    theStore().noteChange({ collection: of.name, id: document._id, before: document, by: currentCaller() })
  },
  transact,
  within: body => (theStore().transacting() ? body() : transact(body)),
  observe() {
    throw new Failure(500, 'common.onlyInBrowser', 'On the server, hooks follow the changes of documents')
  },
}
