// What other areas may use of the screens of activities. The form's own parts are registered by their names.
export { activitiesMutationTypes } from './store/mutationTypes.ts'
export type { ActivitiesState } from './store/state.ts'
export { ActivityHelpers } from './store/feeding.ts'
