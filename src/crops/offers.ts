// What other areas may use of the crops.
import { whenNeeded } from '../platform/browser.ts'
import { components } from './ui/registered.ts'

export type { BulkEditItem } from './data/cells.ts'
/** The crops of several fields at once. */
export const CropBulkEditModal = whenNeeded(components.CropBulkEditModal)
/** Says how many crops go, and in which years, before they do. */
export { askToRemoveCrops } from './ui/removing.ts'
/** One crop: `<Fields_crop_form_modal :crop :show-dialog :on-success-callback />` */
export { default as Fields_crop_form_modal } from './ui/Fields_crop_form_modal.vue'
