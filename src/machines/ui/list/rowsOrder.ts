import { moved } from '../../../widgets/data/columns.ts'

interface Placed {
  _id: string
  order?: number | null | undefined
}

/** What has to be stored when a row was moved: the places of those that stand elsewhere than their records say. */
export const orderAfter = (rows: readonly Placed[], from: number, to: number): { _id: string; order: number }[] =>
  moved(rows, from, to).flatMap(({ _id, order }, place) => (order === place ? [] : [{ _id, order: place }]))
