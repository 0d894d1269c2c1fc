import { shallowRef } from 'vue'
import { FieldCrops } from '../data/fieldCrops.ts'

/** Which crop the dialog of crops holds; `<Fields_crop_form_modal v-bind="editing.dialog" />` shows it. */
export function useCropEditing() {
  const crop = shallowRef<object>()
  const open = (edited: object | undefined) => void (crop.value = edited)
  return {
    get dialog() {
      return { crop: crop.value, showDialog: !!crop.value, onSuccessCallback: () => open(undefined) }
    },
    add: (fieldId: string) => open(FieldCrops.createNew(fieldId)),
    addToGroup: (groupId: string) => open(FieldCrops.createNew(undefined, groupId)),
    edit: (cropId: string) => open(FieldCrops.findOne(cropId)),
  }
}
