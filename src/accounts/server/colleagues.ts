import { currentCaller, Failure, type Options, userIsCompanyAdmin, userIsInRole } from '../../platform/data.ts'
import { changeLogin, endLogin, answer, createAccount, sendPasswordLink, transact } from '../../platform/server.ts'
import { ColleaguesApi, colleague, mayStandFor, PERSON_FIELDS } from '../data/colleagues.ts'
import { Companies } from '../data/companies.ts'
import { OTHER, ROLES } from '../data/roles.ts'
import { userEmailByUser } from '../data/userNames.ts'
import { type User, Users } from '../data/users.ts'

/** What everybody may know of a colleague. */
const SEEN = {
  emails: 1,
  companyId: 1,
  companyOwnerId: 1,
  'profile.name': 1,
  'profile.phone': 1,
  'profile.trackerId': 1,
  'profile.company_branch_id': 1,
  'profile.custom_attributes': 1,
} as const

/** What those see who look after the people and their roles. */
const MANAGED = {
  ...SEEN,
  roles: 1,
  note: 1,
  lastLoginAt: 1,
  'profile.machine_id': 1,
  'profile.refueling_user_pairing_key': 1,
  'profile.role_id': 1,
} as const

const LOOK_AFTER_PEOPLE = [
  ROLES.MACHINES_VIEW,
  ROLES.MACHINES_EDIT,
  ROLES.REAL_ESTATES_EDIT,
  ROLES.USER_ROLES_VIEW,
  ROLES.USER_ROLES_EDIT,
]

/** The roles in one company alone: what a person is elsewhere concerns nobody here. */
const inCompanyOnly = (companyId: string) => (user: User) =>
  user.roles ? { ...user, roles: { [companyId]: user.roles[companyId] ?? [] } } : user

answer(ColleaguesApi.inCompany, withMyAccount => {
  const { userId, user } = currentCaller()
  if (!user?.companyId) return []
  const looksAfter = userIsCompanyAdmin() || LOOK_AFTER_PEOPLE.some(userIsInRole)
  const options: Options = { fields: looksAfter ? MANAGED : SEEN, sort: { 'profile.name': 1 } }
  const others = withMyAccount ? {} : { _id: { $ne: userId } }
  return Users.find({ companyId: user.companyId, deleted: null, ...others }, options).map(inCompanyOnly(user.companyId))
})

answer(ColleaguesApi.save, given => {
  const address = given.emails?.[0]?.address
  const profile: Record<string, unknown> = { ...given.profile }
  if (given._id) {
    const person = colleague(given._id)
    return transact(() => {
      if (address && address.toLowerCase() !== userEmailByUser(person).toLowerCase()) changeAddress(person, address)
      const changed: Record<string, unknown> = { note: given.note }
      if (given.profile) for (const field of PERSON_FIELDS) changed[`profile.${field}`] = profile[field]
      Users.update(person._id, { $set: changed })
      return person._id
    })
  }
  const { user } = currentCaller()
  if (!user?.companyId) throw new Failure(404, 'accounts.people.noCompany')
  if (!address) throw new Failure(400, 'accounts.emailInvalid')
  const companyOwnerId = Companies.findOne(user.companyId)?.user_id ?? user.companyOwnerId ?? user._id
  return createAccount({ email: address, profile }, undefined, {
    companyId: user.companyId,
    companyOwnerId,
    roles: { [user.companyId]: [OTHER.COMPANY_USER] },
    ...(given.note && { note: given.note }),
  })
})

/** The address is what its owner signs in with, and where a new password is sent. */
function changeAddress(person: User, given: string): void {
  if (!mayStandFor(person)) throw new Failure(601, 'accounts.people.addressByAdministrator')
  const email = given.toLowerCase()
  changeLogin(person._id, email)
  Users.update(person._id, { $set: { 'emails.0': { address: email, verified: false } } })
}

answer(ColleaguesApi.remove, ({ _id }) => {
  const person = colleague(_id)
  const owner = Companies.findOne(person.companyId)?.user_id
  if (_id === currentCaller().userId || _id === owner) throw new Failure(400, 'accounts.people.staysInCompany')
  if (userIsCompanyAdmin(person) && !userIsCompanyAdmin()) throw new Failure(601, 'common.unauthorized')
  transact(() => {
    // his name stays with the work he did; his address is free for another account
    Users.update(_id, { $set: { deleted: new Date() } })
    endLogin(_id)
  })
})

answer(ColleaguesApi.sendInvitation, id => sendPasswordLink(colleague(id)._id, 'invited'))
answer(ColleaguesApi.sendPasswordReset, id => sendPasswordLink(colleague(id)._id, 'forgotten'))

function usersLike(words: string, limit: number): User[] {
  const word = { $contains: words.trim() }
  if (!word.$contains) return []
  return Users.find(
    { deleted: null, $or: [{ 'profile.name': word }, { 'emails.address': word }] },
    { fields: { 'profile.name': 1, emails: 1 }, limit, sort: { 'profile.name': 1 } },
  ).fetch()
}

answer(ColleaguesApi.search, ({ searchWord }) => usersLike(searchWord, 20))
answer(ColleaguesApi.searchForSelect, ({ search = '', limit = 100 }) => ({ results: usersLike(search, limit) }))
