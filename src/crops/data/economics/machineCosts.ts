import type { Activity } from '../../../activities/data/activities.ts'
import { yearOf } from '../../../core/data/clock.ts'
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

/** What a machine has worked in a calendar year, and what part of that year lies in the period. */
interface WorkedYear {
  area: number
  part: number
}
/** A machine with the hectares that it has worked in the period. */
export type WorkingMachine = Pick<Machine, '_id' | 'amortization'> & {
  total_area?: number
  years?: ReadonlyMap<number, WorkedYear>
}

const partOfYear = (year: number, from: Date, to: Date) => {
  const [first, last] = [dayOf(from), dayOf(to)]
  const [begin, end] = [`${year}-01-01`, `${year}-12-31`]
  return monthsIn(first > begin ? first : begin, last < end ? last : end) / 12
}

/** The machines that have worked in a period, with their hectares. */
export function atWork(
  machines: ReadonlyMap<string, WorkingMachine>,
  works: readonly Pick<Activity, 'machine_id' | 'land_areas' | 'from_date'>[],
  from: Date,
  to: Date,
): WorkingMachine[] {
  const worked = new Map<string, Map<number, WorkedYear>>()
  for (const { machine_id: id, land_areas, from_date } of works) {
    if (!id) continue
    const years = worked.get(id) ?? new Map<number, WorkedYear>()
    worked.set(id, years)
    const year = yearOf(from_date)
    const { area, part } = years.get(year) ?? { area: 0, part: partOfYear(year, from, to) }
    years.set(year, { area: area + workedArea(land_areas), part })
  }
  return [...worked].flatMap(([id, years]) => {
    const machine = machines.get(id)
    const total_area = [...years.values()].reduce((sum, { area }) => sum + area, 0)
    return machine ? [{ ...machine, total_area, years }] : []
  })
}

/** What part of the machine's costs falls on so many of its hectares. */
export const shareOf = (machine: WorkingMachine | undefined, area: number): number =>
  machine?.total_area ? area / machine.total_area : 0

/**
 * Kč that a machine loses in value in a year, as far as they fall in the period and on so many of that year's hectares.
 * Its first row is the year of purchase.
 */
export function depreciationShare(machine: WorkingMachine | undefined, year: number, area: number): number {
  const { purchase_date, depreciation } = machine?.amortization ?? {}
  const years = machine?.years
  if (!purchase_date || !depreciation) return 0
  const worked = years?.get(year)
  const row = depreciation[year - yearOf(purchase_date)] as { price?: number } | undefined
  return worked?.area ? ((Number(row?.price) || 0) * worked.part * area) / worked.area : 0
}
