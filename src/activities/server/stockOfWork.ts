import { ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { holdsSeed, storesFor, takesHarvest } from '../../stores/data/cropCards.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, ActivitiesApi } from '../data/activities.ts'
import { bringingCrop, daysAround, fillingNear, storedBy } from '../data/storedAlready.ts'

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
answer(ActivitiesApi.getFillingNear, ({ machine_id, day }) =>
  fillingNear(
    fillings({ machine_id, date: daysAround(day) }).map(({ date }) => date),
    day,
  ),
)
answer(ActivitiesApi.getLatestFillings, () =>
  fillings({ machine_id: { $ne: null }, date: { $gte: daysAround(daysAround(new Date()).$gte).$gte } }).map(
    ({ machine_id, date }) => ({ machine_id: machine_id!, date }),
  ),
)

answer(ActivitiesApi.getStoredCrop, asked => {
  const cards = StoreItems.find(ownedWhere({ type: StoreItems.TYPE.CROP, archived: null })).frozen()
  const others = bringingCrop(
    asked,
    cards.map(({ _id }) => _id),
  )
  return others && storedBy(Activities.find(ownedWhere(others), { sort: { from_date: -1 }, limit: 1 }).frozen()[0])
})
