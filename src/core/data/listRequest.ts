import type { Doc, Options } from '../../platform/data.ts'
import { inCzech } from './czech.ts'
import type { PaginationSchema } from './schemas/defs.ts'

/** The page that a list asks for. Of several keys to sort by only the first counts. */
export function pageOptions({ page, itemsPerPage, sortBy, sortDesc }: Doc<typeof PaginationSchema>): Options {
  const options: Options = {}
  if (page > 0) options.skip = itemsPerPage * (page - 1)
  if (itemsPerPage > 0) options.limit = itemsPerPage
  if (sortBy?.[0] && sortDesc?.length) options.sort = { [sortBy[0]]: sortDesc[0] ? -1 : 1 }
  return options
}

/** The same page of a short list that is at hand, as people sort it. One that is gone, as after a deletion, gives way to the last. */
export function pageOf<T extends object>(
  all: readonly T[],
  { page, itemsPerPage, sortBy, sortDesc }: Doc<typeof PaginationSchema>,
): { items: T[]; totalItems: number } {
  const key = sortBy?.[0] as keyof T | undefined
  const direction = sortDesc?.[0] ? -1 : 1
  const sorted = key ? [...all].sort((one, other) => direction * inOrder(one[key], other[key])) : [...all]
  const last = itemsPerPage ? Math.ceil(all.length / itemsPerPage) : 1
  const first = itemsPerPage * Math.max(0, Math.min(page, last) - 1)
  return { items: itemsPerPage ? sorted.slice(first, first + itemsPerPage) : sorted, totalItems: all.length }
}

function inOrder(one: unknown, other: unknown): number {
  if (typeof one === 'string' || typeof other === 'string') return inCzech(one as string, other as string)
  return Number(one ?? 0) - Number(other ?? 0)
}
