import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import { list, text, whole } from '../../platform/data.ts'

/** Pages 0 and 1 are both the first, and 0 or -1 entries on a page are all of them: callers and tables say it so. */
export const ListAsked = PaginationSchema.extend({
  page: whole().min(0).default(1),
  itemsPerPage: whole().min(-1).max(10_000).default(0),
})
/** Only these, among them such as are offered no more: a record that holds them still tells their names. */
export const ids = () => list(text().max(100)).optional()
export interface ListPage<T> {
  items: T[]
  serverItemsLength: number
}
