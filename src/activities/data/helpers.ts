import { convertBaseFilterToActivityFilter } from './baseFilter.ts'
import { areCoveredAreasSetProperly, createActivity, getAllActivityTypesOptions } from './createActivity.ts'
import { byField, byFieldsGroup } from './fieldQueries.ts'
import { genFilterQuery } from './filterQuery.ts'
import { userRoleQueryWrapper } from './rights.ts'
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
  genQueryAllByField: byField,
  genQueryAllByFieldsGroup: byFieldsGroup,
}
