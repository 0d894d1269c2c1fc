import { shallowRef } from 'vue'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { addDays, startOfDay } from '../../core/data/dates.ts'
import { FieldCrops } from '../data/fieldCrops.ts'
import { FieldsGroups } from '../data/fieldsGroups.ts'
import { alive, overlapping } from '../data/validity.ts'

/**
 * A new crop is offered for this year, or for the time after what grows there: nobody comes to end that before its harvest.
 */
function nextCrop(fieldId?: string, groupId?: string) {
  const offered = FieldCrops.createNew(fieldId, groupId)
  const members = groupId ? FieldsGroups.findOne(groupId)?.land_areas : undefined
  const fields = members?.map(member => member.land_area_id) ?? [fieldId ?? '']
  const places = [{ land_area_id: { $in: fields } }, ...(groupId ? [{ land_areas_group_id: groupId }] : [])]
  const grownDuring = ({ valid_from, valid_to }: typeof offered) =>
    FieldCrops.find({ ...alive, parent_id: null, ...overlapping(valid_from, valid_to), $and: [{ $or: places }] })

  let next = offered
  for (let grown = grownDuring(next).fetch(); grown.length; grown = grownDuring(next).fetch()) {
    // one that stands for years is to be ended first, which the dialog offers
    if (grown.some(crop => !crop.valid_to)) return offered
    const valid_from = startOfDay(addDays(new Date(Math.max(...grown.map(crop => Number(crop.valid_to)))), 1))
    next = { ...offered, valid_from, valid_to: instantAt(yearOf(valid_from), 12, 31) }
  }
  return next
}

/** Which crop the dialog of crops holds; `<Fields_crop_form_modal v-bind="editing.dialog" />` shows it. */
export function useCropEditing() {
  const crop = shallowRef<object>()
  const open = (edited: object | undefined) => void (crop.value = edited)
  return {
    get dialog() {
      return { crop: crop.value, showDialog: !!crop.value, onSuccessCallback: () => open(undefined) }
    },
    add: (fieldId: string) => open(nextCrop(fieldId)),
    addToGroup: (groupId: string) => open(nextCrop(undefined, groupId)),
    edit: (cropId: string) => open(FieldCrops.findOne(cropId)),
  }
}
