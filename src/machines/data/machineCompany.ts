import { findColleague } from '../../accounts/data/colleagues.ts'
import { currentCaller, Failure, owned, t } from '../../platform/data.ts'
import { MImplements } from './implementRecords.ts'
import type { Machine } from './machineRecords.ts'

type Company = { [F in 'default_driver_id' | 'default_implement_id' | 'm_implements']?: Machine[F] | null }

const implementsOf = ({ default_implement_id, m_implements }: Company = {}): string[] =>
  [default_implement_id, ...(m_implements ?? []).map(({ implement_id }) => implement_id)].filter(id => !!id) as string[]

/**
 * Refuses a driver or an implement that is not of the farm. Whoever was named before may have left since, and stays as he
 * is.
 */
export function mustBeOurs(given: Company, stored?: Company): void {
  const driver = given.default_driver_id
  const isKnown = !driver || driver === stored?.default_driver_id || driver === currentCaller().userId
  if (!isKnown && !findColleague(driver)) throw new Failure('machines.driver.unknown', t('machines.driver.unknown'))

  const named = new Set(implementsOf(stored))
  const isMissing = implementsOf(given).some(id => !named.has(id) && !MImplements.findOne(owned(id)))
  if (isMissing) throw new Failure('machines.implement.unknown', t('machines.implement.unknown'))
}
