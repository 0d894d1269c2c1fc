import { idTime, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { holdsSeed, storesFor, takesHarvest } from '../../stores/data/cropCards.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { isStraw, StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, ActivitiesApi, type Activity } from '../data/activities.ts'
import { bringingCrop, daysAround, fillingNear, storedBy } from '../data/storedAlready.ts'
import { matching } from './lists.ts'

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
answer(ActivitiesApi.getLatestFillings, limit => {
  const recent = daysAround(new Date()).$gte
  const since = daysAround(recent).$gte
  // whether a machine was filled up by hand when its work named no store says where its next diesel comes from
  const older = Activities.find(matching({}), { sort: { from_date: -1 }, limit })
    .frozen()
    .filter(({ from_date, fuel }) => from_date < recent && fuel?.store_item_id === StoreItems.DO_NOT_USE_STORE)
  const first = older.at(-1)?.from_date ?? recent
  const theirs = { $in: older.flatMap(({ machine_id }) => machine_id ?? []) }
  return [
    ...fillings({ machine_id: { $ne: null }, date: { $gte: since } }),
    ...fillings({ machine_id: theirs, date: { $gte: daysAround(first).$gte, $lt: since } }),
  ].map(({ machine_id, date }) => ({ machine_id: machine_id!, date }))
})

answer(ActivitiesApi.getStoredCrop, asked => {
  const cards = StoreItems.find(ownedWhere({ type: StoreItems.TYPE.CROP, archived: null })).frozen()
  const others = bringingCrop(
    asked,
    cards.flatMap(({ _id, name }) => (isStraw(name) ? [] : _id)),
  )
  return others && storedBy(Activities.findOne(ownedWhere(others), { sort: { from_date: -1 } }))
})

interface Stored {
  store_item_id?: string | undefined
  store_filled_in?: boolean | undefined
  item_move_id?: string | undefined
}

/** Whether a form has filled in the store, and nothing has been booked there yet. */
const isProposed = (part: Stored | undefined, before: Stored | undefined) =>
  !!part?.store_filled_in &&
  part.store_item_id !== StoreItems.DO_NOT_USE_STORE &&
  !(part.item_move_id && part.store_item_id === (before ?? part).store_item_id)

/**
 * Two who write without a signal don't know of each other, and both forms fill in the usual store. What was filled up already is not
 * taken from there by the work that comes second; what somebody has chosen stays.
 */
function settleFuel(draft: Activity, before?: Activity): void {
  const { fuel, machine_id, from_date: day, done, is_not_confirmed } = draft
  // nothing is taken until it is done
  if (done === false || is_not_confirmed || !isProposed(fuel, before?.fuel) || !machine_id) return
  if (filledNear({ machine_id, day })) draft.fuel = { ...fuel, store_item_id: StoreItems.DO_NOT_USE_STORE }
}
Activities.before.insert.push(draft => settleFuel(draft))
Activities.before.update.push(settleFuel)

/** Works of one machine since a filling that was written down without a signal: others wait while they are changed. */
const MOST_BURNING = 100

/** Diesel that was filled up is in no work that was booked since: with a signal its form would have known of the filling. */
ItemMoves.after.insert.push(({ _id, activity_id, machine_id, date }) => {
  if (activity_id || !machine_id || !fillings({ _id }).length) return
  const since = { date: daysAround(date), created: { $gte: idTime(_id) } }
  const taken = ItemMoves.find(ownedWhere({ machine_id, activity_part: 'fuel', archived: null, ...since }), {
    sort: { date: -1 },
    limit: MOST_BURNING,
  })
  for (const work of taken.map(move => move.activity_id!))
    if (Activities.findOne(work)?.fuel?.store_filled_in)
      Activities.change(work, { $set: { 'fuel.store_item_id': StoreItems.DO_NOT_USE_STORE } })
})
