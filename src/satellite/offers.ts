// What other areas may use.
export { dynacropMutationTypes, imageryMutationTypes } from './store/mutationTypes.ts'
