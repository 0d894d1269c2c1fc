import {
  as,
  currentCaller,
  Failure,
  findUser,
  flag,
  free,
  GLOBAL_ROLES,
  list,
  method,
  Patterns,
  record,
  text,
  userIsCompanyAdmin,
  userIsInGroup,
  userIsInRoleOrIsCompanyAdmin,
  whole,
} from '../../platform/data.ts'
import { isFounder } from './companies.ts'
import { EDIT } from './roles.ts'
import type { User } from './users.ts'

/** Who adds, edits and removes the people of his company. */
const MANAGE_PEOPLE = [EDIT.MACHINES_EDIT, EDIT.REAL_ESTATES_EDIT] as const
export const mayManagePeople = (): boolean => MANAGE_PEOPLE.some(userIsInRoleOrIsCompanyAdmin)

/** What the people form edits; the rest of a user's document is his own matter, or his administrator's. */
export const PersonSchema = record({
  _id: text().optional(),
  emails: list(record({ address: text().max(254).pattern(Patterns.email).optional(), verified: flag().optional() }))
    .max(10)
    .optional(),
  note: text().max(5000).optional(),
  profile: record({
    name: text().max(200).optional(),
    trackerId: text().max(100).optional(),
    machine_id: list(text()).max(1000).optional(),
    company_branch_id: text().max(100).optional(),
    refueling_user_pairing_key: text().max(200).optional(),
    custom_attributes: free().optional().label('widgets.filters.customAttributes'),
    role_id: text().max(100).optional(),
  }).optional(),
})

/** What of it is stored as it comes; his address is more than a text. */
export const PERSON_FIELDS = [
  'note',
  'profile.name',
  'profile.trackerId',
  'profile.machine_id',
  'profile.company_branch_id',
  'profile.refueling_user_pairing_key',
  'profile.custom_attributes',
  'profile.role_id',
] as const
export const ADDRESS = 'emails.0.address'

/** A change as its form sends it. */
export const PersonChange = PersonSchema.extend({
  /** The caller's own, for a new address of his. */
  password: text().max(200).optional().secret().label('accounts.change.old'),
})

/** All is stored, and only the mail that was to follow has not left. */
export const NOT_MAILED = 'accounts.people.movedNotMailed'

/** The person, if he works in the caller's company. */
export function findColleague(id: string): User | undefined {
  const companyId = findUser(currentCaller().userId)?.companyId
  const person = findUser(id) as User | undefined
  return companyId && person?.companyId === companyId && !person.deleted ? person : undefined
}

export function colleague(id: string): User {
  const person = findColleague(id)
  if (!person) throw new Failure(404, 'accounts.people.notFound')
  return person
}

export const isCaller = ({ _id }: User) => _id === currentCaller().userId

/** Nobody removes himself, nor the founder. */
export const staysInCompany = (person: User): boolean => isCaller(person) || isFounder(person)

/** Others wait for their first invitation. A password that has ended with a former address may still be missing. */
export const hasBeenIn = ({ withoutPassword, hadPassword, lastLoginAt }: User): boolean =>
  !withoutPassword || !!hadPassword || !!lastLoginAt

/**
 * Why the caller may not change what this person signs in with, which would let him act as that person. Nobody but an
 * administrator may, whatever rights the person has: they could be taken from him first, and his pay would be read.
 * Whoever has entered the account isn't its owner, and changes the address from his own.
 */
export function addressLock(person: User, isEntered: boolean): string | undefined {
  if (isCaller(person) && !isEntered) return undefined
  if (isFounder(person)) return 'accounts.people.addressByFounder'
  if (isCaller(person)) return 'accounts.people.addressFromOwn'
  // whoever runs the service has rights in every farm, which no administrator of one may get at
  const isStaff = !!person.roles?.[GLOBAL_ROLES]?.length
  return isStaff || !userIsCompanyAdmin() ? 'accounts.people.addressByAdministrator' : undefined
}

type FoundUser = Pick<User, '_id' | 'emails' | 'profile'>

/** Mails a link to the person. False where the server has no way to send mails, and the link lies there. */
const wayIn = { args: [text()], may: MANAGE_PEOPLE, on: 'server', gives: as<boolean>() } as const

export const ColleaguesApi = {
  /** Of accounts that a device remembers: those that open from this one, and the one that this was entered from. */
  waysIn: method('Orvana_Users_WaysIn', {
    args: [list(text()).max(100)],
    may: 'signedIn',
    on: 'server',
    gives: as<{ open: string[]; back?: { _id: string; name: string } }>(),
  }),

  inCompany: method('Orvana_Users_InCompany', {
    args: [flag().optional()],
    may: 'signedIn',
    on: 'server',
    gives: as<User[]>(),
  }),

  /** Those of these people who have left the farm: the work that they did still names them. */
  former: method('Orvana_Users_Former', {
    args: [list(text()).max(1000)],
    may: 'signedIn',
    on: 'server',
    gives: as<User[]>(),
  }),

  /**
   * Answers the person's id. Forms say by dotted paths what the fields that they have changed were before, and no others
   * are stored then. Fails with `NOT_MAILED` where somebody has a new address now and does not know of it.
   */
  save: method('Orvana_Users_CreateOrUpdateUserInCompany', {
    args: [PersonChange.extend({ before: free().optional() })],
    // screens send the whole document as they were given it
    clean: true,
    may: MANAGE_PEOPLE,
    on: 'server',
    gives: as<string>(),
  }),

  /**
   * A new colleague, the rights that he begins with, and the mail that lets him in. Who has worked here before under this
   * address is taken back.
   */
  invite: method('Orvana_Users_Invite', {
    args: [record({ person: PersonSchema, roles: list(text().max(100)).max(5000), sendsMail: flag() })],
    clean: true,
    may: MANAGE_PEOPLE,
    on: 'server',
    /** `isMailed` is false where no mail was asked for, too; `isLaidAside` tells that the server can't send any. */
    gives: as<{ userId: string; isMailed: boolean; isLaidAside?: boolean }>(),
  }),

  remove: method('Orvana_Users_DeleteUserInCompany', {
    args: [record({ _id: text() })],
    may: MANAGE_PEOPLE,
    on: 'server',
  }),

  /** Anybody may have invited him under a name that he knows, so nobody else has to let him go. Asks for his password. */
  leave: method('Orvana_Users_LeaveCompany', {
    args: [text().max(200).secret().label('common.password')],
    may: 'signedIn',
    on: 'server',
  }),

  sendInvitation: method('Orvana_User_SendEnrollmentEmail', wayIn),
  sendPasswordReset: method('Orvana_User_SendPasswordResetEmail', wayIn),

  /** A login of another account for the caller, where he may have one. */
  switchUser: method('Orvana_User_SwitchUser', {
    args: [text()],
    may: 'signedIn',
    on: 'server',
    gives: as<{ token: string; userId: string }>(),
  }),

  /** Customers by name or address, for the service's own people. */
  search: method('Orvana_Admins_UsersSearch', {
    args: [record({ searchWord: text().max(200) })],
    may: () => userIsInGroup('devs', 'sales'),
    on: 'server',
    gives: as<FoundUser[]>(),
  }),

  /** The same for the select box of forms. */
  searchForSelect: method('Orvana_Admins_SearchUser', {
    args: [record({ search: text().max(200).optional(), limit: whole().min(1).max(1000).optional() })],
    may: () => userIsInGroup('admins', 'devs', 'sales'),
    on: 'server',
    gives: as<{ results: FoundUser[] }>(),
  }),
}
