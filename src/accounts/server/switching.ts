import { currentCaller, Failure, GLOBAL_ROLES, unauthorized, userIsCompanyAdmin } from '../../platform/data.ts'
import { answer, cameThrough, endEntered, makeToken, transact } from '../../platform/server.ts'
import { ColleaguesApi } from '../data/colleagues.ts'
import { getUserName } from '../data/userNames.ts'
import { type User, Users } from '../data/users.ts'

const ENTERING = ['devs', 'sales']
const isStaff = (user: User) => ENTERING.some(group => user.roles?.[GLOBAL_ROLES]?.includes(group))

/** Who may act as another: an administrator as his people, the service's own staff as its customers. */
function mayEnter(by: User, other: User): boolean {
  // whoever runs the service is entered by nobody
  if (other.roles?.[GLOBAL_ROLES]?.length) return false
  if (by.companyId && by.companyId === other.companyId && userIsCompanyAdmin(by)) return true
  return isStaff(by)
}

/** Whose rights the session has had from the start, it has in each account that it enters. */
function mayBecome(other: User | undefined): other is User {
  if (!other || other.deleted) return false
  const from = cameThrough()
  const powers = Users.find({ _id: { $in: [currentCaller().userId!, ...from] }, deleted: null }).fetch()
  return from.includes(other._id) || powers.some(power => mayEnter(power, other))
}

answer(ColleaguesApi.waysIn, remembered => {
  const back = Users.findOne(cameThrough()[0])
  const others = remembered.filter(id => id !== currentCaller().userId)
  return {
    open: others.filter(id => mayBecome(Users.findOne(id))),
    ...(back && mayBecome(back) && { back: { _id: back._id, name: getUserName(back) } }),
  }
})

/**
 * A device remembers accounts too, but what it says proves nothing: the way back is open to the very login that was
 * issued for the way in.
 */
answer(ColleaguesApi.switchUser, userId =>
  transact(() => {
    const me = currentCaller().userId!
    const from = cameThrough()
    if (!mayBecome(Users.findOne(userId))) throw unauthorized()
    const through = from.includes(userId) ? from.slice(0, from.indexOf(userId)) : [...from.filter(id => id !== me), me]
    return { token: makeToken(userId, 'login', through).token, userId }
  }),
)

/** Where he is reminded would stay as it was set by whoever has entered his account, also once that one has left the farm. */
Users.before.update.push((user, before) => {
  if (before._id !== currentCaller().userId || !cameThrough().length) return
  if ((['info_email', 'phone'] as const).some(way => (user.profile?.[way] || '') !== (before.profile?.[way] || '')))
    throw new Failure(601, 'accounts.people.remindedFromOwn')
})

/** Who may no longer enter the accounts of others does not stay in them either. */
Users.after.update.push((user, before) => {
  const hasLeft = userIsCompanyAdmin(before) && (!userIsCompanyAdmin(user) || user.companyId !== before.companyId)
  if (hasLeft || (isStaff(before) && !isStaff(user))) endEntered(user._id)
})
