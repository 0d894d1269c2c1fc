import { shallowRef } from 'vue'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { EDIT_CROPS } from '../../../fields/data/permissions.ts'
import { act } from '../../../platform/browser.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { feedback } from '../../../widgets/offers.ts'

/** Which crop is edited beside a form of works; `<Fields_crop_form_modal v-bind="crops.dialog" />` shows it. */
export function useCropEditing() {
  const crop = shallowRef<object>()
  function done() {
    crop.value = undefined
    // what has been typed into the form stays
    void act('activitiesStore/loadActivityCropInfo')
  }
  const openAddCropModal = (fieldId: string) => void (crop.value = FieldCrops.createNew(fieldId))
  function openEditCropModal(cropId: string) {
    crop.value = FieldCrops.findOne(cropId)
    if (!crop.value) feedback('packages.ui-activities.components.VOrvActivityFormDialog.feedbacks.noCrop', 5000)
  }
  return {
    get dialog() {
      return { crop: crop.value, showDialog: !!crop.value, onSuccessCallback: done }
    },
    /** Who records no crops may still read what is known of one. */
    get openers() {
      return { ...(EDIT_CROPS.some(userIsInRoleOrIsCompanyAdmin) && { openAddCropModal }), openEditCropModal }
    },
    close: () => void (crop.value = undefined),
  }
}
