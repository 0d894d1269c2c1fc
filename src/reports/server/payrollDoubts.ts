import { type HourlyPrice, HourlyPrices } from '../../accounts/data/hourlyPrices.ts'
import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { addDays, dayOf, endOfDay, localInstant } from '../../core/data/dates.ts'
import { ownedWhere } from '../../platform/data.ts'
import { PayrollDoubts, PayrollLines } from '../data/payroll.ts'
import type { Period } from './payrollWork.ts'

/** "yyyy-MM" */
const monthOf = (date: Date) => dayOf(date).slice(0, 7)
const startOf = (month: string) => localInstant(`${month}-01`)
const monthAfter = (month: string) => monthOf(addDays(startOf(month), 31))
const endOf = (month: string) => endOfDay(addDays(startOf(monthAfter(month)), -1))

/** Whole months, as a changed wage concerns all of its month. */
export const monthsOf = ({ from, to }: Period): Period => ({ from: startOf(monthOf(from)), to: endOf(monthOf(to)) })

type Owner = Pick<Activity, 'user_id' | 'company_id'>

/** Nobody's wages are paid anew after so many. A mistyped year would bring thousands of months. */
const YEARS = 10

/** Has the months of a period followed again, for what may have changed in wages that are paid. Nobody is paid ahead. */
export function doubt({ user_id, company_id }: Owner, from: Date, to: Date): void {
  const last = Math.min(+to, Date.now())
  const first = new Date(Math.max(+from, +addDays(new Date(), -365 * YEARS)))
  for (let month = monthOf(first); +startOf(month) <= last; month = monthAfter(month)) {
    // somebody may be following the month as it was before
    PayrollDoubts.remove({ month, ...(company_id ? { company_id } : { user_id }) })
    PayrollDoubts.insert({ user_id, company_id, month })
  }
}

const doubtWork = (work: Activity) => doubt(work, work.from_date, work.to_date)
const doubtRate = (rate: HourlyPrice) => doubt(rate, rate.valid_from, rate.valid_to)
Activities.after.insert.push(doubtWork)
Activities.after.update.push((...both) => both.forEach(doubtWork))
Activities.after.remove.push(doubtWork)
HourlyPrices.after.insert.push(doubtRate)
HourlyPrices.after.update.push((...both) => both.forEach(doubtRate))
HourlyPrices.after.remove.push(doubtRate)

/** Months with exported lines that may no longer hold. */
export function doubted(): { doubts: string[]; months: Period[] } {
  const doubts = PayrollDoubts.find(ownedWhere()).frozen()
  const days = doubts.flatMap(({ month }) => {
    const [from, to] = [startOf(month), endOf(month)]
    // work that went on into the month has its line in the one before
    const paid = { exported: { $ne: null }, 'activities.to': { $gte: from } }
    const isNear = { $gte: dayOf(monthsOf({ from: addDays(from, -1), to }).from), $lte: dayOf(to) }
    return PayrollLines.find(ownedWhere({ ...paid, datpr: isNear }), { fields: { datpr: 1 } }).frozen()
  })
  const months = new Set(days.map(({ datpr }) => datpr.slice(0, 7)))
  return {
    doubts: doubts.map(({ _id }) => _id),
    months: [...months].map(month => ({ from: startOf(month), to: endOf(month) })),
  }
}
