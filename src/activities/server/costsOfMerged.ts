import { HourlyPrices } from '../../accounts/data/hourlyPrices.ts'
import { priceWork, roundingOf } from '../../crops/data/economics/activityCosts.ts'
import { worksByCrop } from '../../crops/data/economics/cropRows.ts'
import { hourlyRates, wagesOf } from '../../crops/data/economics/labour.ts'
import { onItsLand } from '../../crops/data/economics/land.ts'
import { currentCaller, Failure, t, textTable } from '../../platform/data.ts'
import type { Activity } from '../data/activities.ts'
import { isSameAmount } from '../data/amountsOfFields.ts'
import { add } from '../data/joiningFields.ts'
import { unready } from '../data/unreadyPiece.ts'
import { shiftsOf } from '../data/workTime.ts'
import type { CropsByField } from './cropsByHectares.ts'

/** What people were paid for works, hired work and repairs; shared out among their crops. */
function costsOf(works: readonly Activity[], wages: ReadonlyMap<string, number>, crops: CropsByField) {
  const cropsOf = (_: string, fieldId: string) => (crops[fieldId] ?? []).map(crop => ({ crop, part: crop.share }))
  const prices = { wages, cropsOf, priceOfMove: () => 0, machineById: () => undefined, insuranceOf: () => 0 }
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

const isAnybodyNamed = (work: Activity) =>
  shiftsOf(work).some(({ driver_id, coworkers }) => driver_id || coworkers?.length)

/**
 * Refuses to merge works if a crop would bear other costs by that: what was paid is shared out by the hectares of a record, whichever
 * of its fields took longer.
 */
export function mustLeaveCropsTheirCosts(works: readonly Activity[], merged: Activity, crops: CropsByField): void {
  const rates = HourlyPrices.findByDate(merged.from_date, merged.to_date, currentCaller().userId ?? undefined)
  const wages = wagesOf(works, hourlyRates(rates))
  const priced = costsOf(works, wages, crops)
  const before = byCrop(priced)
  // a drive home is for no crop, until it is a part of what was done on a field
  const shareOnLand = sumOf(priced.filter(work => work.land_areas.length)) / (sumOf(priced) || 1)
  const whole = costsOf([merged], new Map([[merged._id, add([...wages.values()])]]), crops)
  const unpaid = works.some(isAnybodyNamed) && works.find(work => work.land_areas?.length && !isAnybodyNamed(work))
  for (const [crop, { costs }] of byCrop(whole)) {
    const isAsBefore = (now: number) => isSameAmount(before.get(crop)?.costs, now, roundingOf(costs))
    if (!isAsBefore(costs * shareOnLand) && unpaid)
      throw unready(unpaid, t(unpaid.is_not_confirmed ? 'activities.merge.notConfirmed' : 'activities.merge.noDriver'))
    if (!isAsBefore(costs * shareOnLand)) {
      const what = mostUnlike(crop, priced, whole)
      throw new Failure('incorect_difference', t('activities.merge.otherCosts', { what }))
    }
    if (!isAsBefore(costs)) throw new Failure('incorect_difference', 'activities.merge.driveCosts')
  }
}
