import {
  currentCaller,
  Failure,
  findUser,
  flag,
  list,
  method,
  record,
  text,
  userIsCompanyAdmin,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { colleague } from './colleagues.ts'
import { EDIT, getUserRoles, OTHER, ROLES, VIEW } from './roles.ts'
import { type User, Users } from './users.ts'

const known = new Set<string>([...Object.values(ROLES), ...Object.values(OTHER)])
const ofOneMachine = (role: string) => /^(machine|implement)\.\w{1,50}$/.test(role)

const inRows = new Set<string>(getUserRoles().flatMap(row => [row.VIEW, row.EDIT]))
/** Roles that the tables of the people settings offer; the others are no template's business. */
export const offered = (role: string): boolean => inRows.has(role) || ofOneMachine(role)

/** Of each machine and implement there may be one. */
const severalRoles = () => list(text().max(100)).max(5000)

/** What a person holds in his company. */
export const rolesOf = (person: User): readonly string[] => person.roles?.[person.companyId!] ?? []

function store(person: User, roles: readonly string[]): string[] {
  const stored = [...new Set(roles)]
  Users.update(person._id, { $set: { [`roles.${person.companyId}`]: stored } })
  return stored
}

/** Who decides what others may see and do. */
export const mayGrantRights = (): boolean => userIsInRoleOrIsCompanyAdmin(EDIT.USER_ROLES_EDIT)

/** Roles are given by administrators, and by those who hold the right to; these never touch an administrator. */
export function mayGrant(person: ReturnType<typeof findUser>): boolean {
  const { user } = currentCaller()
  if (!user?.companyId || person?.companyId !== user.companyId) return false
  return userIsCompanyAdmin() || (mayGrantRights() && !userIsCompanyAdmin(person))
}

/**
 * A farm without an administrator could never make one again. An invitation may never be taken up, so only those count
 * who have a password: the caller may have none, being in an account that he has entered from his own.
 */
export function mustLeaveAdministrator(leaving: User): void {
  const { _id, companyId } = leaving
  if (!rolesOf(leaving).includes(OTHER.COMPANY_ADMIN)) return
  const able = { [`roles.${companyId}`]: OTHER.COMPANY_ADMIN, deleted: null, withoutPassword: { $ne: true } }
  if (!Users.findOne({ _id: { $ne: _id }, ...able })) throw new Failure(400, 'accounts.roles.lastAdministrator')
}

export const RolesApi = {
  /** Grants or takes one role in the company, and answers whether the person holds it now. */
  setRole: method('Orvana_Roles_SetRole', {
    args: [record({ userId: text(), roleName: text().max(100), state: flag() })],
    may({ userId, roleName }) {
      // everybody chooses himself whether he is reminded of inspections
      const own = userId === currentCaller().userId && roleName === VIEW.MACHINES_INSPECTION_NOTIFICATION_VIEW
      return own || (mayGrant(findUser(userId)) && (roleName !== OTHER.COMPANY_ADMIN || userIsCompanyAdmin()))
    },
    run({ userId, roleName, state }) {
      if (!known.has(roleName) && !ofOneMachine(roleName)) throw new Failure(400, 'accounts.roles.unknown')
      const person = colleague(userId)
      const held = rolesOf(person)
      if (!state && roleName === OTHER.COMPANY_ADMIN) mustLeaveAdministrator(person)
      return store(person, state ? [...held, roleName] : held.filter(role => role !== roleName)).includes(roleName)
    },
  }),

  /** Grants and takes many at once, as a whole column of switches does, and answers what the person holds now. */
  changeRoles: method('Orvana_Roles_ChangeRoles', {
    args: [record({ userId: text(), granted: severalRoles(), taken: severalRoles() })],
    may: ({ userId }) => mayGrant(findUser(userId)),
    run({ userId, granted, taken }) {
      if (![...granted, ...taken].every(offered)) throw new Failure(400, 'accounts.roles.unknown')
      const person = colleague(userId)
      return store(person, [...rolesOf(person).filter(role => !taken.includes(role)), ...granted])
    },
  }),

  /** Gives a person the roles of a template in place of those that a template can hold. */
  setRoles: method('Orvana_Roles_SetRoles', {
    args: [record({ userId: text(), roles: severalRoles() })],
    may: ({ userId }) => mayGrant(findUser(userId)),
    run({ userId, roles }) {
      const person = colleague(userId)
      return store(person, [...rolesOf(person).filter(role => !offered(role)), ...roles.filter(offered)])
    },
  }),
}
