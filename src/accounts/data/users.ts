import {
  type Collection,
  currentCaller,
  type Doc,
  Failure,
  type Input,
  letUsersWrite,
  updateMe,
  Users as PlatformUsers,
} from '../../platform/data.ts'
import { UsersSchema } from './schemas/users.ts'

PlatformUsers.schema = UsersSchema

export type User = Doc<typeof UsersSchema> & { _id: string }

/** All accounts: farmers, their people and the service's own staff. */
export const Users = PlatformUsers as unknown as Collection<User, Input<typeof UsersSchema>>

// Forms write these fields of their user's own document; all others are written by methods.
letUsersWrite(
  'profile.name',
  'profile.language',
  'profile.phone',
  'profile.birthday',
  'profile.gender',
  'profile.organization',
  'profile.website',
  'profile.bio',
  'profile.country',
  'profile.farm',
  'profile.layers',
  'profile.settings.notifyBeforeNoteDueDate',
  'profile.settings.notifyAfterNoteDueDate',
  'profile.settings.withoutFields',
)

/** With or without the country, as browsers name them. */
const isSpoken = (language: string) => /^(cs|sk|en)(-[A-Z]{2})?$/.test(language)

// what was stored from a browser before stays, and is read as Czech
Users.before.update.push((user, { profile: before }) => {
  const language = user.profile?.language
  if (language && language !== before?.language && !isSpoken(language))
    throw new Failure(501, 'accounts.languageUnknown')
})

export const currentUser = (): User | undefined => currentCaller().user as User | undefined

export function storeLayerVisibility(layer: string, visible: boolean): void {
  if (currentCaller().userId) void updateMe.call({ [`profile.layers.${layer}`]: visible })
}

/** Machines that a user is limited to; null stands for work without one, and an empty list for no limit. */
export function getMachinesFromRoles(user: Pick<User, 'companyId' | 'roles'> | undefined): (string | null)[] {
  return rolesAfter(user, 'machine.').map(id => (id === 'without_machine' ? null : id))
}

export function getImplementsFromRoles(user: Pick<User, 'companyId' | 'roles'> | undefined): string[] {
  return rolesAfter(user, 'implement.')
}

function rolesAfter(user: Pick<User, 'companyId' | 'roles'> | undefined, beginning: string): string[] {
  const held = (user?.companyId && user.roles?.[user.companyId]) || []
  return held.filter(role => role.includes(beginning)).map(role => role.replace(beginning, ''))
}
