import { Failure } from '../methods/failure.ts'
import { newId } from '../rights/caller.ts'
import type { AnyRecord, Doc, Input } from '../schema/schema.ts'
import { theEngine, type Watcher } from './engine.ts'
import { modify } from './modify.ts'
import { copy } from './selector.ts'
import type { Document, Modifier, Options, Selector } from './types.ts'

export interface CollectionOptions<D, H, F> {
  /** Paths that are asked for often; several joined by "," make one index. */
  indexes?: readonly string[]
  /** Top-level fields with ids of other documents, also in lists, by which a few among very many are looked for. */
  references?: readonly string[]
  /** Functions that every document carries. */
  helpers?: H & ThisType<D & H>
  /** The collection's own questions, such as findByIds(ids). */
  finders?: F & ThisType<Collection<D & H> & F>
  /**
   * A farm has more of it with each year, and whoever reads it asks for a part. Of all else it may have only so much that all
   * of it can be read at once, see `countGrowth`.
   */
  grows?: boolean
  /** Lives in the browser alone. */
  local?: boolean
  /** Top-level fields that never leave the server. */
  hidden?: readonly string[]
}

/** An id or a query. Undefined is an id that is missing, and finds nothing. */
type Asked = string | Selector | undefined
type Before<D> = { insert(draft: D): void; update(draft: D, before: D): void; remove(document: D): void }
type After<D> = { insert(document: D): void; update(document: D, before: D): void; remove(document: D): void }
type Hooks<T> = { [K in keyof T]: T[K][] }

const everyCollection = new Map<string, AnyCollection>()
export const collections: ReadonlyMap<string, AnyCollection> = everyCollection

export class Cursor<D> {
  readonly collection: AnyCollection
  readonly selector: Selector
  readonly options: Options

  constructor(collection: AnyCollection, selector: Selector, options: Options) {
    this.collection = collection
    this.selector = selector
    this.options = options
  }

  fetch(): D[] {
    return this.collection.dress(theEngine().find(this.collection, this.selector, this.options, false)) as D[]
  }

  /** The engine's own documents, not to be changed: for maps and long lists. */
  frozen(): readonly Readonly<D>[] {
    return theEngine().find(this.collection, this.selector, this.options, true) as D[]
  }

  map<R>(use: (document: D) => R): R[] {
    return this.fetch().map(use)
  }

  /** Skip and limit don't count. */
  count(): number {
    return theEngine().count(this.collection, this.selector)
  }

  observe(watcher: Watcher<D>): () => void {
    return theEngine().observe(this.collection, this.selector, this.options, watcher as Watcher)
  }
}

export class Collection<D, Given = Partial<D>> {
  readonly name: string
  schema: AnyRecord
  readonly indexes: readonly string[]
  readonly references: readonly string[]
  readonly grows: boolean
  readonly local: boolean
  readonly hidden: readonly string[]
  readonly before: Hooks<Before<D>> = { insert: [], update: [], remove: [] }
  readonly after: Hooks<After<D>> = { insert: [], update: [], remove: [] }
  private readonly helpers: object | undefined

  constructor(name: string, schema: AnyRecord, options: CollectionOptions<D, unknown, unknown>) {
    this.name = name
    this.schema = schema
    this.indexes = options.indexes ?? []
    this.references = options.references ?? []
    this.grows = options.grows ?? false
    this.local = options.local ?? false
    this.hidden = options.hidden ?? []
    this.helpers = options.helpers
  }

  find(...question: [asked?: Asked, options?: Options]): Cursor<D> {
    const [asked, options = {}] = question
    return new Cursor<D>(this as unknown as AnyCollection, question.length ? selectorOf(asked) : {}, options)
  }

  findOne(...question: [asked?: Asked, options?: Options]): D | undefined {
    const [asked, options] = question
    return this.find(question.length ? asked : {}, { ...options, limit: 1 }).fetch()[0]
  }

  /** The different values of a field, lists taken apart. */
  distinct(path: string, asked: Asked = {}): unknown[] {
    const values = this.find(asked, { fields: { [path]: 1 } })
      .frozen()
      .flatMap(document => valuesAt(document, path))
    return [...new Set(values.filter(value => value !== undefined))]
  }

  insert(given: Given): string {
    return this.writeNew(given as object, true)
  }

  update(asked: Asked, change: Modifier, options: { multi?: boolean; upsert?: boolean } = {}): number {
    return this.write(asked, change, options, true).length
  }

  /**
   * An update that must meet something: whoever changes what is gone, ended or another farm's is told so. Gives how many
   * documents were changed.
   */
  change(asked: Asked, change: Modifier, options: { multi?: boolean } = {}): number {
    const changed = this.update(asked, change, options)
    if (!changed) throw new Failure(404, 'common.notFound')
    return changed
  }

  /** Changes the first match and gives its new version. */
  findAndModify(
    asked: Asked,
    change: Modifier,
    options: { upsert?: boolean; sort?: Options['sort'] } = {},
  ): D | undefined {
    return this.write(asked, change, options, true)[0]
  }

  remove(asked: Asked): number {
    return theEngine().transact(() => {
      const documents = this.find(asked).fetch()
      for (const document of documents) {
        this.before.remove.forEach(hook => hook(document))
        theEngine().remove(this as unknown as AnyCollection, document as Document)
        this.after.remove.forEach(hook => hook(document))
      }
      return documents.length
    })
  }

  /** Writes that run none of the hooks. */
  readonly direct = {
    insert: (given: Given): string => this.writeNew(given as object, false),
    update: (asked: Asked, change: Modifier, options: { multi?: boolean; upsert?: boolean } = {}): number =>
      this.write(asked, change, options, false).length,
  }

  /** Gives documents the functions that this collection's carry. */
  dress(documents: Document[]): Document[] {
    if (this.helpers) for (const document of documents) Object.setPrototypeOf(document, this.helpers)
    return documents
  }

  private writeNew(given: object, withHooks: boolean): string {
    const hooks = withHooks && this.before.insert.length + this.after.insert.length > 0
    // a single write stands or falls by itself
    return theEngine()[hooks ? 'transact' : 'within'](() => {
      const draft = { ...copy(given), _id: (given as Partial<Document>)._id ?? newId() } as D & Document
      this.stamp(draft)
      if (withHooks) this.before.insert.forEach(hook => hook(draft))
      const document = this.schema.clean(draft, { insert: true }) as D & Document
      document._id = draft._id
      theEngine().put(this as unknown as AnyCollection, document, undefined)
      if (withHooks) this.after.insert.forEach(hook => hook(document))
      return document._id
    })
  }

  /** Whose document it is, and since when. Nobody's would be found by nobody. */
  private stamp(draft: Record<string, unknown>): void {
    for (const [name, { rules }] of Object.entries(this.schema.fields)) {
      if (!rules.onInsert || draft[name] !== undefined) continue
      const value = rules.onInsert()
      if (value !== undefined) draft[name] = value
      else if (!rules.optional) throw new Error(`${this.name}: a new document needs ${name}, and nobody is signed in`)
    }
  }

  private write(
    asked: Asked,
    change: Modifier,
    options: { multi?: boolean; upsert?: boolean; sort?: Options['sort'] },
    withHooks: boolean,
  ): D[] {
    return theEngine().transact(() => {
      const found = this.find(asked, {
        ...(options.sort && { sort: options.sort }),
        ...(!options.multi && { limit: 1 }),
      })
      const documents = found.fetch() as (D & Document)[]
      if (!documents.length && options.upsert) {
        const id = this.writeNew(modify(plainEqualities(selectorOf(asked)) as Document, change), withHooks)
        return [this.findOne(id) as D]
      }
      return documents.map(before => {
        const draft = modify(before, change) as D & Document
        if (withHooks) this.before.update.forEach(hook => hook(draft, before))
        const after = this.schema.clean(draft) as D & Document
        after._id = before._id
        theEngine().put(this as unknown as AnyCollection, after, before)
        this.dress([after])
        if (withHooks) this.after.update.forEach(hook => hook(after, before))
        return after
      })
    })
  }
}

export type AnyCollection = Collection<Document>

/** What a collection holds: `DocumentOf<typeof Fields>`. */
export type DocumentOf<C extends { findOne(): unknown }> = NonNullable<ReturnType<C['findOne']>>

/** Declares a collection once for both sides; see `CollectionOptions` for what it may carry. */
export function collection<const S extends AnyRecord, H = unknown, F = unknown>(
  name: string,
  schema: S,
  options: CollectionOptions<Doc<S> & { _id: string }, H, F> = {},
): Collection<Doc<S> & { _id: string } & H, Input<S>> & F {
  if (everyCollection.has(name)) throw new Error(`There are two collections named ${name}`)
  const made = new Collection<Doc<S> & { _id: string }>(name, schema, options)
  everyCollection.set(name, made)
  return Object.assign(made, options.finders) as unknown as Collection<Doc<S> & { _id: string } & H, Input<S>> & F
}

const selectorOf = (asked: Asked): Selector => (typeof asked === 'object' ? asked : { _id: asked ?? { $in: [] } })

/** What an upsert takes over from its query. */
function plainEqualities(selector: Selector): Record<string, unknown> {
  const plain = Object.entries(selector).filter(([key, value]) => {
    const operators = typeof value === 'object' && value !== null && Object.keys(value).some(k => k.startsWith('$'))
    return !key.startsWith('$') && !key.includes('.') && !operators
  })
  return Object.fromEntries(plain)
}

/** Those of all entries where the path leads through lists. */
export const valuesAt = (document: object, path: string): unknown[] =>
  path.split('.').reduce<unknown[]>(steps, [document])

function steps(values: unknown[], step: string): unknown[] {
  return values
    .flatMap(value => (Array.isArray(value) ? (value as unknown[]) : [value]))
    .map(value => (value as Record<string, unknown> | null | undefined)?.[step])
    .flatMap(value => (Array.isArray(value) ? (value as unknown[]) : [value]))
}
