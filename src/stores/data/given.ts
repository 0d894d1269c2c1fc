// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { Units } from '../../core/data/units.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { currentCaller, same, securityQueryWrapper } from '../../platform/data.ts'
import { ItemMoves as theItemMoves } from './itemMoves.ts'
import {
  type CardOption,
  cards,
  newCrop,
  newStore,
  onHeap,
  option,
  StoreHelpers as theStoreHelpers,
} from './storeHelpers.ts'
import { StoreItems } from './storeItems.ts'
import { MOVE_TYPES_IN, MOVE_TYPES_OUT } from './tables/types.ts'

export const ItemMoves = Object.assign(theItemMoves, {
  TYPES_IN: MOVE_TYPES_IN,
  TYPES_OUT: MOVE_TYPES_OUT,

  /** The first amount in the second's unit, between kilograms and tonnes alone. */
  getStoreUnitConvertedAmount(a: { amount: number; unit?: string }, b: { unit?: string }): number {
    const [kg, t] = [Units.KG.value, Units.T.value] as string[]
    if (a.unit === kg && b.unit === t) return a.amount / 1000
    return a.unit === t && b.unit === kg ? a.amount * 1000 : a.amount
  },
  findItemMovesByStoreItemId(id: string, userId: string | undefined) {
    return theItemMoves.find(securityQueryWrapper({ archived: null, store_item_id: id }, userId))
  },
})

export const StoreHelpers = Object.assign(theStoreHelpers, {
  /** Of what grows on a field, in its varieties. */
  getFieldCropStoresOptions(
    landAreaId: string | null | undefined,
    from: Date,
    to: Date,
    chosen?: string | null,
  ): CardOption[] {
    const me = currentCaller().userId
    const crop = landAreaId ? FieldCrops.findByLandAreaIdWithGroups(landAreaId, from, to, me).fetch()[0] : undefined
    if (!crop) return [newCrop()]
    const sown = crop.varieties ?? []
    const found = cards({ type: StoreItems.TYPE.CROP, crop_id: crop.crop_id }, chosen).filter(({ varieties = [] }) =>
      sown.length ? sown.every(variety => varieties.some(held => same(held, variety))) : !varieties.length,
    )
    return [...found.map(option), newCrop()]
  },
  movingStoresOptions: (
    landAreaId?: string | null,
    fertilizerId?: string | null,
    chosen?: string | null,
  ): CardOption[] => [...cards(onHeap(landAreaId, fertilizerId), chosen).map(option), newStore()],
})
