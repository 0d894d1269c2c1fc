import { areas } from '../../areas/browser/area.ts'
import type { KeptChange } from './kept.ts'

type Saved = Pick<KeptChange, 'method' | 'params' | 'written' | 'refused'>

/** What a form writes as a whole is corrected by saving it once more; other methods add something each time. */
const hasForm = (method: string) => areas.some(({ changes }) => changes?.[method]?.open)
const recordOf = ({ params }: Saved) => (params[0] as { _id?: string } | null | undefined)?._id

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
