// What other areas may use of the people's settings.
export { attendanceListMutationTypes, usersMutationTypes } from './store/mutationTypes.ts'
