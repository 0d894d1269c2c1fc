import type { Activity } from '../../../activities/data/activities.ts'
import { type Day, dayOf, utcMidnight } from '../../../core/data/dates.ts'
import type { InsurancePrice } from '../../../machines/data/insurancePrices.ts'
import type { Machine } from '../../../machines/data/machines.ts'
import { workedArea } from './land.ts'

const DAY = 86_400_000

/** The same day of a later month; the last one where that month is shorter. */
function monthsLater(day: Date, months: number): Date {
  const first = new Date(Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + months))
  const last = daysOfMonth(first)
  return new Date(first.getTime() + (Math.min(day.getUTCDate(), last) - 1) * DAY)
}
const daysOfMonth = (day: Date) => new Date(Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + 1, 0)).getUTCDate()

/** Whole calendar months, and of the last one as much as its days make up. Both days count. */
export function monthsIn(firstDay: Day, lastDay: Day): number {
  const first = utcMidnight(firstDay)
  const next = new Date(utcMidnight(lastDay).getTime() + DAY)
  if (next <= first) return 0
  const years = next.getUTCFullYear() - first.getUTCFullYear()
  let months = years * 12 + next.getUTCMonth() - first.getUTCMonth()
  if (monthsLater(first, months) > next) months--
  const reached = monthsLater(first, months)
  return months + (next.getTime() - reached.getTime()) / DAY / daysOfMonth(reached)
}

type Insurance = Pick<InsurancePrice, 'machine_id' | 'price' | 'valid_from' | 'valid_to'>

/** Kč that the insurance of each machine comes to in a period. */
export function insuranceCosts(prices: readonly Insurance[], from: Date, to: Date): Map<string, number> {
  const costs = new Map<string, number>()
  for (const { machine_id, price, valid_from, valid_to } of prices) {
    const first = valid_from > from ? valid_from : from
    const last = valid_to && valid_to < to ? valid_to : to
    costs.set(machine_id, (costs.get(machine_id) ?? 0) + price * monthsIn(dayOf(first), dayOf(last)))
  }
  return costs
}

/** A machine with the hectares that it has worked in the period. */
export type WorkingMachine = Pick<Machine, '_id' | 'amortization'> & { total_area?: number }

/** The machines that have worked, with their hectares. */
export function atWork(
  machines: ReadonlyMap<string, WorkingMachine>,
  works: readonly Pick<Activity, 'machine_id' | 'land_areas'>[],
): WorkingMachine[] {
  const areas = new Map<string, number>()
  for (const { machine_id: id, land_areas } of works)
    if (id) areas.set(id, (areas.get(id) ?? 0) + workedArea(land_areas))
  return [...areas].flatMap(([id, total_area]) => {
    const machine = machines.get(id)
    return machine ? [{ ...machine, total_area }] : []
  })
}

/** What part of the machine's costs falls on so many of its hectares. */
export const shareOf = (machine: WorkingMachine | undefined, area: number): number =>
  machine?.total_area ? area / machine.total_area : 0

/** Kč that a machine loses in value in a year, as far as they fall on so many hectares. Its first row is the year of purchase. */
export function depreciationShare(machine: WorkingMachine | undefined, year: number, area: number): number {
  const { purchase_date, depreciation } = machine?.amortization ?? {}
  if (!purchase_date || !depreciation) return 0
  const bought = Number(dayOf(purchase_date).slice(0, 4))
  const row = depreciation[year - bought] as { price?: number } | undefined
  return (Number(row?.price) || 0) * shareOf(machine, area)
}
