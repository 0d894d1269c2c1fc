/**
 * What other areas may use of the screens of activities. The form's own parts are registered by their names.
 *
 * The kind of a work, changed by a tap (without `activator` props it just shows):
 *
 *     <ActivityTypeInlineEdit :activity :menu-enabled="mayEdit" @activity-update="changed => …">
 *       <template #activator="{ props }"><ActivityChip :activity v-bind="props" /></template>
 *     </ActivityTypeInlineEdit>
 */
export { default as ActivityChip } from './ui/types/ActivityChip.vue'
export { default as ActivityTypeInlineEdit } from './ui/types/ActivityTypeInlineEdit.vue'
export { activitiesMutationTypes } from './store/mutationTypes.ts'
export type { ActivitiesState } from './store/state.ts'
export { ActivityHelpers } from './store/feeding.ts'
