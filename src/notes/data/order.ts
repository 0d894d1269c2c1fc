import { record, text } from '../../platform/data.ts'

interface Placed {
  _id: string
  position?: number | undefined
}

/** Beside which of the cards that he saw somebody has put one: below the first, or above the second. */
export const Beside = record({ after: text().optional(), before: text().optional() })
export type Beside = { after?: string | null | undefined; before?: string | null | undefined }

/** With what was moved among the others. Those that a filter hid keep their places; beside nothing is the end. */
export function placed<T extends Placed>(others: readonly T[], moved: T, { after, before }: Beside): T[] {
  const place = (id: string | null | undefined) => others.findIndex(({ _id }) => _id === id)
  const [above, below] = [place(after), place(before)]
  const at = above >= 0 ? above + 1 : below >= 0 ? below : others.length
  return [...others.slice(0, at), moved, ...others.slice(at)]
}

/** Numbers them from 1, and writes those whose number is another now. */
export function renumber(ordered: readonly Placed[], write: (id: string, position: number) => unknown): void {
  ordered.forEach(({ _id, position }, i) => {
    if (position !== i + 1) write(_id, i + 1)
  })
}
