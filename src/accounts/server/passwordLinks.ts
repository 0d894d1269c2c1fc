/*
 * Resolves a password link to the account behind it, for the page that opens from it. The handler
 * looks up the token and has namingFarm say who put that person into a farm; the mails ask the
 * same function with a stricter `tells`.
 */
import { hasProvedAddress, isNamedByOthers } from '../../platform/data.ts'
import { accountOfLink, answer, plainName, settings } from '../../platform/server.ts'
import { Companies } from '../data/companies.ts'
import { type NamingFarm, readPasswordLink } from '../data/invitations.ts'
import { userEmailByUser } from '../data/userNames.ts'
import { type User, Users } from '../data/users.ts'

/** Whose farm has named somebody who may never have heard of it. `tells` says of which founder's he reads the name. */
export function namingFarm(userId: string, tells: (founder: User | undefined) => boolean): NamingFarm | undefined {
  const person = Users.findOne(userId)
  if (!isNamedByOthers(person)) return undefined
  const founder = Users.findOne(person?.companyOwnerId)
  // `tells` is asked about the founder, not the farm. When it says no, the founder's address is
  // still returned and only the name is missing.
  const name = tells(founder) ? plainName(Companies.findUserCompany(userId)?.name) : undefined
  // Without an SMTP url no founder is marked as unproved.
  const isUnproved = !!settings.smtpUrl && !hasProvedAddress(founder)
  return { founder: userEmailByUser(founder), ...(name && { name }), ...(isUnproved && { isUnproved }) }
}

answer(readPasswordLink, token => {
  const account = accountOfLink(token)
  if (!account) return undefined
  const { userId, isNamedElsewhere, isFoundedElsewhere } = account
  const other = Users.findOne(account.signsInTo)
  return {
    email: userEmailByUser(Users.findOne(userId)),
    farm: namingFarm(userId, () => true),
    isNamedElsewhere,
    isFoundedElsewhere,
    signsInTo: other && (other.companyOwnerId ? ('otherFarm' as const) : ('ownFarm' as const)),
  }
})
