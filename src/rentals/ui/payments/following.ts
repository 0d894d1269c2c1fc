import { useSubscription, whenSettled } from '../../../platform/browser.ts'
import { Payments, PaymentsApi } from '../../data/payments.ts'
import { Rentals } from '../../data/rentals.ts'

/**
 * Loads payments anew when anybody has paid one, or changed a lease that they come from. Gives the loading for what is done
 * on the page itself, which needn't be followed then.
 */
export function useFollowing<R>(load: () => R): () => R {
  const latest = useSubscription(PaymentsApi.PUB.LATEST)
  const versions = () =>
    [...Payments.find().frozen(), ...Rentals.find().frozen()].map(({ _id, updated }) => `${_id} ${+(updated ?? 0)}`)
  const drop = whenSettled(() => (latest.ready() ? versions().join() : undefined), load)
  return () => {
    drop()
    return load()
  }
}
