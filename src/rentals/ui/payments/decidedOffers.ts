import { reactive, shallowRef, watch } from 'vue'
import type { OfferedPayment } from '../../data/payments.ts'

export const keyOf = ({ term_id, period, doubt }: OfferedPayment) => [term_id, period, doubt].join()

/** Offers in their places. What was decided stays where it stood: the next one would come under a finger that taps twice. */
export function useDecided(offers: () => readonly OfferedPayment[]) {
  const decided = reactive(new Set<string>())
  const busy = reactive(new Set<string>())
  const shown = shallowRef<readonly OfferedPayment[]>([])
  watch(
    offers,
    now => {
      const left = new Map(now.map(offer => [keyOf(offer), offer]))
      const stay = shown.value.flatMap(offer => {
        const key = keyOf(offer)
        const again = left.get(key)
        left.delete(key)
        // there is more to decide, as when the price was raised once more
        if (again) decided.delete(key)
        return again ?? (decided.has(key) || busy.has(key) ? offer : [])
      })
      shown.value = [...stay, ...left.values()]
    },
    { immediate: true },
  )

  return {
    get shown() {
      return shown.value
    },
    isDecided: (offer: OfferedPayment) => decided.has(keyOf(offer)),
    isBusy: (offer: OfferedPayment) => busy.has(keyOf(offer)),
    /** An offer is done once the server has said so. */
    async decide(offer: OfferedPayment, work: () => Promise<boolean>) {
      const key = keyOf(offer)
      busy.add(key)
      if (await work().finally(() => busy.delete(key))) decided.add(key)
    },
  }
}
