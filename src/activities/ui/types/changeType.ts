import { usualInputs } from '../../store/workingCopy.ts'
import { dispatch, work } from '../work.ts'

/** Turns the work that is being written into another kind; what has been filled in stays as far as that has a place for it. */
export function changeType(newType: string): void {
  const oldType = work().activity_type
  if (newType === oldType) return
  work().activity_type = newType
  void dispatch('handleActivityTypeChange', { newType, oldType })
  const { inputs = [] } = work()
  if (!inputs.some(input => input.input_id || input.livestock?.feeding_category_id))
    work().inputs = usualInputs(newType)
}
