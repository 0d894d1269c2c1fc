import { userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { SEE_MOVES } from '../data/permissions.ts'

const MONEY = { current_price: 0, price: 0, unit_price: 0 } as const

/** Whoever writes down work reads the cards and what they hold, but not what the farm has paid and earned. */
export const seenFields = () => (SEE_MOVES.some(userIsInRoleOrIsCompanyAdmin) ? {} : { fields: MONEY })

/** The same of a card, its sums or a move that has been read already. */
export function asSeen<T extends object>(told: T): T {
  const { fields } = seenFields()
  return fields ? (Object.fromEntries(Object.entries(told).filter(([key]) => !(key in fields))) as T) : told
}
