import { builtInTypes } from '../../../activities/data/tables/typesOfWork.ts'
import { cropsDuring } from '../../../activities/data/harvestedCrop.ts'
import { UserActivities } from '../../../activities/data/userActivities.ts'
import type { Activity } from '../../../activities/data/activityRecords.ts'
import { ActivityType } from '../../../core/data/activityTypes.ts'
import { Fuel } from '../../../core/data/fuel.ts'
import { Units } from '../../../core/data/units.ts'
import { Failure, ownedWhere, t } from '../../../platform/data.ts'
import { isSameName, isStraw, StoreItems } from '../../data/storeItems.ts'
import type { CardWanted } from '../../data/storeItemsApi.ts'
import type { Direction, ItemMoveType } from '../../data/tables/types.ts'

/** One product that work takes from a store or brings into one. */
export interface MovedProduct {
  direction: Direction
  type: ItemMoveType
  card: string | undefined
  amount: number
  /** Often one per hectare. */
  unit: string
  /** What a new card is made for. */
  product(): CardWanted
}

/** Archived, proposed and planned work takes nothing from the stores. */
export const countsInStores = ({ archived, is_not_confirmed, planned, done }: Activity): boolean =>
  !archived && !is_not_confirmed && (!planned || !!done)

const { TYPE, DO_NOT_USE_STORE } = StoreItems
const inputProduct: Partial<Record<string, (id: string | undefined) => CardWanted>> = {
  fertilizer: id => ({ type: TYPE.FERTILIZER, ...(id && { fertilizer_id: id }) }),
  protection: id => ({ type: TYPE.PLANTS_PROTECTION, ...(id && { plants_protection_id: id }) }),
  crop: id => ({ type: TYPE.CROP, ...(id && { crop_id: id }) }),
}

const named = (name: string | undefined) => (name ? { name } : {})

/** What grew on the first field of the work that has a crop, else what its people say. */
function harvested(work: Activity): CardWanted {
  const { land_areas = [], activity_data } = work
  const fieldIds = land_areas.map(area => area.land_area_id)
  const cropOn = cropsDuring(work, fieldIds)
  let grown: ReturnType<typeof cropOn>
  for (const id of fieldIds) if ((grown = cropOn(id))) break
  const crop = grown ?? activity_data
  const typed = activity_data?.product_name
  const name = typed || crop?.crop_name
  // all harvests that nobody has named would be on one card
  if (!name) throw new Failure(422, 'activities.harvest.unnamed')
  const new_in = activity_data?.new_in
  return {
    name,
    isNamed: !!typed && !isSameName(typed, crop?.crop_name),
    type: isStraw(name) ? TYPE.BEDDINGS : TYPE.CROP,
    // what straw is sold for belongs to its crop too
    ...(crop?.crop_id && { crop_id: crop.crop_id }),
    ...(new_in && { new_in }),
  }
}

function product(work: Activity): MovedProduct | undefined {
  const { activity_type, activity_data: data } = work
  if (!data?.store_item_id) return undefined
  const into = (type: ItemMoveType, amount = 0, unit = '', wanted: () => CardWanted): MovedProduct => ({
    direction: 1,
    type,
    card: data.store_item_id,
    amount,
    unit,
    product: wanted,
  })
  switch (activity_type) {
    case ActivityType.HARVESTING:
      return into('harvest', data.yield, data.yield_unit, () => harvested(work))
    case ActivityType.MOVING:
      return into('production', data.amount, data.unit, () => harvested(work))
    case ActivityType.MOVINGTOFIELD: {
      const heap = work.land_areas?.[0]?.land_area_id
      return into('production', data.amount, data.unit, () => ({
        ...inputProduct.fertilizer!(data.fertilizer_id),
        ...named(data.fertilizer_name),
        ...(heap && { land_area_id: heap }),
      }))
    }
  }
  if (!activity_type || builtInTypes.has(activity_type)) return undefined
  // what work of a type has brought stays in the store when the farm gives up the type, or its product
  const own = UserActivities.findOne(ownedWhere({ type_id: activity_type }))
  return into('production', data.yield, data.yield_unit, () => ({
    type: own?.store_item_type ?? TYPE.PRODUCT,
    name: data.product_name ?? own?.product_name ?? own?.name ?? activity_type,
  }))
}

/** All that the work moves, by names that stay the same when it is saved again. */
export function partsOf(work: Activity): Map<string, MovedProduct> {
  const parts = new Map<string, MovedProduct>()
  for (const input of work.inputs ?? []) {
    const { id, input_type, input_id, input_name, dose = 0, dose_unit = '', store_item_id } = input
    const wanted = inputProduct[input_type] ?? (() => ({ type: TYPE.OTHER }))
    parts.set(`input ${id}`, {
      direction: -1,
      type: 'use',
      card: store_item_id,
      amount: dose,
      unit: dose_unit,
      product: () => ({ ...wanted(input_id), ...named(input_name) }),
    })
  }
  const litres = Fuel.getFuelTaken(work) ?? 0
  parts.set('fuel', {
    direction: -1,
    type: 'use',
    card: work.fuel?.store_item_id,
    amount: litres,
    unit: Units.L.value,
    product: () => ({ type: TYPE.FUEL, fuel: Fuel.TYPE.DIESEL, name: t('common.fuel.diesel') }),
  })
  const made = product(work)
  if (made) parts.set('product', made)
  for (const [name, { card, amount }] of parts)
    if (!card || card === DO_NOT_USE_STORE || !(amount > 0)) parts.delete(name)
  return parts
}

interface Link {
  store_item_id: string | undefined
  item_move_id: string | undefined
}

/**
 * The names of cards and moves that are new in the work, by what `linked` says of each part. They are written alone: what
 * else stands beside them others may have changed since, such as the litres of a filling station.
 */
export function newLinks(
  work: Activity,
  linked: (part: string) => Link | undefined,
): Record<string, string | undefined> {
  const links: Record<string, string | undefined> = {}
  const renew = (part: string, path: string, holder: { [name in keyof Link]?: string | undefined } | undefined) => {
    const link = linked(part) ?? { store_item_id: holder?.store_item_id, item_move_id: undefined }
    for (const name of ['store_item_id', 'item_move_id'] as const)
      if (link[name] !== holder?.[name]) links[`${path}.${name}`] = link[name]
  }
  work.inputs?.forEach((input, i) => renew(`input ${input.id}`, `inputs.${i}`, input))
  renew('fuel', 'fuel', work.fuel)
  renew('product', 'activity_data', work.activity_data)
  return links
}
