import type { User } from '../../accounts/data/users.ts'
import type { Selector } from '../../platform/data.ts'
import { convertBaseFilterToActivityFilter } from './baseFilter.ts'
import { areCoveredAreasSetProperly, createActivity, getAllActivityTypesOptions } from './createActivity.ts'
import { byField, byFieldsGroup } from './fieldQueries.ts'
import { genFilterQuery } from './filterQuery.ts'
import { userRoleQueryWrapper } from './rights.ts'
import type { ActivityFilter } from './schemas/filters.ts'
import { typeLooks } from './typeLooks.ts'

/** What screens and reports ask about activities, beside the records themselves. */
export const ActivitiesHelpers = {
  ...typeLooks,
  createActivity,
  areCoveredAreasSetProperly,
  getAllActivityTypesOptions,
  convertBaseFilterToActivityFilter,
  genFilterQuery,
  userRoleQueryWrapper,
  genFilterQueryWithUserRoles: (filter: ActivityFilter, user: User | undefined, ownerOnly = false): Selector =>
    userRoleQueryWrapper(genFilterQuery(filter, user?._id), user, ownerOnly),
  genQueryAllByField: byField,
  genQueryAllByFieldsGroup: byFieldsGroup,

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
}
