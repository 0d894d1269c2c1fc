// What other areas may use.
export { fieldsMutations } from './store/mutationTypes.ts'
