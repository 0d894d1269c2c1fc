import { sortedInCzech } from '../../core/data/czech.ts'
import { element } from '../../core/data/objects.ts'
import { mergedChanges } from '../../definitions/data/attributeChanges.ts'
import {
  afterCommit,
  currentCaller,
  type Doc,
  Failure,
  type Options,
  t,
  unauthorized,
  userIsCompanyAdmin,
  userIsInRole,
  withoutMarks,
} from '../../platform/data.ts'
import {
  cameThrough,
  changeLogin,
  endAccount,
  endLogin,
  answer,
  createAccount,
  hasLogin,
  provePassword,
  sendPasswordLink,
  transact,
} from '../../platform/server.ts'
import {
  ADDRESS,
  addressLock,
  ColleaguesApi,
  colleague,
  hasBeenIn,
  isCaller,
  mayManagePeople,
  NOT_MAILED,
  PERSON_FIELDS,
  type PersonSchema,
  staysInCompany,
} from '../data/colleagues.ts'
import { Companies, isFounder } from '../data/companies.ts'
import { mayEditWages } from '../data/hourlyPrices.ts'
import { LOOK_AFTER_PEOPLE, OTHER, SEE_PEOPLE } from '../data/roles.ts'
import { mayGrant, mayGrantRights, mustLeaveAdministrator, RolesApi } from '../data/rolesApi.ts'
import { getUserEmail, getUserName, userEmailByUser } from '../data/userNames.ts'
import { type User, Users } from '../data/users.ts'
import { tellFormerAddress } from './addressMails.ts'
import { countCorrection, countMail, countTaken, mailed } from './mailer.ts'
import { chipFor } from './users.ts'

/** Whoever has a template there gets its rights anew once it has changed. */
const ROLE = 'profile.role_id'

/** What everybody may know of a colleague. */
const SEEN = {
  emails: 1,
  companyId: 1,
  companyOwnerId: 1,
  'profile.name': 1,
  'profile.phone': 1,
  'profile.company_branch_id': 1,
} as const

/** The list of people names everybody's template. */
const LISTED = { ...SEEN, [ROLE]: 1 } as const

/** What those see who look after the people and their roles. */
const MANAGED = {
  ...LISTED,
  'profile.trackerId': 1,
  roles: 1,
  lastLoginAt: 1,
  withoutPassword: 1,
  hadPassword: 1,
  'profile.machine_id': 1,
  'profile.refueling_user_pairing_key': 1,
} as const

const CHANGED = { ...MANAGED, note: 1 } as const
/** The farm's own attributes of a person say what he is paid by. */
const PAID_BY = 'profile.custom_attributes'

/** The roles in one company alone: what a person is elsewhere concerns nobody here. */
const inCompanyOnly = (companyId: string) => (user: User) =>
  user.roles ? { ...user, roles: { [companyId]: user.roles[companyId] ?? [] } } : user

answer(ColleaguesApi.inCompany, withMyAccount => {
  const { userId, user } = currentCaller()
  if (!user?.companyId) return []
  const looksAfter = userIsCompanyAdmin() || LOOK_AFTER_PEOPLE.some(userIsInRole)
  const isListed = SEE_PEOPLE.some(userIsInRole)
  const changed = { ...CHANGED, ...(mayEditWages() && { [PAID_BY]: 1 as const }) }
  const options: Options = { fields: mayManagePeople() ? changed : looksAfter ? MANAGED : isListed ? LISTED : SEEN }
  options.fields = { ...options.fields, ...chipFor() }
  const others = withMyAccount ? {} : { _id: { $ne: userId } }
  const people = Users.find({ companyId: user.companyId, deleted: null, ...others }, options)
  return sortedInCzech(people.map(inCompanyOnly(user.companyId)), getUserName)
})

answer(ColleaguesApi.former, ids => {
  const companyId = currentCaller().user?.companyId
  if (!companyId) return []
  const fields = { emails: 1, companyId: 1, deleted: 1, 'profile.name': 1 } as const
  return Users.find({ _id: { $in: ids }, companyId, deleted: { $ne: null } }, { fields }).fetch()
})

answer(ColleaguesApi.save, async ({ before, password = '', ...given }) => {
  if (!given._id) return add(given)
  const isSent = (path: string) => !before || Object.hasOwn(before, path)
  const address = (isSent(ADDRESS) && given.emails?.[0]?.address?.toLowerCase()) || undefined
  const movesFrom = (known: User) => !!address && address !== userEmailByUser(known).toLowerCase()
  const mayStill = movesFrom(colleague(given._id)) ? await mayReaddress(colleague(given._id), password) : () => false

  // as it stands once the password has been looked at
  const person = colleague(given._id)
  if (userIsCompanyAdmin(person) && !userIsCompanyAdmin()) throw new Failure(601, 'accounts.people.byAdministrator')
  const mayChange = (path: string) => (path === ROLE ? mayGrant(person) : path === PAID_BY ? mayEditWages() : true)
  // a path that no form has, or not this caller's, would tell what stands there
  const known = [...PERSON_FIELDS, ADDRESS].filter(path => mayChange(path) && isSent(path))
  const at = (holder: object) => Object.fromEntries(known.map(path => [path, element(holder, path)]))
  const changes = mergedChanges(person, before && at(before), at(given), PAID_BY)
  const stored = PERSON_FIELDS.filter(path => known.includes(path) && (!!given.profile || path === 'note'))
  const isMoved = movesFrom(person)
  transact(() => {
    if (isMoved && !mayStill()) throw new Failure(403, 'common.signInAgain')
    if (isMoved) changeAddress(person, address!)
    Users.update(person._id, { $set: Object.fromEntries(stored.map(path => [path, changes[path]])) })
  })
  // the address holds whatever becomes of the mail, which can be sent again
  if (isMoved && hasBeenIn(person) && !isCaller(person))
    await mailLink(person._id, 'moved').catch(() => {
      throw new Failure(NOT_MAILED)
    })
  return person._id
})

answer(ColleaguesApi.invite, async ({ person, roles, sendsMail }) => {
  const userId = transact(() => {
    const added = add(person)
    if (roles.length) RolesApi.setRoles.here({ userId: added, roles })
    return added
  })
  // he is there whatever becomes of the mail, which can be sent again
  const isMailed = sendsMail && (await mailLink(userId, 'invited').catch(() => undefined))
  return { userId, isMailed: !!isMailed, ...(sendsMail && isMailed === false && { isLaidAside: true }) }
})

const mailLink = (...link: Parameters<typeof sendPasswordLink>) =>
  mailed(getUserEmail(link[0]), () => sendPasswordLink(...link))

type Profile = NonNullable<Doc<typeof PersonSchema>['profile']>

function add({ emails, note, profile: given = {} }: Doc<typeof PersonSchema>): string {
  const { role_id, custom_attributes, ...profile } = given
  const { user } = currentCaller()
  const address = emails?.[0]?.address
  if (!user?.companyId) throw new Failure(404, 'accounts.people.noCompany')
  if (!address) throw new Failure(400, 'accounts.emailInvalid')
  const companyOwnerId = Companies.findOne(user.companyId)?.user_id ?? user.companyOwnerId ?? user._id
  const account = {
    companyId: user.companyId,
    companyOwnerId,
    roles: { [user.companyId]: [OTHER.COMPANY_USER] },
    ...(note && { note }),
  }
  const named = { ...profile, ...(mayGrantRights() && { role_id }), ...(mayEditWages() && { custom_attributes }) }
  const former = leftWith(address, named.name, user.companyId)
  return ofColleague(address, () =>
    former
      ? takeBack(former, address, named, account)
      : createAccount({ email: address, profile: named }, undefined, account),
  )
}

const plain = (name = '') => withoutMarks(name).toLowerCase().trim()

/** An address may go on to somebody else, who is not to get another's work and pay along with it. */
const leftWith = (address: string, name: string | undefined, companyId: string) =>
  Users.find({ companyId, deleted: { $ne: null }, 'emails.address': address.toLowerCase() }, { sort: { deleted: -1 } })
    .fetch()
    .find(({ profile }) => plain(profile?.name) === plain(name))

/** Whoever comes back for another season is the same person, with the work that he has done before. */
function takeBack({ _id, profile: known }: User, address: string, profile: Profile, given: Partial<User>): string {
  const email = address.toLowerCase()
  changeLogin(_id, email)
  // his chip and his key at the filling station may be somebody else's by now
  const own = { trackerId: undefined, refueling_user_pairing_key: undefined, role_id: undefined }
  Users.update(_id, {
    $set: { ...given, emails: [{ address: email, verified: false }], profile: { ...known, ...own, ...profile } },
    $unset: { deleted: true, lastLoginAt: true, hadPassword: true },
  })
  return _id
}

/**
 * An address that is taken is told at its field, with the name of the colleague whose it is; who signs up himself reads
 * there how to get into his account.
 */
function ofColleague<T>(address: string, work: () => T): T {
  const wasFree = countTaken()
  try {
    const done = work()
    wasFree()
    return done
  } catch (failure) {
    if (!(failure instanceof Failure) || failure.reason !== 'common.emailTaken') throw failure
    const { companyId } = currentCaller().user ?? {}
    const named = Users.find({ companyId, deleted: null, 'emails.address': address.toLowerCase() }).fetch()
    const here = named.find(({ _id }) => hasLogin(_id))
    if (here) wasFree()
    const reason = here ? t('accounts.people.alreadyHere', { name: getUserName(here) }) : 'accounts.people.emailTaken'
    throw atField(ADDRESS, new Failure(failure.error, reason))
  }
}

const atField = (name: string, { error, reason }: Failure) => new Failure(error, reason, [{ name, message: t(reason) }])

/**
 * The address is what its owner signs in with, and where a new password is sent: whoever changes it can make the account
 * his own. Tells whether he still may when it is stored.
 */
async function mayReaddress(person: User, password: string): Promise<() => boolean> {
  const refusal = addressLock(person, cameThrough().length > 0)
  if (refusal) throw new Failure(601, refusal)
  if (!isCaller(person)) return () => true
  return provePassword(password).catch((failure: unknown) => {
    throw failure instanceof Failure ? atField('password', failure) : failure
  })
}

/** The former address may have been a stranger's by a slip: whoever has got in by it is out again. */
function changeAddress(person: User, email: string): void {
  const isOwn = isCaller(person)
  if (!person.withoutPassword) (isOwn ? countCorrection : countMail)(userEmailByUser(person))
  if (!isOwn) {
    mustLeaveAdministrator(person)
    endLogin(person._id)
  }
  ofColleague(email, () => changeLogin(person._id, email))
  if (!person.withoutPassword) afterCommit(tellFormerAddress(person, email))
  const { info_email } = person.profile ?? {}
  // reminders are not to go on to the former address, nor to where whoever was in there has led them
  const keepsReminders = isOwn && info_email?.toLowerCase() !== userEmailByUser(person).toLowerCase()
  Users.update(person._id, {
    $set: { 'emails.0': { address: email, verified: false }, ...(hasBeenIn(person) && { hadPassword: true }) },
    ...(!keepsReminders && { $unset: { 'profile.info_email': true } }),
  })
}

answer(ColleaguesApi.remove, ({ _id }) => {
  const person = colleague(_id)
  if (staysInCompany(person)) throw new Failure(400, 'accounts.people.staysInCompany')
  if (userIsCompanyAdmin(person) && !userIsCompanyAdmin()) throw new Failure(601, 'common.unauthorized')
  mustLeaveAdministrator(person)
  endAccount(_id)
})

answer(ColleaguesApi.leave, async password => {
  // who has entered his account isn't him
  if (cameThrough().length) throw unauthorized()
  const me = colleague(currentCaller().userId!)
  if (isFounder(me)) throw new Failure(400, 'accounts.people.staysInCompany')
  const mayStill = await provePassword(password)
  transact(() => {
    if (!mayStill()) throw new Failure(403, 'common.signInAgain')
    mustLeaveAdministrator(me)
    endAccount(me._id)
  })
})

/** Says what has become of his account, whichever button has been pressed on a page that may be an old one. */
function mailWayIn(id: string): Promise<boolean> {
  const person = colleague(id)
  // whoever has proved his address elsewhere may have given it up by now
  if (!hasLogin(id)) ofColleague(getUserEmail(id), () => changeLogin(id, getUserEmail(id)))
  return mailLink(id, !person.withoutPassword ? 'forgotten' : hasBeenIn(person) ? 'moved' : 'invited')
}
answer(ColleaguesApi.sendInvitation, mailWayIn)
answer(ColleaguesApi.sendPasswordReset, mailWayIn)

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
