// What other areas may use.
export { dynacropMutationTypes, fieldsMutations, imageryMutationTypes } from './store/mutationTypes.ts'
