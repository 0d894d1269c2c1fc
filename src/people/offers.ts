// What other areas may use of the people's settings.
export { attendanceListMutationTypes, usersMutationTypes } from './store/mutationTypes.ts'
export { default as RecordEditor } from './ui/settings/RecordEditor.vue'
export { default as RecordList } from './ui/settings/RecordList.vue'
export { followed } from './ui/settings/records.ts'
