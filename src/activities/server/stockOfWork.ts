import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { addDays, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { holdsSeed, storesFor, takesHarvest } from '../../stores/data/cropCards.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, ActivitiesApi } from '../data/activities.ts'
import { all, live, onFields } from '../data/filterQuery.ts'
import { confirmed, notPlanned } from '../data/finderQueries.ts'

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

const otherWay: Readonly<Record<string, string>> = {
  [ActivityType.MOVING]: ActivityType.HARVESTING,
  [ActivityType.HARVESTING]: ActivityType.MOVING,
}

/** Beets lie beside their field for weeks before they are carried away, so the same days count as for diesel. */
answer(ActivitiesApi.getStoredCrop, ({ activity_type, fieldIds, day }) => {
  const other = otherWay[activity_type]
  if (!other || !fieldIds.length) return undefined
  const cards = StoreItems.find(ownedWhere({ type: StoreItems.TYPE.CROP, archived: null })).frozen()
  const around = { $gte: startOfDay(addDays(day, -DAYS)), $lte: endOfDay(addDays(day, DAYS)) }
  const stored = {
    activity_type: other,
    from_date: around,
    'activity_data.store_item_id': { $in: cards.map(({ _id }) => _id) },
    'activity_data.item_move_id': { $ne: null },
  }
  const [work] = Activities.find(all(ownedWhere(stored), live, confirmed, notPlanned, onFields(fieldIds)), {
    sort: { from_date: -1 },
    limit: 1,
  }).frozen()
  const card = work?.activity_data?.store_item_id
  return work && card ? { day: work.from_date, card } : undefined
})
