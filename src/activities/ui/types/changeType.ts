import { act } from '../../../platform/browser.ts'
import { usualInputs } from '../../store/workingCopy.ts'
import { editedActivity } from '../editedActivity.ts'

/** Turns the work that is being written into another kind; what has been filled in stays as far as that has a place for it. */
export function changeType(newType: string): void {
  const oldType = editedActivity().activity_type
  if (newType === oldType) return
  editedActivity().activity_type = newType
  void act('activitiesStore/handleActivityTypeChange', { newType, oldType })
  const { inputs = [] } = editedActivity()
  if (!inputs.some(input => input.input_id || input.livestock?.feeding_category_id))
    editedActivity().inputs = usualInputs(newType)
}
