import type { AnyCollection } from './collection.ts'
import type { Document, Options, Selector } from './types.ts'

/** What differs between the server's store and the browser's mirror. */
export interface Engine {
  /** The caller may keep and change what he gets, unless `frozen` asked for the engine's own documents. */
  find(of: AnyCollection, selector: Selector, options: Options, frozen: boolean): Document[]
  count(of: AnyCollection, selector: Selector): number
  /** Throws where the running code may not write. */
  put(of: AnyCollection, document: Document, before: Document | undefined): void
  remove(of: AnyCollection, document: Document): void
  /** All that the body writes stands or falls together. */
  transact<R>(body: () => R): R
  /** Part of what runs already, or by itself. */
  within<R>(body: () => R): R
  observe(of: AnyCollection, selector: Selector, options: Options, watcher: Watcher): () => void
}

/** Told of documents that enter, change within and leave a query; those already there arrive as added. */
export interface Watcher<D = Document> {
  added?(document: D): void
  changed?(document: D, before: D): void
  removed?(document: D): void
}

let engine: Engine | undefined

export function setEngine(chosen: Engine): void {
  engine = chosen
}

export function theEngine(): Engine {
  if (!engine) throw new Error('Documents are used before the program has started')
  return engine
}
