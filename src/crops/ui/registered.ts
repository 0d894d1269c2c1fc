import { type Area, loadStores } from '../../platform/browser.ts'

/** What edits crops needs their store, on whichever page it is opened. */
const withStore =
  <Shown>(load: () => Promise<Shown>) =>
  async (): Promise<Shown> => {
    const [shown] = await Promise.all([load(), loadStores(['cropsStore'])])
    return shown
  }

export const components = {
  CropBulkEditModal: withStore(() => import('./CropBulkEditModal.vue')),
  CropEditModal: withStore(() => import('./CropEditModal.vue')),
  Fields_crop_form_modal: () => import('./Fields_crop_form_modal.vue'),
} satisfies Area['components']
