import { addDays } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { latinise, owned, ownedWhere, same } from '../../platform/data.ts'
import { cropOfCard, StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, type Activity } from '../data/activities.ts'
import { all, live, onFields } from '../data/filterQuery.ts'
import { confirmed, notPlanned } from '../data/finderQueries.ts'
import { cropsDuring, takesCrop } from '../data/harvestedCrop.ts'
import { daysAround } from '../data/storedAlready.ts'
import { type Brought, givingWay, withLoads } from './broughtOnce.ts'

// Two who write without a signal don't know of each other, and both forms fill in the store. Whichever work arrives, changes or goes,
// the others then bring what they would if all of them had been known when they were written.

const { CREATE_NEW_STORE_SELECT_VALUE: NEW_CARD, DO_NOT_USE_STORE: NONE } = StoreItems

type Data = NonNullable<Activity['activity_data']>
/** Where a crop goes, or would go if it had not given way. */
const cardOf = ({ store_item_id: card, store_filled_in, gave_way }: Data) =>
  card === NONE ? (store_filled_in && gave_way) || undefined : card

function cropOn(work: Activity, card: string): { crop_id?: string | undefined; name?: string | undefined } {
  if (card !== NEW_CARD) {
    const known = StoreItems.findOne(owned(card))
    return { crop_id: (known && cropOfCard(known)) ?? card, name: known?.name }
  }
  const { crop_id, crop_name: name, product_name } = work.activity_data ?? {}
  if (crop_id || product_name) return { crop_id, name }
  const fieldIds = fieldsOf(work)
  const grown = fieldIds.map(cropsDuring(work, fieldIds)).find(crop => !!crop)
  return { crop_id: grown?.crop_id, name: grown?.crop_name }
}
const fieldsOf = ({ land_areas = [] }: Activity) => land_areas.map(area => area.land_area_id)

/** What a work brings to the stores, or would bring; nothing until it is done. */
function broughtBy(work: Activity): Brought | undefined {
  const { _id, activity_type, activity_data: data, archived, is_not_confirmed, done } = work
  const card = data && cardOf(data)
  if (!card || !takesCrop(activity_type) || archived || is_not_confirmed || done === false) return undefined
  const isLoad = activity_type === ActivityType.MOVING
  const [amount, unit] = isLoad ? [data.amount, data.unit] : [data.yield, data.yield_unit]
  if (!amount) return undefined
  const { crop_id, name = '' } = cropOn(work, card)
  return {
    _id,
    isLoad,
    fields: fieldsOf(work),
    day: work.from_date,
    tonnes: Units.convert(unit ?? '', Units.T.value, amount, computeActivityCompleteArea(work)) ?? 0,
    crop: crop_id,
    goods: latinise(data.product_name ?? name),
    isNamed: !!data.product_name,
    store: data.store_filled_in ? 'filledIn' : data.store_filled_in === false ? 'untold' : 'told',
    written: work.created,
  }
}

/** Nobody brings as many crops from the same fields within half a year: of more, the last ones count. */
const MOST_WORKS = 300
/** A load may be a month from its harvest, another load of that one too, and so may the next harvest. */
const DAYS_AROUND = 60

/** The other works that have brought crops from these fields around some days. */
function broughtFrom(fields: readonly string[], days: readonly Date[], except: readonly string[]): Activity[] {
  const [first, last] = [Math.min(...days.map(Number)), Math.max(...days.map(Number))].map(day => new Date(day))
  const from_date = {
    $gte: daysAround(addDays(first!, -DAYS_AROUND)).$gte,
    $lte: daysAround(addDays(last!, DAYS_AROUND)).$lte,
  }
  const kinds = { activity_type: { $in: [ActivityType.HARVESTING, ActivityType.MOVING] } }
  const asked = all({ _id: { $nin: [...except] }, from_date }, kinds, live, confirmed, notPlanned, onFields(fields))
  return (
    Activities.find(ownedWhere(asked), { sort: { from_date: -1 }, limit: MOST_WORKS })
      .fetch()
      // what the storekeeper has deleted is in no store
      .filter(({ activity_data: data }) => data?.item_move_id || data?.gave_way)
  )
}

interface Found {
  batches: readonly (readonly Brought[])[]
  works: ReadonlyMap<string, Activity>
}

/** Harvests with their loads, of which a work is one `now` or `was` one before. */
function batchesOf(now: Brought | undefined, was: Brought | undefined, except: readonly string[]): Found {
  const own = [now, was].flatMap(each => each ?? [])
  const days = own.map(({ day }) => day)
  const others = new Map<Brought, Activity>()
  let fields = new Set(own.flatMap(each => each.fields))
  for (;;) {
    others.clear()
    for (const work of broughtFrom([...fields], days, except)) {
      const brought = broughtBy(work)
      if (brought) others.set(brought, work)
    }
    const [before, after] = [was, now].map(work => withLoads([...others.keys(), ...(work ? [work] : [])]))
    const around = [...before!, ...after!].filter(batch => batch.some(each => each === now || each === was)).flat()
    // loads that turn out to be of another harvest leave the one that they were taken for
    const shared = before!.filter(batch => batch.some(each => around.includes(each))).flat()
    const batches = after!.filter(batch => batch.some(each => around.includes(each) || shared.includes(each)))
    const known = new Set([...fields, ...batches.flat().flatMap(each => each.fields)])
    // a load from two fields leads to the harvest of the other one
    if (known.size === fields.size)
      return { batches, works: new Map([...others].map(([{ _id }, work]) => [_id, work])) }
    fields = known
  }
}

const settled = (data: Data, isOut: boolean): Data => {
  const card = cardOf(data)
  return { ...data, store_item_id: isOut ? NONE : card, gave_way: isOut ? card : undefined }
}

/** Whether a crop that had given way can come to its card, which may be deleted by now. */
function hasCard(data: Data, { goods }: Brought): boolean {
  const card = cardOf(data)!
  if (card === NEW_CARD) return !!goods
  const known = StoreItems.findOne(owned(card))
  return !!known && (!known.archived || !!known.merged_into)
}

/** The works that are written here are settled already. */
let isSettling = false

function settle(draft: Activity | undefined, before?: Activity): void {
  // the work of merged records goes on in the one that they were merged into
  if (isSettling || (draft?.merged_to && !before?.merged_to)) return
  const [now, was] = [draft && broughtBy(draft), before && broughtBy(before)]
  const cardIn = (work: Activity | undefined) => work?.activity_data?.store_item_id
  if ((!now && !was) || (same(now, was) && cardIn(draft) === cardIn(before))) return
  const { _id, merged_from = [] } = (draft ?? before)!
  const { batches, works } = batchesOf(now, was, [_id, ...merged_from])
  const out = new Set(batches.flatMap(givingWay))
  if (now) draft!.activity_data = settled(draft!.activity_data!, out.has(now))
  isSettling = true
  try {
    for (const other of batches.flat()) {
      const data = works.get(other._id)?.activity_data
      const isOut = out.has(other)
      if (!data || other.store !== 'filledIn' || isOut === (data.store_item_id === NONE)) continue
      if (isOut || hasCard(data, other)) Activities.change(other._id, { $set: { activity_data: settled(data, isOut) } })
    }
  } finally {
    isSettling = false
  }
}
Activities.before.insert.push(draft => settle(draft))
Activities.before.update.push(settle)
Activities.before.remove.push(work => settle(undefined, work))
