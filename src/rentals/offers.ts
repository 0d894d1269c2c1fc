// What other areas may use of leases.
export { default as CadastralArea } from './ui/pickers/CadastralArea.vue'
export { default as RentalsFinder } from './ui/rentals/RentalsFinder.vue'
