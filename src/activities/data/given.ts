// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import type { User } from '../../accounts/data/users.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { type AnyRecord, companyWiseIdQuery, record, type Selector } from '../../platform/data.ts'
import { Activities as theActivities, asked } from './activityRecords.ts'
import { CurrentActivities as theCurrentActivities } from './currentActivities.ts'
import { byField, byFieldsGroup } from './fieldQueries.ts'
import { all, confirmation, genFilterQuery, live, onFields } from './filterQuery.ts'
import {
  begunIn,
  chosen,
  confirmed,
  driversOf,
  FOREVER,
  inOrder,
  notPlanned,
  onGroups,
  overlapping,
  type OverviewFilter,
  type ReportFilters,
  SCOUT,
  withInput,
} from './finderQueries.ts'
import { ActivitiesHelpers as theActivitiesHelpers } from './helpers.ts'
import { userRoleQueryWrapper } from './rights.ts'
import { schemaOf } from './schemas/byType.ts'
import type { ActivityFilter } from './schemas/filters.ts'
import { builtInTypes, unknownType } from './tables/typesOfWork.ts'
import { typeOfWork } from './typesOfWork.ts'
import { UserActivities as theUserActivities } from './userActivities.ts'

type Ids = string | readonly string[]

export const Activities = Object.assign(theActivities, {
  isUserDefinedWithProduct: (code: string | null | undefined, userId?: string): boolean =>
    !!code && !builtInTypes.has(code) && typeOfWork(code, userId).product,

  findByIdsAndUser(ids: Ids, userId: string | undefined) {
    return theActivities.find(companyWiseIdQuery(ids, userId), { sort: inOrder })
  },
  findByItemMoveIdInDataAndUser(moveId: string, userId: string | undefined) {
    return theActivities.findOne(asked(userId, { 'activity_data.item_move_id': moveId }))
  },
  findByItemMoveIdInInputsAndUser(moveId: string, userId: string | undefined) {
    return theActivities.findOne(asked(userId, { 'inputs.item_move_id': moveId }))
  },

  findByTypeAndLandAreaIdValid(type: string | null | undefined, fieldId: string, from: Date, end?: Date | null) {
    const conditions = [onFields([fieldId]), within(from, end), live, notPlanned, !!type && { activity_type: type }]
    return theActivities.find(asked(undefined, ...conditions), { sort: inOrder })
  },
  findByFiltersAndLandAreaIdValid(filters: ReportFilters, fieldId: string, from: Date, end?: Date) {
    const conditions = [onFields([fieldId]), begunIn(from, end), live, confirmed, notPlanned, chosen(filters)]
    return theActivities.find(asked(undefined, ...conditions), { sort: inOrder })
  },
  findByTypeAndLandAreasGroupIdValid(type: string, groups: Ids, from: Date, end?: Date) {
    const conditions = [{ activity_type: type }, onGroups(groups), within(from, end), live]
    return theActivities.find(asked(undefined, ...conditions), { sort: inOrder })
  },
  findByFiltersAndLandAreasGroupIdValid(filters: ReportFilters, groups: Ids, from: Date, end?: Date) {
    const { department: _, ...others } = filters
    return theActivities.find(asked(undefined, onGroups(groups), begunIn(from, end), live, chosen(others)), {
      sort: inOrder,
    })
  },
  findActivitiesWithInputsLandAreaIdValid(inputType: string, fieldId: string, from: Date, end?: Date | null) {
    const conditions = [onFields([fieldId]), within(from, end), live, notPlanned, withInput(inputType)]
    return theActivities.find(asked(undefined, ...conditions), { sort: inOrder })
  },
  findActivitiesWithInputsAndFiltersLandAreaIdValid(
    inputType: string,
    filters: ReportFilters & { omit?: string | null | undefined; confirmed?: unknown },
    fieldId: string,
    from: Date,
    end?: Date,
  ) {
    const { department: _, omit, confirmed: asConfirmed, ...others } = filters
    const query = asked(
      undefined,
      onFields([fieldId]),
      begunIn(from, end),
      live,
      notPlanned,
      withInput(inputType, true),
      chosen(others),
      !!omit && { _id: { $ne: omit } },
      confirmation(asConfirmed),
    )
    return theActivities.find(query, { sort: inOrder, fields: { ...SCOUT, straw_decomposition: 1 } })
  },
  findByFilterQuery: (filter: OverviewFilter, userId: string | undefined): Selector => asked(userId, overview(filter)),

  findAllByField(fieldId: Ids, from?: Date, to?: Date, types?: Ids, transportsToo?: boolean, userId?: string) {
    return theActivities.find(asked(userId, byField(fieldId, from, to, types, transportsToo)), { sort: inOrder })
  },
  findAllByFieldsGroup(groupId: Ids, from?: Date, to?: Date, types?: Ids, transportsToo?: boolean, userId?: string) {
    return theActivities.find(asked(userId, byFieldsGroup(groupId, from, to, types, transportsToo)), { sort: inOrder })
  },
})

export const CurrentActivities = Object.assign(theCurrentActivities, {
  getActivityScoutCoveredArea(id: string, userId: string | undefined): number {
    return theCurrentActivities.findOne(companyWiseIdQuery(id, userId))?.scout_covered_area ?? 0
  },
})

export const ActivitiesHelpers = Object.assign(theActivitiesHelpers, {
  genFilterQueryWithUserRoles: (filter: ActivityFilter, user: User | undefined, ownerOnly = false): Selector =>
    userRoleQueryWrapper(genFilterQuery(filter, user?._id), user, ownerOnly),

  /** Records of a GPS unit that have a position; their ids begin with their time. */
  genQueryTrackExists: (start: string, end: string, logger_id: string): Selector => ({
    logger_id,
    _id: { $gte: start, $lte: end },
    lat: { $ne: 0 },
    lng: { $ne: 0 },
    'gps.status': 1,
  }),

  getActivityLandAreaIds: (activity: { land_areas?: readonly { land_area_id: string }[] | null }): string[] =>
    (activity.land_areas ?? []).map(area => area.land_area_id),
})

export const UserActivities = Object.assign(theUserActivities, {
  findAsOptions(userId?: string): { label: string; value: string }[] {
    return theUserActivities.offered(userId).map(type => ({ label: type.name, value: type.type_id }))
  },
})

export const StallingSchema = record({})

const of = (code: string): AnyRecord => schemaOf(builtInTypes.get(code) ?? unknownType)

export const schemaByActivityType: Readonly<Record<string, AnyRecord>> = {
  ...Object.fromEntries([...builtInTypes].map(([code, type]) => [code, schemaOf(type)])),
  livestock: of('work_with_animals'),
}

export const ActivitiesSchemas = {
  schemaByActivityType,
  activitiesPlantingSchema: of('planting'),
  activitiesFertilizingSchema: of('fertilizing'),
  activitiesHarvestingSchema: of('harvesting'),
  activitiesIrrigatingSchema: of('irrigating'),
  activitiesSprayingSchema: of('spraying'),
  activitiesTillingSchema: of('tilling'),
  activitiesCuttingSchema: of('cutting'),
  activitiesTurningSchema: of('turning'),
  activitiesMturningSchema: of('mturning'),
  activitiesMovingSchema: of('moving'),
  activitiesPasturingSchema: of('pasturing'),
  activitiesStallingSchema: of('stalling'),
  activitiesMovingToFieldSchema: of('movingToField'),
  activitiesLivestock: of('work_with_animals'),
}

/** Begun since `from` and ended by `end`; an end of null is none. */
export const within = (from: Date, end: Date | null = FOREVER): Selector =>
  all({ from_date: { $gte: from } }, end && { to_date: { $lte: end } })

export function overview(filter: OverviewFilter): Selector {
  const { activityType: type, drivers, fields } = filter
  const types = [type!, ...(filter.activityTypeWithTransport ? [ActivityType.TRANSPORT] : [])]
  return all(
    live,
    overlapping(filter.dateFrom, filter.dateTo),
    !!type && { activity_type: { $in: types } },
    driversOf(drivers),
    !!fields?.length && onFields(fields),
    confirmation(filter.confirmed),
  )
}
