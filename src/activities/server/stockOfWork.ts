import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { round } from '../../core/data/numbers.ts'
import { isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { idTime, latinise, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { holdsSeed, storesFor, takesHarvest } from '../../stores/data/cropCards.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { type StoreItem, StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, ActivitiesApi, type Activity } from '../data/activities.ts'
import { all, live, onFields } from '../data/filterQuery.ts'
import { confirmed, notPlanned } from '../data/finderQueries.ts'
import { broughtBy as cropOf } from '../data/harvestedCrop.ts'
import { bringingCrop, daysAround, fillingNear, isOfSameCrop, storedBy } from '../data/storedAlready.ts'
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

type Asked = Parameters<typeof bringingCrop>[0]

/** Nobody carts as many from a field within two months: of more, the last ones count. */
const MOST_LOADS = 300
/** Works that give way to one that comes later: each is held against all loads, and others wait meanwhile. */
const MOST_GIVING_WAY = 20

/** Other works that have brought the crop of these fields to those of the cards that are meant, the last one first. */
function bringing(asked: Asked, isMeant = (_: Readonly<StoreItem>) => true): readonly Readonly<Activity>[] {
  const cards = StoreItems.find(ownedWhere({ type: StoreItems.TYPE.CROP, archived: null })).frozen()
  const others = bringingCrop(
    asked,
    cards.filter(isMeant).map(({ _id }) => _id),
  )
  return others ? Activities.find(ownedWhere(others), { sort: { from_date: -1 }, limit: MOST_LOADS }).frozen() : []
}
answer(ActivitiesApi.getStoredCrop, asked => storedBy(bringing(asked)[0]))

const fieldsOf = ({ land_areas = [] }: Readonly<Activity>) => land_areas.map(area => area.land_area_id)

/** Other works that have stored the same crop. What has a name of its own, as straw, has a card of its own too. */
function storingSame(work: Activity): readonly Readonly<Activity>[] {
  const { _id, activity_type = '', activity_data, from_date } = work
  const { store_item_id: card, product_name: named, crop_id } = activity_data ?? {}
  const own = card === StoreItems.CREATE_NEW_STORE_SELECT_VALUE ? crop_id : card
  const isSame = (one: Readonly<StoreItem>) =>
    named ? latinise(named) === latinise(one.name ?? '') : !own || isOfSameCrop(own, [one._id])
  const asked = { _id, activity_type, fieldIds: fieldsOf(work), day: from_date }
  const found = bringing(asked, isSame)
  return found.length ? found : namedOtherwise(work, bringing(asked))
}

/** Hay is weighed when it is carted, and the harvest was an estimate. */
const ESTIMATED = 0.15

/**
 * What one calls hay the other has harvested as grass: the only harvest of the fields is what was carted, if it is as much. Of
 * other crops that is said of goods alone which one of the two had no card for.
 */
function namedOtherwise(work: Activity, others: readonly Readonly<Activity>[]): readonly Readonly<Activity>[] {
  const unit = Units.getAbsoluteUnit(broughtBy(work)[1] ?? '')
  const isMown = [work, ...others].some(each => isCloverOrGrass(cropOf(each).cropId ?? ''))
  const isNew = work.activity_data?.store_item_id === StoreItems.CREATE_NEW_STORE_SELECT_VALUE
  const alike = others.filter(other => {
    const [one, two] = [amountIn(unit, other), amountIn(unit, work)]
    const difference = round(Math.abs(one - two), 2)
    return isMown ? difference <= ESTIMATED * Math.max(one, two) : !difference && (isNew || !!cropOf(other).product)
  })
  const [same] = alike
  if (!same) return []
  const ofThoseDays = { activity_type: ActivityType.HARVESTING, from_date: daysAround(work.from_date) }
  const harvests = ownedWhere(
    all(ofThoseDays, { _id: { $nin: [work._id, same._id] } }, live, confirmed, notPlanned, onFields(fieldsOf(work))),
  )
  return Activities.findOne(harvests) ? [] : alike
}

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
 * Two who write without a signal don't know of each other, and both forms fill in the usual store. Whichever work comes
 * second gets what its form would have proposed with a signal; what somebody has chosen stays.
 */
function settleStores(draft: Activity, before?: Activity): void {
  const { activity_data, fuel, machine_id, from_date: day, done, is_not_confirmed } = draft
  // nothing is stored until it is done
  if (done === false || is_not_confirmed) return
  const store_item_id = StoreItems.DO_NOT_USE_STORE
  if (isProposed(activity_data, before?.activity_data) && storingSame(draft).length)
    draft.activity_data = { ...activity_data, store_item_id }
  if (isProposed(fuel, before?.fuel) && machine_id && filledNear({ machine_id, day }))
    draft.fuel = { ...fuel, store_item_id }
  if (activity_data?.store_filled_in === false) takeOver(draft)
}
Activities.before.insert.push(draft => settleStores(draft))
Activities.before.update.push(settleStores)

type Brought = [amount: number | undefined, unit: string | undefined]
/** What was harvested, or carted away. */
const broughtBy = ({ activity_type, activity_data: data = {} }: Readonly<Activity>): Brought =>
  activity_type === ActivityType.MOVING ? [data.amount, data.unit] : [data.yield, data.yield_unit]
function amountIn(unit: string, work: Readonly<Activity>): number {
  const [amount = 0, own = ''] = broughtBy(work)
  return Units.convert(own, unit, amount, computeActivityCompleteArea(work)) ?? 0
}

/**
 * A crop goes where somebody has chosen, though another work has come first with the store that its form had filled in. He had
 * no signal, so nobody has told him of that one. A single load that went elsewhere leaves the harvest where it is.
 */
function takeOver(draft: Activity): void {
  const { store_filled_in: _, ...data } = draft.activity_data!
  draft.activity_data = data
  if (!data.store_item_id || data.store_item_id === StoreItems.DO_NOT_USE_STORE) return
  const filledIn = storingSame(draft).filter(work => work.activity_data?.store_filled_in)
  for (const work of filledIn.slice(0, MOST_GIVING_WAY)) {
    const unit = Units.getAbsoluteUnit(broughtBy(work)[1] ?? '')
    const others = storingSame(work).filter(({ _id }) => _id !== draft._id)
    const elsewhere = [draft, ...others].reduce((sum, other) => sum + amountIn(unit, other), 0)
    if (elsewhere > amountIn(unit, work) / 2)
      Activities.change(work._id, { $set: { 'activity_data.store_item_id': StoreItems.DO_NOT_USE_STORE } })
  }
}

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
