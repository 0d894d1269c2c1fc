import { currentUser, getMachinesFromRoles, type User } from '../../accounts/data/users.ts'
import {
  currentCaller,
  holds,
  matcher,
  ownedWhere,
  type Selector,
  userIsCompanyAdmin,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { all } from './filterQuery.ts'
import { typeQuestions } from './typesOfWork.ts'

/** An activity is shown on its own pages, and wherever fields, machines and costs are looked at. */
export const SEE_ACTIVITIES = [
  'activities.view',
  'activities.owner.view',
  'animals.view',
  'fields.view',
  'map.view',
  'machines.view',
  'evidences.view',
  'calendar.view',
  'business_economy.view',
  'fuelStations.view',
] as const
export const EDIT_ACTIVITIES = ['activities.edit', 'activities.owner.edit', 'animals.edit'] as const

const herdsmansOnly = () =>
  userIsInRoleOrIsCompanyAdmin('animals.view') &&
  !SEE_ACTIVITIES.some(role => role !== 'animals.view' && userIsInRoleOrIsCompanyAdmin(role))

/**
 * What somebody has done, also where it was merged into a record that names others, and what he was given to do: a colleague
 * may have ticked that off before he has written down his part.
 */
const worksOf = (userId: string): Selector => ({
  $or: [
    { driver_id: userId },
    { coworkers: userId },
    { 'shifts.driver_id': userId },
    { 'shifts.coworkers': userId },
    { assignees: userId },
  ],
})

/**
 * Narrows a query to what a user's roles let him see: the machines that he is limited to, and his own work alone where
 * he may see no other. `ownerOnly` asks for the latter whatever his role.
 */
export function userRoleQueryWrapper(query: Selector, user: User | undefined, ownerOnly = false): Selector {
  const machines = getMachinesFromRoles(user)
  const restricted = !userIsCompanyAdmin(user) && (ownerOnly || holds(user, 'activities.owner.view'))
  return all(
    Object.keys(query).length > 0 && query,
    machines.length > 0 && { machine_id: { $in: machines } },
    restricted && (user ? worksOf(user._id) : { _id: { $in: [] } }),
  )
}

/** The activities that the caller may see, of those that the query names. */
export function visible(query: Selector = {}): Selector {
  const animals = herdsmansOnly() && { activity_type: { $in: typeQuestions.getAllAnimalActivityTypes() } }
  return all(ownedWhere(), userRoleQueryWrapper(query, currentUser()), animals)
}

/** Which works may be shown to the caller, of those that a sum was worked out from: that needs his colleagues' too. */
export function seenWorks(): (activity: { _id: string }) => boolean {
  return SEE_ACTIVITIES.some(role => userIsInRoleOrIsCompanyAdmin(role)) ? matcher(visible()) : () => false
}

interface ActivityPeople {
  activity_type?: string | null | undefined
  driver_id?: string | null | undefined
  coworkers?: readonly string[] | null | undefined
  assignees?: readonly string[] | null | undefined
}

const isOwn = (userId: string, { driver_id, coworkers, assignees }: ActivityPeople): boolean =>
  driver_id === userId || !!coworkers?.includes(userId) || !!assignees?.includes(userId)

/** Whoever may write down his own work alone, or that with animals, may neither change nor invent any other. */
export function mayWrite(activity: ActivityPeople): boolean {
  const { userId } = currentCaller()
  if (!userId) return false
  if (userIsInRoleOrIsCompanyAdmin('activities.edit')) return true
  if (userIsInRoleOrIsCompanyAdmin('activities.owner.edit') && isOwn(userId, activity)) return true
  return userIsInRoleOrIsCompanyAdmin('animals.edit') && typeQuestions.isLivestockActivity(activity.activity_type)
}
