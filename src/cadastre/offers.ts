// What other areas may use of the cadastre's screens.
import { whenNeeded } from '../platform/browser.ts'
import { components } from './ui/registered.ts'

/** Finds one of the farm's property sheets by its number, and picks an owner on it. */
export const CuzkPropertySheetFinder = whenNeeded(components.CuzkPropertySheetFinder)
