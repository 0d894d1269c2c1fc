/*
 * Answers calls about user records and publishes the people of the caller's farm. Most handlers
 * start from currentCaller and read or change that one record, and the fields that go out are
 * narrowed on the way.
 */
import { SEE_MACHINES } from '../../machines/data/permissions.ts'
import { currentCaller, findUser, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { answer, cameThrough, hasLostAddress, publish } from '../../platform/server.ts'
import { Users } from '../data/users.ts'
import { UsersApi } from '../data/usersApi.ts'

// The caller gets his record without its note.
answer(UsersApi.me, () => Users.findOne(currentCaller().userId, { fields: { note: 0 } }))

answer(UsersApi.updateLastLogin, () => {
  // whoever looks into the account of another isn't him
  if (cameThrough().length) return false
  // Stores the time of this login, then tells whether the account has lost its address to another.
  const me = currentCaller().userId!
  Users.update(me, { $set: { lastLoginAt: new Date() } })
  return hasLostAddress(me)
})

// The stored password is not sent back; whoever has saved nothing gets an empty object.
answer(UsersApi.getCuzkCredentials, () => {
  const { username, subjectId } = Users.findOne(currentCaller().userId)?.profile?.cuzk ?? {}
  return { ...(username && { username }), ...(subjectId && { subjectId }) }
})
answer(UsersApi.saveCuzkCredentials, ({ username, password }) => {
  // An empty password leaves the stored one in place, so the name can be changed alone.
  const changes = { 'profile.cuzk.username': username, ...(password && { 'profile.cuzk.password': password }) }
  Users.update(currentCaller().userId, { $set: changes })
})
answer(UsersApi.setUsersFirstSensorFlag, ({ user_id, usersFirstSensorFlag }) => {
  Users.update(user_id, { $set: { 'profile.sensors2new.usersFirstSensorFlag': usersFirstSensorFlag } })
})

const NAMED = { emails: 1, companyId: 1, 'profile.name': 1 } as const

/** By the number of his chip somebody is found wherever a machine has met him. */
export const chipFor = (): Record<string, 1> =>
  SEE_MACHINES.some(userIsInRoleOrIsCompanyAdmin) ? { 'profile.trackerId': 1 } : {}

// Present and former colleagues are two queries because their fields differ: only the first may
// carry the chip number.
publish(
  UsersApi.PUB.COMPANY_ALL,
  () => {
    const companyId = findUser(currentCaller().userId)?.companyId
    if (!companyId) return undefined
    return [
      Users.find({ companyId, deleted: null }, { fields: { ...NAMED, ...chipFor() } }),
      // the tracker of somebody who has left may be another's by now
      Users.find({ companyId, deleted: { $ne: null } }, { fields: { ...NAMED, deleted: 1 } }),
    ]
  },
  'as asked',
)
