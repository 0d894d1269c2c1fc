import { currentCaller, findUser } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { Users } from '../data/users.ts'
import { UsersApi } from '../data/usersApi.ts'

answer(UsersApi.me, () => Users.findOne(currentCaller().userId))

answer(UsersApi.getCuzkCredentials, () => {
  const { username, subjectId } = Users.findOne(currentCaller().userId)?.profile?.cuzk ?? {}
  return { ...(username && { username }), ...(subjectId && { subjectId }) }
})
answer(UsersApi.saveCuzkCredentials, ({ username, password }) => {
  const changes = { 'profile.cuzk.username': username, ...(password && { 'profile.cuzk.password': password }) }
  Users.update(currentCaller().userId, { $set: changes })
})
answer(UsersApi.setUsersFirstSensorFlag, ({ user_id, usersFirstSensorFlag }) => {
  Users.update(user_id, { $set: { 'profile.sensors2new.usersFirstSensorFlag': usersFirstSensorFlag } })
})

/** Enough to name a person and to tell whose tracker was seen. */
const NAMED = { emails: 1, companyId: 1, 'profile.name': 1, 'profile.trackerId': 1 } as const

publish(
  UsersApi.PUB.COMPANY_ALL,
  driverId => {
    const companyId = findUser(currentCaller().userId)?.companyId
    if (!companyId) return undefined
    const also = driverId ? [{ _id: driverId }] : []
    return Users.find({ companyId, $or: [{ deleted: null }, ...also] }, { fields: NAMED })
  },
  'as asked',
)
