import { t } from '../../platform/data.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Stores } from '../../stores/data/stores.ts'
import type { Activity } from '../data/activities.ts'

interface Option {
  label: string
  value: string
}

/** The farm's cards of diesel, beside the one that is chosen already. */
export const dieselCards = (chosen?: string | null): Option[] =>
  StoreItems.getDieselItems()
    .filter(card => !card.archived || card._id === chosen)
    .map(({ _id, name, store_id }) => ({
      label: `${Stores.findOne(store_id)?.name ?? t('packages.ui-activities.components.ActivityMachinesPeople.labels.unknownStore')} / ${name}`,
      value: _id,
    }))

/** What a small window offers; nothing where the farm has no tank. */
export function ownOrStation(chosen?: string | null): Option[] {
  const cards = dieselCards(chosen)
  return cards.length ? [...cards, StoreItems.getDoNotUseFuelStoreOption()] : []
}

/** Where the diesel of a work can have come from. */
export const fuelStores = (chosen?: string | null): Option[] => [
  ...dieselCards(chosen),
  StoreItems.getDoNotUseFuelStoreOption(),
  {
    label: t('packages.ui-activities.components.ActivityMachinesPeople.labels.newFuelStore'),
    value: StoreItems.CREATE_NEW_STORE_SELECT_VALUE,
  },
]

/** Diesel comes from where the machine took it last; without a store its tank would seem full. */
export function lastFuelStore(works: readonly Activity[] | undefined, machine: string): string | null | undefined {
  return works?.find(work => work.machine_id === machine && work.fuel?.consumed)?.fuel?.store_item_id
}
