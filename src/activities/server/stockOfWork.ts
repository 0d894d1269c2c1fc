import { addDays, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { holdsSeed, storeOfHarvest, takesHarvest } from '../../stores/data/cropCards.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { ActivitiesApi } from '../data/activities.ts'

answer(ActivitiesApi.getCropCards, () => {
  const cards = StoreItems.find(ownedWhere({ type: StoreItems.TYPE.CROP, archived: null })).frozen()
  const ids = (of: typeof cards) => of.map(({ _id }) => _id)
  const { store, isForCrops } = storeOfHarvest()
  return {
    seed: ids(cards.filter(holdsSeed)),
    seedAlone: ids(cards.filter(card => !takesHarvest(card))),
    newIn: store?.name,
    takesNew: isForCrops,
  }
})

/** Whoever fills up every few weeks burns at one work what was filled up before another. */
const DAYS = 30

answer(ActivitiesApi.getFillingNear, ({ machine_id, day }) => {
  const tanks = StoreItems.getDieselItems().map(({ _id }) => _id)
  const filling = (date: Selector, order: 1 | -1) =>
    ItemMoves.findOne(
      ownedWhere({
        archived: null,
        store_item_id: { $in: tanks },
        direction: ItemMoves.DIRECTION_OUT,
        machine_id,
        activity_id: null,
        date,
      }),
      { sort: { date: order } },
    )?.date
  const end = endOfDay(day)
  return (
    filling({ $gte: startOfDay(addDays(day, -DAYS)), $lte: end }, -1) ??
    filling({ $gt: end, $lte: endOfDay(addDays(day, DAYS)) }, 1)
  )
})
