import { currentCaller, securityQueryWrapper, type Selector } from '../../platform/data.ts'
import { Fields } from './fieldRecords.ts'

/**
 * Leaves out what hangs on archived land alone, and with `since` also what hangs on land that had ended by then. `by`
 * says where a record names its field, as for `hangsOnField`. What hangs on no field, or on a kept one too, stays.
 */
export function onKeptLand(
  by: string,
  { since, userId = currentCaller().userId }: { since?: Date; userId?: string } = {},
): Selector {
  const gone = { $or: [{ archived: { $ne: null } }, ...(since ? [{ valid_to: { $lt: since } }] : [])] }
  const ids = Fields.find(securityQueryWrapper(gone, userId), { fields: { _id: 1 } })
    .frozen()
    .map(field => field._id)
  if (!ids.length) return {}
  const dot = by.lastIndexOf('.')
  if (dot < 0) return { [by]: { $nin: ids } }
  const kept = { [by.slice(0, dot)]: { $elemMatch: { [by.slice(dot + 1)]: { $nin: ids } } } }
  return { $or: [kept, { [by]: null }] }
}
