// What other areas may use of the cadastre's screens.
import { whenNeeded } from '../platform/browser.ts'
import { components } from './ui/registered.ts'

/** A parcel by its number, over the page that names it. */
export const CuzkPlatDetailDialog = whenNeeded(() => import('./ui/parcel/CuzkPlatDetailDialog.vue'))
/** Finds one of the farm's property sheets by its number, and picks an owner on it. */
export const CuzkPropertySheetFinder = whenNeeded(components.CuzkPropertySheetFinder)
/** How many of something a filter names, with what picks one more. */
export { default as PickedMany } from './ui/parcels/PickedMany.vue'
