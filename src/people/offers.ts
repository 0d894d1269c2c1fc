// What other areas may use of the people.
export { attendanceListMutationTypes, usersMutationTypes } from './store/mutationTypes.ts'
