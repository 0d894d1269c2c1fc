import type { Change, Document } from '../../documents/types.ts'
import { candidates, type LiveQuery, readIds, turns } from './queries.ts'
import { stepsOf } from './steps.ts'
import type { Viewer } from './viewer.ts'

/** Tells everybody whom the committed changes of a call concern. */
export function announce(changes: readonly Change[]): void {
  const moved = new Set<LiveQuery>()
  for (const change of changes) announceOne(change, moved)
  for (const query of moved) turnPage(query)
}

function announceOne({ collection, id, before, after }: Change, moved: Set<LiveQuery>): void {
  const touched = new Map<Viewer, { was: LiveQuery[]; is: LiveQuery[] }>()
  for (const query of candidates(collection, before, after)) {
    const matched = before !== undefined && query.matches(before)
    const matches = after !== undefined && query.matches(after)
    if (!matched && !matches) continue
    const { page } = query
    if (page && (matched !== matches || turns(query, before!, after!))) moved.add(query)
    const onPage = page?.has(id) ?? true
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
function turnPage(query: LiveQuery): void {
  const page = query.page!
  const now = new Set(readIds(query))
  const { collection } = query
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
