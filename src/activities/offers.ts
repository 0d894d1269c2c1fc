/**
 * What other areas may use of the screens of activities. The form's own parts are registered by their names.
 *
 * The kind of a work, changed by a tap (without `activator` props it just shows):
 *
 *     <ActivityTypeInlineEdit :activity :menu-enabled="mayEdit" @activity-update="changed => …">
 *       <template #activator="{ props }"><ActivityChip :activity v-bind="props" /></template>
 *     </ActivityTypeInlineEdit>
 *
 * What a machine or a colleague has done of late; the host owns the filters and goes further back when asked:
 *
 *     const filters = reactive({ to: new Date(), showTransportsFilter: false, machines: [id], limit: 15 })
 *     <ActivitiesTimeline :filters @fetched-data="loading = false" @increase-limit="filters.limit += 15" />
 *
 * A work as a row of `ul.entries`, with its menu, fuel and live state; on the page of some fields it tells of these alone:
 *
 *     <Activity_card :activity :field-ids="[field._id]" />
 *
 * What the law or the stores still need of a record, in words:
 *
 *     whatLacks(activity).map(lackText)
 */
export { default as Activity_card } from './ui/card/Activity_card.vue'
export { default as ActivitiesTimeline } from './ui/timeline/ActivitiesTimeline.vue'
export { default as ActivityChip } from './ui/types/ActivityChip.vue'
export { default as ActivityTypeInlineEdit } from './ui/types/ActivityTypeInlineEdit.vue'
export { activitiesMutationTypes } from './store/mutationTypes.ts'
export type { ActivitiesState } from './store/state.ts'
export { useNamedRecords } from './ui/list/namedRecords.ts'
export { useActivityPage } from './ui/list/activityPage.ts'
export { afterPatience } from './ui/list/notice.ts'
export { default as Proposed_activities_list } from './ui/proposals/Proposed_activities_list.vue'
export { proposalsOf } from './ui/proposals/proposalsFilter.ts'
export { usualKind } from './ui/proposals/usualKind.ts'
export { ActivityHelpers } from './store/feeding.ts'
export { type Lack, lackText, whatLacks } from './data/lacking.ts'
