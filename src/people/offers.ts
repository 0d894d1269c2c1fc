// What other areas may use of the people's settings.
export { usersMutationTypes } from './store/mutationTypes.ts'
