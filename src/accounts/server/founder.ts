import { currentCaller, Failure, userIsCompanyAdmin } from '../../platform/data.ts'
import { cameThrough } from '../../platform/server.ts'
import { isFounder } from '../data/companies.ts'
import { Users } from '../data/users.ts'

/**
 * The founder alone gives up the rule over his farm, and from no account that somebody else has entered: an administrator
 * whom he has invited would be left with it.
 */
Users.before.update.push((user, before) => {
  const { userId } = currentCaller()
  if (!userId || !userIsCompanyAdmin(before) || userIsCompanyAdmin(user) || !isFounder(before)) return
  if (userId !== before._id || cameThrough().length) throw new Failure(601, 'accounts.roles.founderStays')
})
