import { shallowRef } from 'vue'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { act } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'

/** Which crop is edited beside a form of works; `<Fields_crop_form_modal v-bind="crops.dialog" />` shows it. */
export function useCropEditing() {
  const crop = shallowRef<object>()
  function done() {
    crop.value = undefined
    // what has been typed into the form stays
    void act('activitiesStore/loadActivityCropInfo')
  }
  return {
    get dialog() {
      return { crop: crop.value, showDialog: !!crop.value, onSuccessCallback: done }
    },
    openers: {
      openAddCropModal: (fieldId: string) => void (crop.value = FieldCrops.createNew(fieldId)),
      openEditCropModal(cropId: string) {
        crop.value = FieldCrops.findOne(cropId)
        if (!crop.value) feedback('packages.ui-activities.components.VOrvActivityFormDialog.feedbacks.noCrop', 5000)
      },
    },
    close: () => void (crop.value = undefined),
  }
}
