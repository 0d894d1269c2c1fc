import type { Doc, Options } from '../../platform/data.ts'
import type { PaginationSchema } from './schemas/defs.ts'

/** The page that a list asks for. Of several keys to sort by only the first counts. */
export function pageOptions({ page, itemsPerPage, sortBy, sortDesc }: Doc<typeof PaginationSchema>): Options {
  const options: Options = {}
  if (page > 0) options.skip = itemsPerPage * (page - 1)
  if (itemsPerPage > 0) options.limit = itemsPerPage
  if (sortBy?.[0] && sortDesc?.length) options.sort = { [sortBy[0]]: sortDesc[0] ? -1 : 1 }
  return options
}
