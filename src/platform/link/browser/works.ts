import { areas } from '../../areas/browser/area.ts'
import { same } from '../../documents/selector.ts'
import type { KeptChange } from './kept.ts'

type Saved = Pick<KeptChange, 'method' | 'params' | 'written' | 'refused' | 'others'>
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

const partsOf = (value: unknown) =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? Object.keys(value).sort() : []

/**
 * Two saves of one record that were refused for the same reason, as one: the last word on each field, over what had stood there
 * first. Nothing where they aren't, or where each has changed other parts of a field.
 */
export function joined(first: Saved, last: Saved): Pick<KeptChange, 'params' | 'others'> | undefined {
  const [one, other] = [editsIn(first), editsIn(last)]
  const isOfSame = first.method === last.method && !!one._id && one._id === other._id && first.refused === last.refused
  if (!isOfSame || !hasForm(last.method)) return undefined
  const { before = {}, opened = other.opened } = one
  if (Object.keys(before).some(field => field in other && !same(partsOf(one[field]), partsOf(other[field]))))
    return undefined
  // what only the first had changed is nobody else's change
  const theirs = Object.entries(last.others ?? {}).filter(([path]) => !(path in before))
  return {
    params: [{ ...one, ...other, before: { ...other.before, ...before }, ...(!!opened && { opened }) }],
    others: { ...Object.fromEntries(theirs), ...first.others },
  }
}
