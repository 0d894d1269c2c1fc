import { latinise, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { holdsSeed, storesFor, takesHarvest } from '../../stores/data/cropCards.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { type StoreItem, StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, ActivitiesApi, type Activity } from '../data/activities.ts'
import { bringingCrop, daysAround, fillingNear, isOfSameCrop, storedBy } from '../data/storedAlready.ts'

answer(ActivitiesApi.getCropCards, () => {
  const cards = StoreItems.find(ownedWhere({ type: StoreItems.TYPE.CROP, archived: null })).frozen()
  const ids = (of: typeof cards) => of.map(({ _id }) => _id)
  const { stores, isUsual } = storesFor('crop', true)
  return {
    seed: ids(cards.filter(holdsSeed)),
    seedAlone: ids(cards.filter(card => !takesHarvest(card))),
    newIn: stores.map(({ _id, name }) => ({ _id, name })),
    takesNew: isUsual,
  }
})

/** Diesel that somebody has filled up by hand from the farm's own tanks. */
function fillings(which: Selector) {
  const tanks = StoreItems.getDieselItems().map(({ _id }) => _id)
  const fromTanks = { store_item_id: { $in: tanks }, direction: ItemMoves.DIRECTION_OUT, activity_id: null }
  const fields = { machine_id: 1, date: 1 } as const
  return ItemMoves.find(ownedWhere({ archived: null, ...fromTanks, ...which }), { fields }).frozen()
}
/** When the machine was filled up from the farm's tanks around a day. */
const filledNear = ({ machine_id, day }: { machine_id: string; day: Date }) =>
  fillingNear(
    fillings({ machine_id, date: daysAround(day) }).map(({ date }) => date),
    day,
  )
answer(ActivitiesApi.getFillingNear, filledNear)
answer(ActivitiesApi.getLatestFillings, () =>
  fillings({ machine_id: { $ne: null }, date: { $gte: daysAround(daysAround(new Date()).$gte).$gte } }).map(
    ({ machine_id, date }) => ({ machine_id: machine_id!, date }),
  ),
)

/** When another work has last brought the crop of these fields to the stores, and on which of the cards that are meant. */
function storedCrop(asked: Parameters<typeof bringingCrop>[0], isMeant = (_: Readonly<StoreItem>) => true) {
  const cards = StoreItems.find(ownedWhere({ type: StoreItems.TYPE.CROP, archived: null })).frozen()
  const others = bringingCrop(
    asked,
    cards.filter(isMeant).map(({ _id }) => _id),
  )
  return others && storedBy(Activities.find(ownedWhere(others), { sort: { from_date: -1 }, limit: 1 }).frozen()[0])
}
answer(ActivitiesApi.getStoredCrop, asked => storedCrop(asked))

/** Whether another work has stored the same crop. What has a name of its own, as straw, has a card of its own too. */
function isStoredAlready({ activity_type = '', activity_data, land_areas = [], from_date }: Activity): boolean {
  const { store_item_id: card, product_name: named, crop_id } = activity_data ?? {}
  const fieldIds = land_areas.map(area => area.land_area_id)
  const own = card === StoreItems.CREATE_NEW_STORE_SELECT_VALUE ? crop_id : card
  const isSame = ({ _id, name }: Readonly<StoreItem>) =>
    named ? latinise(named) === latinise(name ?? '') : !own || isOfSameCrop(own, [_id])
  return !!storedCrop({ activity_type, fieldIds, day: from_date }, isSame)
}

/**
 * Two who write without a signal don't know of each other, and both forms fill in the usual store. Whichever work comes
 * second gets what its form would have proposed with a signal; what somebody has chosen stays.
 */
function settleStores(draft: Activity): void {
  const { activity_data, fuel, machine_id, from_date: day, done, is_not_confirmed } = draft
  // nothing is stored until it is done
  if (done === false || is_not_confirmed) return
  const settled = <P extends object>(
    { store_filled_in: _, ...part }: P & { store_filled_in?: unknown },
    isTwice: boolean,
  ) => ({
    ...part,
    ...(isTwice && { store_item_id: StoreItems.DO_NOT_USE_STORE }),
  })
  if (activity_data?.store_filled_in) draft.activity_data = settled(activity_data, isStoredAlready(draft))
  if (fuel?.store_filled_in) draft.fuel = settled(fuel, !!machine_id && !!filledNear({ machine_id, day }))
}
Activities.before.insert.push(settleStores)
Activities.before.update.push(settleStores)
