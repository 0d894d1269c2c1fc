import { watch } from 'vue'
import { isRemembering, useSubscription, whenSettled } from '../../platform/browser.ts'
import { StoreItems } from '../data/storeItems.ts'
import { Stores } from '../data/stores.ts'

/** Loads the page anew when a colleague has changed a store, a card, or what is left on it. */
export function useFollowing(load: () => unknown): void {
  const lists = [useSubscription(Stores.PUB.ALL), useSubscription(StoreItems.PUB.ALL)]
  const versions = () =>
    [...Stores.find().frozen(), ...StoreItems.find().frozen()].map(({ _id, updated }) => `${_id} ${+(updated ?? 0)}`)
  whenSettled(() => (lists.every(list => list.ready()) ? versions().join() : undefined), load)
  // what the device has told without a signal may be older than the cards that the page has
  watch(isRemembering, is => is || load())
}
