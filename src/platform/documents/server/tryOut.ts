import type { AnyCollection } from '../collection.ts'
import { setEngine, theEngine } from '../engine.ts'
import { arranged, copy, matcher } from '../selector.ts'
import type { Document, Options, Selector } from '../types.ts'

/**
 * Tells what would come of changes. They are laid over what is stored, and nothing is written, so that a reader's thread may try them, too.
 * Hooks run as they would, and a part that fails isn't undone by itself. Nobody else is answered meanwhile: what is tried doesn't wait.
 */
export function tryOut<R>(change: () => R): R {
  const stored = theEngine()
  /** Nothing stands for a document that was removed. */
  const layers = new Map<AnyCollection, Map<string, Document | undefined>>()
  const write = (of: AnyCollection, _id: string, document: Document | undefined) => {
    if (!layers.has(of)) layers.set(of, new Map())
    layers.get(of)!.set(_id, document)
  }
  const find = (of: AnyCollection, selector: Selector, options: Options, frozen: boolean) => {
    const layer = layers.get(of)
    if (!layer) return stored.find(of, selector, options, frozen)
    const others = stored.find(of, selector, {}, frozen).filter(({ _id }) => !layer.has(_id))
    const matches = matcher(selector)
    const written = [...layer.values()].filter(document => document && matches(document)) as Document[]
    return arranged([...others, ...(frozen ? written : written.map(copy))], options)
  }
  setEngine({
    find,
    count: (of, selector) => find(of, selector, {}, true).length,
    put: (of, document) => write(of, document._id, document),
    remove: (of, { _id }) => write(of, _id, undefined),
    transact: body => body(),
    within: body => body(),
    observe: (...asked) => stored.observe(...asked),
  })
  try {
    return change()
  } finally {
    setEngine(stored)
  }
}
