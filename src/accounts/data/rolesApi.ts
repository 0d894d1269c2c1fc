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
  userIsInRole,
} from '../../platform/data.ts'
import { colleague } from './colleagues.ts'
import { EDIT, getUserRoles, OTHER, ROLES, VIEW } from './roles.ts'
import { type User, Users } from './users.ts'

const known = new Set<string>([...Object.values(ROLES), ...Object.values(OTHER)])
const ofOneMachine = (role: string) => /^(machine|implement)\.\w{1,50}$/.test(role)

/** Roles that the tables of the people settings offer; the others are no template's business. */
function offered(role: string): boolean {
  return ofOneMachine(role) || getUserRoles().some(row => row.VIEW === role || row.EDIT === role)
}

const rolesOf = (person: User) => person.roles?.[person.companyId!] ?? []

function store(person: User, roles: readonly string[]): string[] {
  const stored = [...new Set(roles)]
  Users.update(person._id, { $set: { [`roles.${person.companyId}`]: stored } })
  return stored
}

/** Roles are given by administrators, and by those who hold the right to; these never touch an administrator. */
function mayGrant(userId: string): boolean {
  const { user } = currentCaller()
  const person = findUser(userId)
  if (!user?.companyId || person?.companyId !== user.companyId) return false
  return userIsCompanyAdmin() || (userIsInRole(EDIT.USER_ROLES_EDIT) && !userIsCompanyAdmin(person))
}

export const RolesApi = {
  /** Grants or takes one role in the company, and answers whether the person holds it now. */
  setRole: method('Orvana_Roles_SetRole', {
    args: [record({ userId: text(), roleName: text().max(100), state: flag() })],
    may({ userId, roleName }) {
      // everybody chooses himself whether he is reminded of inspections
      const own = userId === currentCaller().userId && roleName === VIEW.MACHINES_INSPECTION_NOTIFICATION_VIEW
      return own || (mayGrant(userId) && (roleName !== OTHER.COMPANY_ADMIN || userIsCompanyAdmin()))
    },
    run({ userId, roleName, state }) {
      if (!known.has(roleName) && !ofOneMachine(roleName)) throw new Failure(400, 'accounts.roles.unknown')
      const person = colleague(userId)
      const held = rolesOf(person)
      if (!state && roleName === OTHER.COMPANY_ADMIN && held.includes(roleName)) {
        const administrators = Users.find({ [`roles.${person.companyId}`]: roleName, deleted: null }).count()
        if (administrators < 2) throw new Failure(400, 'accounts.roles.lastAdministrator')
      }
      return store(person, state ? [...held, roleName] : held.filter(role => role !== roleName)).includes(roleName)
    },
  }),

  /** Gives a person the roles of a template in place of those that a template can hold. */
  setRoles: method('Orvana_Roles_SetRoles', {
    args: [record({ userId: text(), roles: list(text().max(100)).max(5000) })],
    may: ({ userId }) => mayGrant(userId),
    run({ userId, roles }) {
      const person = colleague(userId)
      store(person, [...rolesOf(person).filter(role => !offered(role)), ...roles.filter(offered)])
    },
  }),
}
