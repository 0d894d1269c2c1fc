import { computed } from 'vue'
import { useAnswer, useSubscription } from '../../../platform/browser.ts'
import { FieldsApi } from '../../data/fields.ts'

/** The fields that this one was made of, the latest first: what was done and grew there belongs to its land too. */
export function useFormerLand(fieldId: () => string | undefined) {
  const found = useAnswer(() => {
    const id = fieldId()
    return id ? FieldsApi.getFormerLand.call(id) : undefined
  })
  const former = computed(() => (fieldId() ? (found.value ?? []) : []))
  useSubscription(FieldsApi.PUB.ALL, () => (former.value.length ? [former.value] : undefined))
  return former
}
