import { activityPublications, activityQuestions } from './questions.ts'
import { catalogueSearches } from './catalogueSearch.ts'
import { writingMethods } from './methods.ts'

export { Activities, type Activity, type ActivityDraft } from './activityRecords.ts'
export { createActivity } from './createActivity.ts'
export { ActivitiesHelpers } from './helpers.ts'
export { Rules } from './decreeRules.ts'
export { ActivityFilters } from './tables/activityFilters.ts'
export { ApplicationTypes } from './tables/applicationTypes.ts'
export { ActivityColors, ActivityLabels, getActivityTypeLabel } from './typeLooks.ts'

export const ActivitiesApi = {
  PUB: activityPublications,
  ...writingMethods,
  ...activityQuestions,
  ...catalogueSearches,
}
