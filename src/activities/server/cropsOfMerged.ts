import { HourlyPrices } from '../../accounts/data/hourlyPrices.ts'
import { dayOf } from '../../core/data/dates.ts'
import { priceWork } from '../../crops/data/economics/activityCosts.ts'
import { worksByCrop } from '../../crops/data/economics/cropRows.ts'
import { hourlyRates, wagesOf } from '../../crops/data/economics/labour.ts'
import { onItsLand } from '../../crops/data/economics/land.ts'
import { fromOldest, stockPricer, withoutPrice } from '../../crops/data/economics/stock.ts'
import { currentCaller, Failure, same, t, textTable } from '../../platform/data.ts'
import { PlantsProtectionsReportApi, type TreatedCrop } from '../../reports/data/protections.ts'
import { atTheirTimes, inEconomics, ItemMoves } from '../../stores/data/itemMoves.ts'
import type { Activity } from '../data/activities.ts'
import { isSameAmount, productOf } from '../data/amountsOfFields.ts'
import { baseFirst } from '../data/joining.ts'
import { add } from '../data/joiningFields.ts'
import { unready } from '../data/unreadyPiece.ts'
import { shiftsOf } from '../data/workTime.ts'

// The books and the economics put all of a record under the crops that its fields had when it began.

export type CropsByField = Readonly<Record<string, readonly TreatedCrop[]>>

const fieldsOf = (works: readonly Activity[]) =>
  works.flatMap(({ land_areas = [] }) => land_areas.map(({ land_area_id }) => land_area_id))

/** The crops that works were for, if they are for the same ones as a single record; and a harvest is that of one crop. */
export async function cropsOfMerged(selected: readonly Activity[]): Promise<CropsByField> {
  const works = baseFirst(selected).filter(work => work.land_areas?.length && !work.is_not_confirmed)
  const [base] = works
  if (!base) return {}
  const cropsOf = (fieldIds: string[], at: Date, { activity_type }: Activity) =>
    PlantsProtectionsReportApi.getTreatedCrops.call({ fieldIds, at, activity_type })
  const begun = new Date(Math.min(...works.map(({ from_date }) => from_date.getTime())))
  const ofWhole: CropsByField = await cropsOf([...new Set(fieldsOf(selected))], begun, base)

  const harvested = new Set<string>()
  for (const work of works) {
    const isAsWhole = dayOf(work.from_date) === dayOf(begun) && work.activity_type === base.activity_type
    const fieldIds = fieldsOf([work])
    const crops = isAsWhole ? ofWhole : await cropsOf(fieldIds, work.from_date, work)
    const named = (of: CropsByField) => fieldIds.map(id => of[id]?.map(({ _id }) => _id))
    if (!same(named(crops), named(ofWhole))) throw new Failure('incorect_crop', 'activities.merge.cropChanged')
    if (!productOf(work)) continue
    const grown = fieldIds.flatMap(id => crops[id]?.map(({ crop_id }) => crop_id) ?? [])
    for (const crop of grown.length ? grown : [work.activity_data?.crop_id]) if (crop) harvested.add(crop)
  }
  if (harvested.size > 1) throw new Failure('incorect_product', 'activities.merge.otherCrops')
  return ofWhole
}

/** What people were paid for works, hired work and repairs; shared out among their crops. */
function costsOf(
  works: readonly Activity[],
  wages: ReadonlyMap<string, number>,
  crops: CropsByField,
  priceOfMove = (_: string) => 0,
) {
  const cropsOf = (_: string, fieldId: string) =>
    (crops[fieldId] ?? []).map((crop, _, all) => ({ crop, part: 1 / all.length }))
  const prices = { wages, cropsOf, priceOfMove, machineById: () => undefined, insuranceOf: () => 0 }
  return works.map(work => priceWork(onItsLand(work), prices))
}
type Priced = ReturnType<typeof costsOf>
const byCrop = (priced: Priced) => worksByCrop(priced, () => ({ price: 0, items: [] }))
const sumOf = (priced: Priced) => add(priced.map(work => work.total_price))

const KINDS = ['user_price', 'activity_price', 'total_machine_repair_price'] as const
const nameOfKind = textTable('activities.merge.costs.', KINDS)

/** What a crop would pay for most differently: whoever has only ploughed one field more slowly thinks of no costs. */
function mostUnlike(crop: string, before: Priced, after: Priced): string {
  const costs = (priced: Priced, kind: (typeof KINDS)[number]) =>
    byCrop(priced.map(work => ({ ...work, total_price: work[kind] }))).get(crop)?.costs ?? 0
  const unlike = KINDS.map(kind => ({ kind, by: Math.abs(costs(after, kind) - costs(before, kind)) }))
  return nameOfKind(unlike.sort((one, other) => other.by - one.by)[0]!.kind)
}

/** Hired work is paid in round sums, and hours are written down by halves. */
const rounding = (costs: number) => Math.max(100, 0.05 * costs)

const isAnybodyNamed = (work: Activity) =>
  shiftsOf(work).some(({ driver_id, coworkers }) => driver_id || coworkers?.length)

/** What was paid is shared out by the hectares of a record, whichever of its fields took longer. */
export function mustLeaveCropsTheirCosts(works: readonly Activity[], merged: Activity, crops: CropsByField): void {
  const rates = HourlyPrices.findByDate(merged.from_date, merged.to_date, currentCaller().userId ?? undefined)
  const wages = wagesOf(works, hourlyRates(rates))
  const priced = costsOf(works, wages, crops)
  const before = byCrop(priced)
  // a drive home is for no crop, until it is a part of what was done on a field
  const onLand = sumOf(priced.filter(work => work.land_areas.length)) / (sumOf(priced) || 1)
  const whole = costsOf([merged], new Map([[merged._id, add([...wages.values()])]]), crops)
  const unpaid = works.some(isAnybodyNamed) && works.find(work => work.land_areas?.length && !isAnybodyNamed(work))
  for (const [crop, { costs }] of byCrop(whole)) {
    const isBorne = (now: number) => isSameAmount(before.get(crop)?.costs, now, rounding(costs))
    if (!isBorne(costs * onLand) && unpaid)
      throw unready(unpaid, t(unpaid.is_not_confirmed ? 'activities.merge.notConfirmed' : 'activities.merge.noDriver'))
    if (!isBorne(costs * onLand)) {
      const what = mostUnlike(crop, priced, whole)
      throw new Failure('incorect_difference', t('activities.merge.otherCosts', { what }))
    }
    if (!isBorne(costs)) throw new Failure('incorect_difference', 'activities.merge.driveCosts')
  }
}

/** Kč of these moves on a card, first in, first out. What came from another store, or has no price yet, says nothing. */
function pricesOn(store_item_id: string, ids: ReadonlySet<string | undefined>): Map<string, number> {
  const [prices, priced] = [new Map<string, number>(), stockPricer()]
  const moves = ItemMoves.find({ store_item_id, ...inEconomics }).frozen()
  for (const move of fromOldest(moves.flatMap(atTheirTimes))) {
    const parts = priced(move)
    if (!ids.has(move._id)) continue
    if (withoutPrice(move, parts)) return new Map()
    prices.set(move._id, add([prices.get(move._id), ...parts.map(part => part.price)]))
  }
  return prices
}

/** Deliveries differ in price, and each crop bears what was used for it; of a single record all bear the same. */
export function mustLeaveCropsTheirGoods(works: readonly Activity[], joined: Activity, crops: CropsByField): void {
  const inputs = works.flatMap(work => work.inputs ?? [])
  const cards = new Set(inputs.flatMap(({ store_item_id, item_move_id }) => (item_move_id && store_item_id) || []))
  const ids = new Set(inputs.map(input => input.item_move_id))
  const prices = new Map([...cards].flatMap(card => [...pricesOn(card, ids)]))
  const priced = costsOf(works, new Map(), crops, id => prices.get(id) ?? 0)
  const goods = priced.map(work => ({ ...work, total_price: work.input_price }))
  const whole = costsOf([joined], new Map(), crops).map(work => ({ ...work, total_price: sumOf(goods) }))
  const before = byCrop(goods)
  for (const [crop, { costs }] of byCrop(whole))
    if (!isSameAmount(before.get(crop)?.costs, costs, rounding(costs)))
      throw new Failure('incorect_difference', t('activities.merge.otherCosts', { what: t('activities.merge.goods') }))
}
