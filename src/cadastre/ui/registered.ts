/*
 * Offers the area's components as functions that import them when called, so their code isn't
 * loaded before.
 */
import { type Area, loadStores } from '../../platform/browser.ts'

export const components = {
  CuzkMapHelp: () => import('./map/CuzkMapHelp.vue'),
  CuzkPlatsFilters: () => import('./parcels/CuzkPlatsFilters.vue'),
  CuzkPlatsSelectedFilters: () => import('./parcels/CuzkPlatsSelectedFilters.vue'),
  Cuzk_settings_form: () => import('./requests/Cuzk_settings_form.vue'),
  CuzkSidePanel: () => import('./map/CuzkSidePanel.vue'),
  /** Brings its store to whichever page shows it. */
  async CuzkPropertySheetFinder() {
    // Both load at once, and the finder is handed over only when its store is there too.
    const [finder] = await Promise.all([import('./CuzkPropertySheetFinder.vue'), loadStores(['cuzkPlatUserDataStore'])])
    return finder
  },
} satisfies Area['components']
