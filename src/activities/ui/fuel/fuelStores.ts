import { t } from '../../../platform/data.ts'
import { StoreItems } from '../../../stores/data/storeItems.ts'
import { Stores } from '../../../stores/data/stores.ts'
import type { Activity } from '../../data/activities.ts'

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

export const newFuelStore = (): Option => ({
  label: t('packages.ui-activities.components.ActivityMachinesPeople.labels.newFuelStore'),
  value: StoreItems.CREATE_NEW_STORE_SELECT_VALUE,
})

type Fuelled = Pick<Activity, 'fuel' | 'refueling_id'>

/**
 * The latest of these works for which somebody has said where its diesel was from. What forms have filled in since only goes on with
 * that, and a phone without a signal may not have known it.
 */
function lastFuelled<W extends Fuelled>(works: readonly W[]): W | undefined {
  const fuelled = works.filter(({ fuel }) => fuel?.consumed)
  const isSaid = ({ fuel, refueling_id }: W) => !!refueling_id || (!!fuel?.store_item_id && !fuel.store_filled_in)
  return fuelled.find(isSaid) ?? fuelled[0]
}

/** Where these works had their last diesel from. What a filling station has measured came from there. */
export function lastFuelStore(works: readonly Fuelled[]): string | null {
  const { fuel, refueling_id } = lastFuelled(works) ?? {}
  return fuel?.store_item_id || (refueling_id ? StoreItems.DO_NOT_USE_STORE : null)
}

/**
 * The same, for the next work of their machine. What it had been filled up with by hand had left the tank before, so works near
 * a filling name none, and say nothing of where it will have its diesel from.
 */
export async function nextFuelStore(
  works: readonly (Fuelled & Pick<Activity, 'from_date'>)[],
  filledNear: (day: Date) => Promise<unknown>,
): Promise<string | null> {
  const last = lastFuelled(works)
  const namesNone = ({ fuel }: Fuelled) => fuel?.store_item_id === StoreItems.DO_NOT_USE_STORE
  const isByHand = last && namesNone(last) && !last.refueling_id && (await filledNear(last.from_date))
  return lastFuelStore(isByHand ? works.filter(work => !namesNone(work)) : works)
}

/** What is told of a machine's diesel; null is nothing, undefined is not known yet. */
interface Told {
  /** When it was filled up by hand: what it burns has left the stock then. */
  filledUp: Date | null | undefined
  /** The store that it took its diesel from last. */
  last: string | null | undefined
}

/**
 * Where diesel most likely comes from; an empty text where somebody has to say, undefined as long as that isn't known. Of
 * work without a machine only the farm's own tank is known.
 */
export function usualFuelStore(tanks: readonly string[], machine?: Told): string | undefined {
  const only = tanks.length === 1 ? tanks[0]! : ''
  if (!machine) return only
  const { filledUp, last } = machine
  if (filledUp) return StoreItems.DO_NOT_USE_STORE
  if (last && [...tanks, StoreItems.DO_NOT_USE_STORE].includes(last)) return last
  return last === undefined || filledUp === undefined ? undefined : only
}
