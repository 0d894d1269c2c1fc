import { type Area, loadStores } from '../../platform/browser.ts'

export const components = {
  /** Brings its store to whichever page shows it. */
  async CuzkPropertySheetFinder() {
    const [finder] = await Promise.all([import('./CuzkPropertySheetFinder.vue'), loadStores(['cuzkPlatUserDataStore'])])
    return finder
  },
} satisfies Area['components']
