export { RentalsFinder as default } from '../../../rentals/offers.ts'
