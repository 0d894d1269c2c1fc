import { pageOptions } from '../../core/data/listRequest.ts'
import { flag, list, type Options, text, whole } from '../../platform/data.ts'

/** What a list of devices or events asks for. Some ask for all rows with 0, others with -1. */
export const pageRequest = () => ({
  page: whole().min(0).default(1),
  itemsPerPage: whole().min(-1).max(10_000).default(0),
  sortBy: list(text().max(100)).max(5).optional(),
  sortDesc: list(flag()).max(5).optional(),
})
type PageRequest = { page?: number; itemsPerPage?: number; sortBy?: string[]; sortDesc?: boolean[] }

/** `sortable` are the fields that may be sorted by. */
export function pageOf(
  { page = 1, itemsPerPage = 0, sortBy, sortDesc }: PageRequest,
  sortable: readonly string[],
): Options {
  const sorted = sortBy?.[0] && sortable.includes(sortBy[0]) ? { sortBy, sortDesc: sortDesc ?? [] } : {}
  return pageOptions({ page: Math.max(1, page), itemsPerPage: Math.max(0, itemsPerPage), ...sorted })
}
