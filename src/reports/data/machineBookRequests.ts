import { ALL } from '../../widgets/data/filterList.ts'
import type { Filters } from '../../widgets/data/filters.ts'
import { landWorkAsked } from './bookRequests.ts'
import type { FuelBookAsked } from './fuel.ts'

function worksAsked(filters: Filters) {
  const { season: _, driverIds, ...asked } = landWorkAsked(filters)
  return { asked: { ...asked, showTransports: filters.showTransports as boolean | string }, driverIds }
}

/** What the books of machines ask the server for, out of the filters that stand in their panel. */
export function machinesAsked(filters: Filters) {
  const { asked, driverIds } = worksAsked(filters)
  return { ...asked, ...(driverIds && { driversIds: driverIds }) }
}

/** Without drives the fuel book has the works on land alone, whosever it is. */
export function fuelAsked(filters: Filters) {
  const { asked, driverIds } = worksAsked(filters)
  const customAttributes = filters.customAttributes as FuelBookAsked['customAttributes']
  return {
    ...(!asked.showTransports && { customer: ALL }),
    ...asked,
    ...(driverIds && { driverIds }),
    ...(customAttributes && { customAttributes }),
  }
}
