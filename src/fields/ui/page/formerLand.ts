import { computed } from 'vue'
import { useAnswer, useSubscription } from '../../../platform/browser.ts'
import { FieldsApi } from '../../data/fields.ts'

/** The fields that these were made of, the latest first: what was done and grew there belongs to their land too. */
export function useFormerLand(fieldIds: () => readonly string[]) {
  const found = useAnswer(() => {
    const ids = fieldIds()
    return ids.length ? FieldsApi.getFormerLand.call([...ids]) : undefined
  })
  const shares = computed(() => new Map(fieldIds().length ? found.value?.map(({ _id, share }) => [_id, share]) : []))
  const former = computed(() => [...shares.value.keys()])
  useSubscription(FieldsApi.PUB.ALL, () => (former.value.length ? [former.value] : undefined))
  /** Without an answer the field's own records are all there is. */
  const ready = () => !fieldIds().length || found.state.ready || !!found.state.failure
  return { former, shares, ready }
}
