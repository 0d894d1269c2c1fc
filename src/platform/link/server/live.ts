import { AsyncResource } from 'node:async_hooks'
import { callersFarm, callersPlace } from '../../accounts/server/throttle.ts'
import { settled } from '../../documents/server/engine.ts'
import type { Change, Document } from '../../documents/types.ts'
import { addUnder } from '../../lists/lists.ts'
import type { Caller } from '../../rights/caller.ts'
import { candidates, type LiveQuery, readIds, turns } from './queries.ts'
import { stepsOf } from './steps.ts'
import { AT_ONCE, isLate, later } from './turns.ts'
import { noteUntold, takeUntold, type Untold } from './untold.ts'
import type { Viewer } from './viewer.ts'

/** Pages that have to be read anew, with what has come; without it where something has left or moved as well. */
const moved = new Map<LiveQuery, string[] | undefined>()

type Teller = object | string | undefined
/** By who has made them: changes that others are still being told of, and what waits until they have been. */
const lines = new Map<Teller, (() => unknown)[]>()
/** What a piece of work in a line gives that has to go on later. */
const UNFINISHED = Symbol()

/** All links of a person share one line, so that he is answered in order. */
const tellerOf = (by: Caller | undefined): Teller => by?.userId ?? by

/** Tells everybody whom the committed changes of a call concern. Where they are very many, others have their turn meanwhile. */
export function announce(changes: readonly Change[], by?: Caller): void {
  const pages = new Set<LiveQuery>()
  for (const change of changes) noteUntold({ ...change, pages, isOfMany: changes.length > AT_ONCE })
  const telling = tell(changes, pages)
  const teller = tellerOf(by)
  const isFirst = !lines.has(teller)
  addUnder(lines, teller, () => !telling.next().done && UNFINISHED)
  // a page may show already what another call of this commit has changed, and that has to be noted first
  if (isFirst) settled(() => goOn(teller))
}

/** Does the work once others have been told of all that somebody has changed: his page shows it before he is answered. */
export function whenTold(by: Caller | undefined, work: () => void): void {
  const line = lines.get(tellerOf(by))
  if (line) line.push(AsyncResource.bind(work))
  else work()
}

export const isTelling = (by: Caller): boolean => lines.has(tellerOf(by))

function goOnLater(teller: Teller): void {
  later(() => settled(() => goOn(teller)), callersFarm(), callersPlace())
}

function goOn(teller: Teller): void {
  const line = lines.get(teller)!
  while (line[0]) {
    try {
      if (line[0]() === UNFINISHED) return goOnLater(teller)
    } catch (error) {
      // whoever is next must not wait for ever
      console.error(error)
    }
    line.shift()
  }
  lines.delete(teller)
}

/** Stops whenever others should have their turn. */
function* tell(changes: readonly Change[], pages: Set<LiveQuery>): Generator<void, void> {
  let count = 0
  for (const { collection, id } of changes) {
    if (++count > AT_ONCE && isLate()) yield
    tellOf(collection, id)
  }
  // one person may have hundreds open, and each is looked for among all that a large farm has
  for (const query of pages) {
    if (isLate()) yield
    const come = moved.get(query)
    // a later change may have had it turned, and its last viewer may have left
    if (moved.delete(query) && query.viewers.size) turnPage(query, come)
  }
}

/** Whoever is about to send a document tells first what has become of it. */
export function tellOf(collection: string, id: string): void {
  takeUntold(collection, id).forEach(tellOne)
}

function tellOne({ collection, id, before, after, pages, isOfMany }: Untold): void {
  const touched = new Map<Viewer, { was: LiveQuery[]; is: LiveQuery[] }>()
  for (const query of candidates(collection, before, after)) {
    const { page } = query
    const onPage = page?.has(id) ?? true
    // to read a page anew takes less than to ask of each of very many whether it comes there
    if (!onPage && isOfMany) {
      moved.set(query, undefined)
      pages.add(query)
      continue
    }
    const matched = before !== undefined && query.matches(before)
    const matches = after !== undefined && query.matches(after)
    if (!matched && !matches) continue
    if (page && (matched !== matches || turns(query, before!, after!))) {
      const come = moved.has(query) ? moved.get(query) : []
      come?.push(id)
      moved.set(query, matched ? undefined : come)
      pages.add(query)
    }
    // who may follow it on another page is told of that when the page is turned
    if (!matches) page?.delete(id)
    for (const viewer of query.viewers) {
      const seen = viewer.settle(query, id)
      let views = touched.get(viewer)
      if (!views) touched.set(viewer, (views = { was: [], is: [] }))
      if (matched && onPage && seen.before) views.was.push(query)
      if (matches && onPage && seen.after) views.is.push(query)
    }
  }
  const stepFor = stepsOf(collection, id)
  for (const [viewer, { was, is }] of touched) {
    const text = stepFor([before, was], [after, is])
    if (text) viewer.send(text)
  }
}

/** Where a query has a limit, changes may push documents out or let others in. */
function turnPage(query: LiveQuery, come: string[] | undefined): void {
  const page = query.page!
  const { collection, options } = query
  // what comes to a first page pushes out its last: nobody else need be looked for among all that the farm has
  const isAmong = come && !options.skip && come.length <= options.limit!
  const now = new Set(readIds(isAmong ? { ...query, selector: { _id: { $in: [...page, ...come] } } } : query))
  for (const id of [...page].filter(id => !now.has(id)).concat([...now].filter(id => !page.has(id)))) {
    tellOf(collection.name, id)
    const document: Document | undefined = collection.find(id).frozen()[0]
    // it was removed in the same commit, and that will be told next
    if (!document || page.has(id) === now.has(id)) continue
    const before = new Map([...query.viewers].map(viewer => [viewer, viewer.seenBy(document, collection.name)]))
    if (!page.delete(id)) page.add(id)
    const stepFor = stepsOf(collection.name, id)
    for (const [viewer, was] of before) {
      const text = stepFor([document, was], [document, viewer.seenBy(document, collection.name)])
      if (text) viewer.send(text)
    }
  }
}
