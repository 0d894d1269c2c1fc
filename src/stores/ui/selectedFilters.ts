// Chips of the filters in force: those of the warehouses look as everywhere.
export { BaseSelectedFilters as default } from '../../widgets/offers.ts'
