import type { Cursor } from '../../documents/collection.ts'
import { settled } from '../../documents/server/engine.ts'
import type { Document } from '../../documents/types.ts'
import { outside } from './context.ts'
import { holds, join, leave, type LiveQuery, queryFor, readIds } from './queries.ts'
import { tellOf } from './live.ts'
import { stepsOf } from './steps.ts'
import { AT_ONCE, isLate } from './turns.ts'
import { knownOtherwise } from './untold.ts'

interface Line {
  send(text: string): void
  /** It has more to carry than it takes at the moment. */
  isFull(): boolean
  /** Goes on when its turn comes, and the line takes more. */
  later(work: () => void): void
}

interface Followed {
  /** How many subscriptions ask for it. With none left its documents are being taken back. */
  uses: number
  /** Documents that still have to be sent, or still have to be taken back. */
  rest: Set<string>
}

/** What one connection sees of the store. */
export class Viewer {
  private readonly line: Line
  private readonly followed = new Map<LiveQuery, Followed>()
  private arrivals: { queries: readonly LiveQuery[]; arrived: () => void }[] = []
  private going = false
  private closed = false

  constructor(line: Line) {
    this.line = line
  }

  send(text: string): void {
    this.line.send(text)
  }

  /**
   * Follows these cursors in place of former queries. The difference goes out in portions, so that a large answer lets
   * others in between; `arrived` is called after the last one.
   */
  follow(
    cursors: readonly Cursor<unknown>[],
    former: readonly LiveQuery[] = [],
    arrived: () => void = () => {},
  ): LiveQuery[] {
    if (this.closed) return []
    const queries: LiveQuery[] = []
    try {
      for (const cursor of cursors) {
        const query = queryFor(cursor)
        this.use(query)
        queries.push(query)
      }
    } catch (error) {
      queries.forEach(query => this.drop(query))
      throw error
    }
    former.forEach(query => this.drop(query))
    this.arrivals.push({ queries, arrived })
    this.proceed()
    return queries
  }

  close(): void {
    this.closed = true
    for (const query of this.followed.keys()) leave(query, this)
    this.followed.clear()
    this.arrivals = []
  }

  /** Queries by which this document can be seen: of those that show the same fields, one is enough. */
  seenBy(document: Document, collection: string): LiveQuery[] {
    const seen = new Map<string, LiveQuery>()
    for (const [query, { uses, rest }] of this.followed) {
      if (query.collection.name !== collection || seen.has(query.shape)) continue
      if (uses > 0 !== rest.has(document._id) && holds(query, document)) seen.set(query.shape, query)
    }
    return [...seen.values()]
  }

  /** A change has made up for what the query still had to do with the document. Says what is seen before and after it. */
  settle(query: LiveQuery, id: string): { before: boolean; after: boolean } {
    const { uses, rest } = this.followed.get(query)!
    const open = rest.delete(id)
    return { before: uses > 0 !== open, after: uses > 0 }
  }

  private use(query: LiveQuery): void {
    const known = this.followed.get(query)
    if (known?.uses) {
      known.uses++
      return
    }
    const rest = this.others(query, known)
    this.followed.set(query, { uses: 1, rest })
    join(query, this)
  }

  private drop(query: LiveQuery): void {
    const known = this.followed.get(query)!
    if (--known.uses === 0) known.rest = this.others(query, known)
  }

  /** What was sent is what must be taken back, and the other way round. */
  private others(query: LiveQuery, known: Followed | undefined): Set<string> {
    const rest = new Set(query.page ?? readIds(query))
    if (!query.page)
      for (const document of knownOtherwise(query.collection.name)) if (query.matches(document)) rest.add(document._id)
    for (const id of known?.rest ?? []) rest.delete(id)
    return rest
  }

  /** Whatever is asked meanwhile joins the work that goes on: many questions have no more turns than one. */
  private proceed(when: (work: () => void) => void = work => work()): void {
    if (this.going) return
    this.going = true
    when(() =>
      settled(() => {
        this.going = false
        outside(() => this.work())
      }),
    )
  }

  private work(): void {
    let count = 0
    for (const [query, followed] of this.inOrder()) {
      for (const id of followed.rest) {
        if (this.line.isFull() || (++count > AT_ONCE && isLate())) return this.pause()
        this.turnTo(query.collection, id)
      }
      if (followed.uses) continue
      this.followed.delete(query)
      leave(query, this)
    }
    this.tellArrivals()
  }

  /** What somebody may no longer see goes first, and small answers don't wait for large ones. */
  private inOrder(): [LiveQuery, Followed][] {
    const open = [...this.followed].filter(([, { uses, rest }]) => rest.size || !uses)
    return open.sort(([, a], [, b]) => Math.min(a.uses, 1) - Math.min(b.uses, 1) || a.rest.size - b.rest.size)
  }

  private turnTo(collection: LiveQuery['collection'], id: string): void {
    tellOf(collection.name, id)
    const document = collection.find(id).frozen()[0]
    const before = document && this.seenBy(document, collection.name)
    for (const [query, { rest }] of this.followed) if (query.collection === collection) rest.delete(id)
    if (!document || !before) return
    const text = stepsOf(collection.name, id)([document, before], [document, this.seenBy(document, collection.name)])
    if (text) this.send(text)
  }

  private tellArrivals(): void {
    const open = this.arrivals.filter(({ queries }) => queries.some(query => this.followed.get(query)?.rest.size))
    const done = this.arrivals.filter(arrival => !open.includes(arrival))
    this.arrivals = open
    for (const { arrived } of done) arrived()
  }

  private pause(): void {
    this.tellArrivals()
    this.proceed(work => this.line.later(work))
  }
}
