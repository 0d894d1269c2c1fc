import { computed } from 'vue'
import { useSubscription } from '../../../platform/browser.ts'
import { Fields, FieldsApi } from '../../data/fields.ts'

/** The fields that a part was divided off from, the latest first: what was done and grew there belongs to its land too. */
export function useFormerLand(fieldId: () => string | undefined) {
  const former = computed(() => {
    const ids: string[] = []
    let before = Fields.findOne(fieldId() ?? '')?.previous_field_id
    while (before && !ids.includes(before)) {
      ids.push(before)
      before = Fields.findOne(before)?.previous_field_id
    }
    return ids
  })
  useSubscription(FieldsApi.PUB.ALL, () => (former.value.length ? [former.value] : undefined))
  return former
}
