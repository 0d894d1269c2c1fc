import { areas } from '../../areas/browser/area.ts'
import { Failure } from '../../methods/failure.ts'
import type { KeptChange } from './kept.ts'

type Saved = Pick<KeptChange, 'method' | 'params' | 'written' | 'after' | 'refused' | 'others' | 'contested'>
/** Of a stored record the changed fields, with what had stood there `before`. */
type Edits = Record<string, unknown> & { _id?: string; before?: Record<string, unknown> }

/** What a form writes as a whole is corrected by saving it once more; other methods add something each time. */
const hasForm = (method: string) => areas.some(({ changes }) => changes?.[method]?.open)
const editsIn = ({ params }: Saved) => (params[0] ?? {}) as Edits
const recordOf = (change: Saved) => editsIn(change)._id

/** Whether it goes on with a record that the other was to make. */
export function buildsOn(change: Saved, other: Saved): boolean {
  const id = recordOf(change)
  const isOfForm = other.method === change.method && hasForm(change.method)
  return isOfForm && !!id && recordOf(other) !== id && !!other.written?.includes(id)
}

/** Of the saves that wait, the last one of each record that this change goes on with: what it was made on may not come to stand. */
export function savesBelow<Save extends Saved>(change: Saved, waiting: readonly Save[]): Save[] {
  const { _id, id } = editsIn(change)
  const own = new Set([_id, id].flat())
  const saves = waiting.filter(({ method }) => hasForm(method))
  // a save that waits for others may make more than its own record, as the rest of a plan: that isn't there before it either
  const isMadeBy = ({ after, written }: Save, id: unknown) =>
    !!after && own.has(id) && !!written?.includes(id as string)
  const last = [...new Set([...own, ...(change.written ?? [])])].map(id =>
    id ? saves.filter(save => recordOf(save) === id || isMadeBy(save, id)).at(-1) : undefined,
  )
  return last.filter(save => !!save)
}

/**
 * Changes by the work that they are of, the first one first: whoever corrects what still waits has one work waiting, not two.
 * What was refused is looked at one by one.
 */
export function byWork<Change extends Saved>(changes: readonly Change[]): Change[][] {
  const works: Change[][] = []
  for (const change of changes) {
    const { method, refused } = change
    const id = recordOf(change)
    const isOfSame = (other: Saved) =>
      other.method === method && !other.refused && (recordOf(other) ?? other.written?.[0]) === id
    const known = id && !refused && hasForm(method) ? works.find(work => work.some(isOfSame)) : undefined
    if (known) known.push(change)
    else works.push([change])
  }
  return works
}

const isAlong = ({ method }: Saved) => areas.some(({ changes }) => changes?.[method]?.isAlong)

/** One that was put away and taken back is one work, though both wait, and so is a sowing with its crops. */
export function countWorks(changes: readonly Saved[]): number {
  const works = changes.filter(change => !isAlong(change))
  const records = byWork(works.length ? works : changes.slice(0, 1)).map(([first]) => {
    const { _id, id } = editsIn(first!)
    return _id ?? [id].flat()[0] ?? (hasForm(first!.method) ? first!.written?.[0] : undefined) ?? first
  })
  return new Set(records).size
}

const areOfOneRecord = (first: Saved, last: Saved) =>
  first.method === last.method && !!recordOf(first) && recordOf(first) === recordOf(last) && hasForm(last.method)

/** Why a save can't stand that was made on this refused one; nothing for what is done with the record otherwise. */
export function refusedWith(save: Saved, { refused, ...first }: Saved): Failure | undefined {
  if (!refused || !areOfOneRecord(first, save)) return undefined
  const { others, contested: what } = first
  return others
    ? new Failure('common.changedMeanwhile', refused, { fields: Object.keys(others), now: others, what })
    : new Failure('link.refused', refused)
}

const isHolder = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)

/** Fields of which only the changed parts are saved: the last save doesn't know those that the first has changed. */
const savedInParts = (first: Edits, last: Edits): string[] =>
  Object.keys(first.before ?? {}).filter(field => {
    const [one, other, seen] = [first[field], last[field], last.before?.[field]]
    return isHolder(one) && isHolder(other) && !Object.keys(one).every(part => isHolder(seen) && part in seen)
  })

/**
 * Two saves of one record that were refused for the same reason, as one: the last word on each field, over what had stood there
 * first. Nothing where they aren't.
 */
export function joined(first: Saved, last: Saved): Pick<KeptChange, 'params' | 'others' | 'contested'> | undefined {
  const [one, other] = [editsIn(first), editsIn(last)]
  if (!areOfOneRecord(first, last) || first.refused !== last.refused) return undefined
  const { before = {}, opened = other.opened } = one
  const inParts = savedInParts(one, other)
  const laidOver = (below: Edits, above: Edits): Edits => ({
    ...below,
    ...above,
    ...Object.fromEntries(inParts.map(field => [field, { ...(below[field] as object), ...(above[field] as object) }])),
  })
  // what only the first had changed is nobody else's change
  const theirs = Object.entries(last.others ?? {}).filter(([path]) => !(path in before))
  return {
    params: [{ ...laidOver(one, other), before: laidOver(other.before ?? {}, before), ...(!!opened && { opened }) }],
    others: { ...Object.fromEntries(theirs), ...first.others },
    contested: [...new Set([first.contested, last.contested])].filter(Boolean).join(', ') || undefined,
  }
}
