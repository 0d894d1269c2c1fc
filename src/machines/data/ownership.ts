import { owned, type Selector } from '../../platform/data.ts'

/** Machines and implements that the farm still has. */
export const notDeleted: Selector = { deleted: { $in: [null, false] } }

/** The caller's own of these ids, unless it was removed. */
export const ownedNotDeleted = (ids: string | readonly string[]): Selector => ({ $and: [owned(ids), notDeleted] })
