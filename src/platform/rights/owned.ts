import type { Selector } from '../documents/types.ts'
import { currentCaller } from './caller.ts'
import { companyIdByUser } from './rights.ts'

const NOTHING: Selector = { _id: { $in: [] } }

/** Documents of this user and of his company; with `includeGlobal` also those shared by all. */
export function baseSecuredQuery(userId: string | undefined, includeGlobal = false): Selector {
  const shared = [null, false]
  if (!userId) return includeGlobal ? { user_id: { $in: shared } } : { ...NOTHING }
  const own = { user_id: includeGlobal ? { $in: [...shared, userId] } : userId }
  const companyId = companyIdByUser(userId)
  return companyId ? { $or: [own, { company_id: companyId }] } : own
}

/**
 * Adds the ownership condition to the query itself and returns it. The condition is joined to what the query asks,
 * so whoever asks for another's documents gets none.
 */
export function securityQueryWrapper(query: Selector, userId: string | undefined, includeGlobal = false): Selector {
  for (const [key, condition] of Object.entries(baseSecuredQuery(userId, includeGlobal))) {
    if (!Object.hasOwn(query, key)) {
      query[key] = condition
      continue
    }
    query.$and = [...((query.$and as Selector[] | undefined) ?? []), { [key]: query[key] }, { [key]: condition }]
    delete query[key]
  }
  return query
}

export function companyWiseIdQuery(ids: string | readonly string[], userId: string | undefined): Selector {
  return securityQueryWrapper({ _id: idCondition(ids) }, userId)
}

/** The caller's own document of this id, or those of these ids. */
export function owned(ids: string | readonly string[]): Selector {
  return companyWiseIdQuery(ids, currentCaller().userId)
}

/** The same, if it has not been archived. */
export const ownedAlive = (ids: string | readonly string[]): Selector => ({ $and: [owned(ids), { archived: null }] })

/** The query, narrowed to what the caller's farm owns. */
export function ownedWhere(query: Selector = {}, includeGlobal = false): Selector {
  return securityQueryWrapper({ ...query }, currentCaller().userId, includeGlobal)
}

/** An operator record in place of an id would match other documents than the one that is meant. */
function idCondition(ids: unknown): unknown {
  if (typeof ids === 'string') return ids
  if (Array.isArray(ids) && ids.every(id => typeof id === 'string')) return { $in: ids }
  return { $in: [] }
}
