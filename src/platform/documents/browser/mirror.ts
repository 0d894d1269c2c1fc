import { shallowRef, triggerRef } from '@vue/reactivity'
import { Failure } from '../../methods/failure.ts'
import type { AnyCollection } from '../collection.ts'
import { type Engine, setEngine, type Watcher } from '../engine.ts'
import { arranged, copy, matcher, project, same } from '../selector.ts'
import type { Document, Options, Selector } from '../types.ts'

/** Somebody who asked, and is told when a document that matches, or did match, has changed. */
interface Question {
  matches: (document: Document) => boolean
  /** An equality with a text spares most of the tests. */
  equality: readonly [string, string] | undefined
  told(before: Document | undefined, after: Document | undefined): void
  isOver(): boolean
}

/** What a trial run has written, laid over what the server sent until the server's answer is there. */
class Layer {
  /** The fields that were changed, so that others' changes show through; undefined stands for a removed document. */
  readonly written = new Map<string, Map<string, Partial<Document> | undefined>>()
  /** Ids of new documents. Of any other a change alone says nothing once the server has taken the document away. */
  readonly added = new Set<string>()
}

class Mirror {
  readonly sent = new Map<string, Document>()
  readonly visible = new Map<string, Document>()
  readonly questions = new Set<Question>()
  /** The server knows nothing of a collection that the page keeps for itself. */
  isOwn = false
}

const mirrors = new Map<string, Mirror>()
const layers: Layer[] = []
let trial: Layer | undefined

const mirrorOf = (name: string): Mirror => {
  let mirror = mirrors.get(name)
  if (!mirror) mirrors.set(name, (mirror = new Mirror()))
  return mirror
}

/** What the server has sent of a document; undefined when it sends it no more. */
export function setSent(
  collection: string,
  id: string,
  change: (former: Document | undefined) => Document | undefined,
): void {
  const mirror = mirrorOf(collection)
  const document = change(mirror.sent.get(id))
  if (document) mirror.sent.set(id, document)
  else mirror.sent.delete(id)
  show(collection, id)
}

export const sentDocuments = (): [collection: string, document: Document][] =>
  [...mirrors].flatMap(([name, { sent, isOwn }]) =>
    isOwn ? [] : Array.from(sent.values(), document => [name, document] as [string, Document]),
  )

/** As the server has sent it, whatever is being made of it here. */
export const sentDocument = (id: string): Document | undefined =>
  [...mirrors.values()].map(({ sent }) => sent.get(id)).find(document => !!document)

export interface Tried {
  /** Ids of the documents that it wrote. */
  written: readonly string[]
  drop(): void
}

/** Tries a body on the mirror; what it writes stays visible until `drop`. A body that throws leaves nothing. */
export function tryOut(body: () => unknown): Tried {
  const layer = new Layer()
  layers.push(layer)
  const outer = trial
  trial = layer
  try {
    body()
    return { written: [...layer.written.values()].flatMap(held => [...held.keys()]), drop: () => drop(layer) }
  } catch (failure) {
    drop(layer)
    throw failure
  } finally {
    trial = outer
  }
}

function drop(layer: Layer): void {
  const at = layers.indexOf(layer)
  if (at < 0) return
  layers.splice(at, 1)
  for (const [collection, documents] of layer.written) for (const id of documents.keys()) show(collection, id)
}

/** Brings what is visible of a document up to date and tells whom it concerns. */
function show(collection: string, id: string): void {
  const mirror = mirrorOf(collection)
  const before = mirror.visible.get(id)
  let after = mirror.sent.get(id)
  for (const { written, added } of layers) {
    const documents = written.get(collection)
    if (!documents?.has(id)) continue
    const change = documents.get(id)
    after = change && (after || added.has(id)) ? laidOver(after, change) : undefined
  }
  if (after === before || same(after, before)) return
  if (after) mirror.visible.set(id, after)
  else mirror.visible.delete(id)
  for (const question of [...mirror.questions]) {
    if (question.equality) {
      const [field, value] = question.equality
      if (!has(before?.[field], value) && !has(after?.[field], value)) continue
    }
    if ((before && question.matches(before)) || (after && question.matches(after))) question.told(before, after)
  }
}

function laidOver(document: Document | undefined, change: Partial<Document>): Document {
  const both = { ...document, ...change } as Document
  for (const key of Object.keys(change)) if (change[key] === undefined) delete both[key]
  return both
}

const has = (held: unknown, value: string) => held === value || (Array.isArray(held) && held.includes(value))

function equalityOf(selector: Selector): readonly [string, string] | undefined {
  const found = Object.entries(selector).find(([key, value]) => !/[.$]/.test(key) && typeof value === 'string')
  return found as [string, string] | undefined
}

function matching(collection: string, selector: Selector): Document[] {
  const mirror = mirrorOf(collection)
  if (typeof selector._id === 'string') {
    const document = mirror.visible.get(selector._id)
    return document && matcher(selector)(document) ? [document] : []
  }
  const matches = matcher(selector)
  const found: Document[] = []
  for (const document of mirror.visible.values()) if (matches(document)) found.push(document)
  return found
}

/**
 * Whoever reads in a component or a computed value is run anew when the answer may have changed. A question is
 * forgotten once it was answered by a change: who still wants to know asks again.
 */
function track(collection: string, selector: Selector): void {
  const version = shallowRef()
  void version.value
  const { dep } = version as unknown as Watched
  if (!dep.activeLink) return
  const { questions } = mirrorOf(collection)
  const question: Question = {
    matches: matcher(selector),
    equality: equalityOf(selector),
    told: () => {
      questions.delete(question)
      // unlike a new value, which is read to be counted up, and would bind a page that is just being drawn to it
      triggerRef(version)
    },
    // a value that was computed once and is watched by nobody now is told all the same, so that it can't go stale
    isOver: () => !dep.subs,
  }
  questions.add(question)
  if (questions.size % 200 === 0) for (const each of [...questions]) if (each.isOver()) each.told(undefined, undefined)
}

/** What Vue keeps with a value of who has read it; it says so nowhere else. */
interface Watched {
  dep: { activeLink?: unknown; subs?: unknown }
}

const fixed = () => new Error('Only a method writes documents')

export const mirrorEngine: Engine = {
  find(of, selector, options, frozen) {
    track(of.name, selector)
    const found = arranged(matching(of.name, selector), options)
    return frozen ? found : found.map(copy)
  },
  count(of, selector) {
    track(of.name, selector)
    return matching(of.name, selector).length
  },
  put(of, document, before) {
    if (!before && mirrorOf(of.name).visible.has(document._id)) throw new Failure(409, 'common.alreadyExists')
    if (!before) trial?.added.add(document._id)
    write(of, document._id, before && !of.local ? difference(document, before) : document)
  },
  remove(of, document) {
    write(of, document._id, undefined)
  },
  transact: body => body(),
  within: body => body(),
  observe(of, selector, options, watcher) {
    return options.limit || options.skip || options.sort
      ? observePage(of, selector, options, watcher)
      : observeAll(of, selector, options, watcher)
  },
}

export const startMirror = (): void => setEngine(mirrorEngine)

function write(of: AnyCollection, id: string, change: Partial<Document> | undefined): void {
  if (of.local) {
    mirrorOf(of.name).isOwn = true
    return setSent(of.name, id, () => change && (copy(change) as Document))
  }
  if (!trial) throw fixed()
  let written = trial.written.get(of.name)
  if (!written) trial.written.set(of.name, (written = new Map<string, Partial<Document> | undefined>()))
  written.set(id, change && { ...written.get(id), ...copy(change) })
  show(of.name, id)
}

/** The top-level fields in which a document differs; undefined stands for one that is gone. */
function difference(document: Document, before: Document): Partial<Document> {
  const changed: Partial<Document> = { _id: document._id }
  for (const key of new Set([...Object.keys(document), ...Object.keys(before)]))
    if (!same(document[key], before[key])) changed[key] = document[key]
  return changed
}

function observeAll(of: AnyCollection, selector: Selector, { fields }: Options, watcher: Watcher): () => void {
  const matches = matcher(selector)
  const given = (document: Document) => of.dress([copy(fields ? project(document, fields) : document)])[0]!
  const question: Question = {
    matches,
    equality: equalityOf(selector),
    isOver: () => false,
    told(before, after) {
      const was = before && matches(before)
      const is = after && matches(after)
      if (was && is) watcher.changed?.(given(after), given(before))
      else if (is) watcher.added?.(given(after))
      else if (was) watcher.removed?.(given(before))
    },
  }
  mirrorOf(of.name).questions.add(question)
  for (const document of matching(of.name, selector)) watcher.added?.(given(document))
  return () => void mirrorOf(of.name).questions.delete(question)
}

/** A page of a sorted list: what enters and leaves it can't be told from one document. */
function observePage(of: AnyCollection, selector: Selector, options: Options, watcher: Watcher): () => void {
  const read = () => new Map(arranged(matching(of.name, selector), options).map(d => [d._id, d]))
  const given = (document: Document) => of.dress([copy(document)])[0]!
  let held = read()
  held.forEach(document => watcher.added?.(given(document)))
  const question: Question = {
    matches: matcher(selector),
    equality: equalityOf(selector),
    isOver: () => false,
    told() {
      const now = read()
      for (const [id, document] of held) if (!now.has(id)) watcher.removed?.(given(document))
      for (const [id, document] of now) {
        const before = held.get(id)
        if (!before) watcher.added?.(given(document))
        else if (before !== document && !same(before, document)) watcher.changed?.(given(document), given(before))
      }
      held = now
    },
  }
  mirrorOf(of.name).questions.add(question)
  return () => void mirrorOf(of.name).questions.delete(question)
}
