import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { getQueryFromCustomAttributes } from '../../definitions/data/attributesQuery.ts'
import type { Selector } from '../../platform/data.ts'
import type { ActivityFilter } from './schemas/filters.ts'
import { ActivityFilters as F } from './tables/activityFilters.ts'
import { typeQuestions } from './typesOfWork.ts'

/** Not set, whether it was never there or has been taken back. */
export const unset = { $in: [null, false] } as const
export const live: Selector = { archived: null }

type Conditions = (Selector | undefined | false | 0 | '' | null)[]

/** All of the conditions; each stays whole, so that none overwrites another of the same field. */
export function all(...conditions: Conditions): Selector {
  const asked = conditions.filter(condition => !!condition)
  return asked.length === 1 ? asked[0]! : asked.length ? { $and: asked } : {}
}

/** One of the fields is among those worked on. */
export const onFields = (ids: readonly string[], path = 'land_areas.land_area_id'): Selector => ({
  [path]: { $in: [...ids] },
})

/** What pickers hold when nothing is picked. */
const ANY = '-1'

/** What was picked; nothing for no restriction. */
export const picked = (value: string | readonly string[] | null | undefined): readonly string[] =>
  (typeof value === 'string' ? [value] : (value ?? [])).filter(each => each && each !== ANY)

/** One of the chosen; `without` among them stands for records that have none. */
function oneOf(field: string, chosen: readonly string[], without: string): Selector | undefined {
  return chosen.length ? { [field]: { $in: chosen.map(id => (id === without ? null : id)) } } : undefined
}

/**
 * Work that one of them drove, also as a part of a merged record. Such a record names its first driver itself; another
 * name there has been put right since.
 */
export function drivenBy(ids: readonly string[]): Selector {
  const chosen = { $in: [...ids] }
  return { $or: [{ driver_id: chosen }, { 'shifts.driver_id': chosen, 'shifts.0.driver_id': { $nin: [...ids] } }] }
}

/** Work that one of them had any part in. */
function doneBy(ids: readonly string[]): Selector {
  const chosen = { $in: [...ids] }
  return { $or: ['driver_id', 'coworkers', 'shifts.driver_id', 'shifts.coworkers'].map(who => ({ [who]: chosen })) }
}

function range(field: string, from: number | undefined, to: number | undefined): Selector | undefined {
  const bounds = { ...(from && { $gte: from }), ...(to && { $lte: to }) }
  return from || to ? { [field]: bounds } : undefined
}

/** A merged record lasts from its first work to its last, and took only as long as they did. */
function lasting(from: number | undefined, to: number | undefined): Selector | undefined {
  const [worked, lasted] = [range('time_worked', from, to), range('duration', from, to)]
  return worked && lasted && { $or: [worked, { time_worked: null, ...lasted }] }
}

function typeConditions(filter: ActivityFilter, userId: string | undefined): Conditions {
  const { activityType, showTransportsFilter: transports, activityGroup: group } = filter
  const chosen = picked(activityType)
  const onlyTransports = transports === F.ONLY_TRANSPORTS
  const type = chosen.includes(F.WITHOUT_ACTIVITY_TYPE)
    ? [ActivityType.SCOUT_UNDECIDED]
    : chosen.filter(code => code !== F.ALL_TYPES)
  const codes =
    group === F.GROUP.PLANTS
      ? typeQuestions.getAllPlantsActivityTypes(userId)
      : group === F.GROUP.ANIMALS && typeQuestions.getAllAnimalActivityTypes(userId)
  return [
    onlyTransports ? { activity_type: ActivityType.TRANSPORT } : type.length && { activity_type: { $in: [...type] } },
    // a choice without drives leaves them out by itself
    !transports &&
      (!type.length || type.includes(ActivityType.TRANSPORT)) && {
        activity_type: { $ne: ActivityType.TRANSPORT },
      },
    codes && { activity_type: { $in: codes } },
  ]
}

const hasDeadline = { deadline: { $ne: null } }
const plans: Readonly<Record<string, Selector>> = {
  [F.PLAN.ALL_NOT_PLANNED]: { done: true, deadline: null },
  [F.PLAN.PLANNED]: hasDeadline,
  [F.PLAN.DONE]: { done: true, ...hasDeadline },
  [F.PLAN.NOT_DONE]: { done: false, ...hasDeadline },
  [F.PLAN.CARRIED_OUT]: { done: { $ne: false } },
}

export const confirmation = (asked: unknown): Selector | undefined =>
  asked === F.CONFIRMED
    ? { is_not_confirmed: unset }
    : asked === F.NOT_CONFIRMED
      ? { is_not_confirmed: true }
      : undefined

function driverOf(chosen: readonly string[]): Selector | undefined {
  const people = chosen.filter(id => id !== F.WITHOUT_DRIVER)
  if (!people.length) return oneOf('driver_id', chosen, F.WITHOUT_DRIVER)
  return chosen.length > people.length ? { $or: [{ driver_id: null }, drivenBy(people)] } : drivenBy(people)
}

/** The records that a filter lets through. Whose they are, and what the caller may see of them, is asked beside it. */
export function genFilterQuery(filter: ActivityFilter, userId?: string): Selector {
  const { activityFilter: source, privateTrack, userConfirmed, activityFields, from, to, activityDriver } = filter
  const assigned = picked(filter.activityAssigned)
  const attributes = getQueryFromCustomAttributes(filter.customAttributes)
  return all(
    source === F.AUTO && { proposed_by_scout: true },
    source === F.MANUAL && { proposed_by_scout: null },
    confirmation(filter.activityConfirmed),
    filter.activityArchived === F.ARCHIVED ? { archived: { $ne: null } } : live,
    privateTrack === F.PRIVATE_TRACK && { private_track: true },
    privateTrack === F.BUSINESS_TRACK && { private_track: unset },
    userConfirmed === F.USER_CONFIRMED && { user_confirmed: true },
    userConfirmed === F.USER_NOT_CONFIRMED && { user_confirmed: unset },
    ...typeConditions(filter, userId),
    activityFields && onFields(activityFields),
    from && { from_date: { $gte: from } },
    to && { from_date: { $lte: to } },
    oneOf('machine_id', picked(filter.machines), F.WITHOUT_MACHINE),
    !!filter.aggregations?.length && { implements: { $in: [...filter.aggregations] } },
    driverOf(picked(activityDriver)),
    !!filter.activityPeople?.length && doneBy(filter.activityPeople),
    assigned.length > 0 && { assignees: { $in: assigned } },
    plans[filter.activityPlanned ?? ''],
    lasting(filter.activityDurationLo, filter.activityDurationHi),
    range('distance', filter.activityDistanceLo, filter.activityDistanceHi),
    range('covered_area', filter.activityCoveredAreaLo, filter.activityCoveredAreaHi),
    Object.keys(attributes).length > 0 && attributes,
  )
}
