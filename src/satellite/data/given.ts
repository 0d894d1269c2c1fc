// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { VultusImagery as theVultusImagery } from './imagery.ts'

export const VultusImagery = Object.assign(theVultusImagery, {
  removeByFieldId(fieldId: string) {
    return theVultusImagery.remove({ field_id: fieldId })
  },
})
