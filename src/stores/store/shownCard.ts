import { act } from '../../platform/browser.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { changeOf, cropsOf, noteOf, priceOf } from '../data/moveFigures.ts'
import type { StoreItem } from '../data/storeItems.ts'
import { type Store, StoresApi } from '../data/stores.ts'
import { optionNames } from './optionNames.ts'

/** The card with the names of what it holds. */
export type ShownStoreItem = StoreItem & {
  /** What it holds today; moves of later days are still to come. */
  left?: number
  companyBranch?: string
  crop?: string
  fertilizer?: string
  landArea?: string
  plantsProtection?: string
}
/** A move with all that the table tells of it. */
export type DecoratedMove = ItemMove & {
  typeText: string
  unit: string | undefined
  change: number
  /** The note, with what else is to be said of the move. */
  told: string | undefined
  price?: number
  activityCrop?: string
  machine?: string
}

/** What a card's record names, by the name of the text that is shown for it. */
const named = [
  ['crop', 'crop_id', 'crops', 'fetchCropsOptions'],
  ['fertilizer', 'fertilizer_id', 'fertilizers', 'fetchFertilizersOptions'],
  ['landArea', 'land_area_id', 'landAreas', 'fetchLandAreasOptions'],
  ['plantsProtection', 'plants_protection_id', 'plantsProtections', 'fetchPlantsProtectionsOptions'],
] as const

/** Gives the card's store, and fetches the names of what the card holds and of the machines of its moves. */
export async function fetchStoreAndNames(
  storeItem: StoreItem,
  itemMoves: readonly ItemMove[] = [],
): Promise<Store | null> {
  const machines = itemMoves.flatMap(move => move.machine_id || [])
  const [[store]] = await Promise.all([
    StoresApi.getStores.call({ list: [storeItem.store_id] }),
    // the whole list has only the machines that are there to be chosen
    machines.length && act('storesStore/fetchMachinesOptions', { list: machines }),
    ...named.map(([, field, , action]) => {
      const id = storeItem[field]
      return id && act(`storesStore/${action}`, { list: [id] })
    }),
  ])
  return store ?? null
}

/** The card with the names that have been fetched. */
export function withNames(storeItem: StoreItem): ShownStoreItem {
  const { nameOf, branchOf } = optionNames()
  const names = named.flatMap(([name, field, list]) => {
    const id = storeItem[field]
    return id ? [[name, nameOf(list, id)]] : []
  })
  const companyBranch = branchOf(storeItem.company_branch_id)
  const texts = Object.fromEntries(names) as Partial<ShownStoreItem>
  return { ...storeItem, ...texts, ...(companyBranch !== undefined && { companyBranch }) }
}

/** Moves of a card as its table tells them. */
export function movesInWords({ unit }: StoreItem, itemMoves: readonly ItemMove[]): DecoratedMove[] {
  const { nameOf } = optionNames()
  return itemMoves.map(move => {
    const [price, activityCrop] = [priceOf(move), cropsOf(move)]
    return {
      ...move,
      typeText: ItemMoves.getTypesOptionLabel(move.type),
      unit,
      change: changeOf(move),
      told: noteOf(move, unit),
      ...(price !== undefined && { price }),
      ...(activityCrop !== undefined && { activityCrop }),
      ...(move.machine_id && { machine: nameOf('machines', move.machine_id) }),
    }
  })
}
