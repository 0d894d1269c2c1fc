import { callersFarm, callersPlace } from '../../accounts/server/throttle.ts'
import { settled } from '../../documents/server/engine.ts'
import type { Change, Document } from '../../documents/types.ts'
import { candidates, type LiveQuery, readIds, turns } from './queries.ts'
import { stepsOf } from './steps.ts'
import { AT_ONCE, isLate, later } from './turns.ts'
import type { Viewer } from './viewer.ts'

/** So many are read anew at once, however long each takes among all that a large farm has. */
const PAGES_AT_ONCE = 4

/** Pages that have to be read anew, with what has come; without it where something has left or moved as well. */
const moved = new Map<LiveQuery, string[] | undefined>()

/** Tells everybody whom the committed changes of a call concern. */
export function announce(changes: readonly Change[]): void {
  const pages = new Set<LiveQuery>()
  for (const change of changes) announceOne(change, pages, changes.length > AT_ONCE)
  turnPages(pages, PAGES_AT_ONCE)
}

/** One person may have hundreds open. Until its turn comes, a page stays as its viewers know it. */
function turnPages(pages: Set<LiveQuery>, atOnce: number): void {
  for (const query of pages) {
    if (atOnce-- <= 0 && isLate()) return later(() => settled(() => turnPages(pages, 1)), callersFarm(), callersPlace())
    pages.delete(query)
    // a later change may have had it turned, and its last viewer may have left
    if (moved.has(query) && query.viewers.size) turnPage(query, moved.get(query))
    moved.delete(query)
  }
}

function announceOne({ collection, id, before, after }: Change, pages: Set<LiveQuery>, isOfMany: boolean): void {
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
    const document: Document | undefined = collection.find(id).frozen()[0]
    // it was removed in the same commit, and that will be told next
    if (!document) continue
    const before = new Map([...query.viewers].map(viewer => [viewer, viewer.seenBy(document, collection.name)]))
    if (!page.delete(id)) page.add(id)
    const stepFor = stepsOf(collection.name, id)
    for (const [viewer, was] of before) {
      const text = stepFor([document, was], [document, viewer.seenBy(document, collection.name)])
      if (text) viewer.send(text)
    }
  }
}
