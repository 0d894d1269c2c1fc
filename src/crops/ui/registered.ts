/*
 * Maps names of components to functions that import them when they are first needed. Those wrapped
 * in withStore come only with two stores loaded; the others are imported alone.
 */
import { type Area, loadStores } from '../../platform/browser.ts'

/** What edits crops needs their store, on whichever page it is opened. */
const withStore =
  <Shown>(load: () => Promise<Shown>) =>
  async (): Promise<Shown> => {
    // Both loads run side by side, and the component is handed over after both, so it can read the
    // stores from its first moment. If either fails, the whole load does.
    const [shown] = await Promise.all([load(), loadStores(['cropsStore', 'filterSetsStore'])])
    return shown
  }

export const components = {
  CropBulkEditModal: withStore(() => import('./CropBulkEditModal.vue')),
  CropBulkEditSelect: withStore(() => import('./grid/CropBulkEditSelect.vue')),
  CropBulkEditSelectYear: withStore(() => import('./grid/CropBulkEditSelectYear.vue')),
  CropEditModal: withStore(() => import('./CropEditModal.vue')),
  CropsFilters: withStore(() => import('./filters/CropsFilters.vue')),
  CropsPanel: () => import('./overview/CropsPanel.vue'),
  CropsSelectedFilters: withStore(() => import('./filters/CropsSelectedFilters.vue')),
  CropsToolbar: withStore(() => import('./CropsToolbar.vue')),
  Fields_crop_form_modal: () => import('./Fields_crop_form_modal.vue'),
} satisfies Area['components']
