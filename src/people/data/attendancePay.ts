import type { HourlyPrice } from '../../accounts/data/hourlyPrices.ts'
import { round } from '../../core/data/numbers.ts'
import { dayOf, endOfDay, startOfDay } from '../../core/data/dates.ts'

/** A piece of work of one person. */
export interface Attendance {
  from: Date
  to: Date
  /** Minutes. */
  duration: number
  activity_type?: string | null | undefined
  machine?: string | null | undefined
}

export interface PaidAttendance extends Attendance {
  /** 0 also where there is no rate. */
  pay_per_hour: number
  isRated: boolean
  duration_in_hours: number
  pay: number
}

type Rate = Pick<HourlyPrice, 'price' | 'valid_from' | 'valid_to'> & { activity_type?: string | null | undefined }

/** The rate for the work itself comes before one for any work; its start decides, also when it runs past midnight. */
function rateFor({ from, activity_type }: Attendance, rates: readonly (Rate & Valid)[]): Rate | undefined {
  const at = from.getTime()
  const valid = rates.filter(({ since, until }) => at >= since && at <= until)
  return (
    (activity_type && valid.find(rate => rate.activity_type === activity_type)) ||
    valid.find(rate => !rate.activity_type)
  )
}

interface Valid {
  since: number
  until: number
}
const withWholeDays = (rate: Rate): Rate & Valid => ({
  ...rate,
  since: startOfDay(rate.valid_from).getTime(),
  until: endOfDay(rate.valid_to).getTime(),
})

/** Adds hours and pay to the records that it is called with, by one person's rates. */
export function pricedBy(rates: readonly Rate[] = []): (record: Attendance) => PaidAttendance {
  // the days are worked out once: somebody has thousands of works in ten years
  const valid = rates.map(withWholeDays)
  return record => {
    const rate = rateFor(record, valid)
    const pay_per_hour = rate?.price ?? 0
    const duration_in_hours = round(record.duration / 60, 2)
    const pay = pay_per_hour * duration_in_hours
    return Object.assign(record, { pay_per_hour, isRated: !!rate, duration_in_hours, pay })
  }
}

export const priceAttendance = (records: readonly Attendance[], rates?: readonly Rate[]): PaidAttendance[] =>
  records.map(pricedBy(rates))

/** Kč by which other rates change what was earned in each month: "2027-03". Months that have had no pay yet aren't among them. */
export function payChanges(
  records: readonly Attendance[],
  before: readonly Rate[],
  after: readonly Rate[],
): [month: string, crowns: number][] {
  const byMonth = (rates: readonly Rate[]) => {
    const sums = new Map<string, number>()
    const paid = pricedBy(rates)
    for (const record of records) {
      const month = dayOf(record.from).slice(0, 7)
      sums.set(month, (sums.get(month) ?? 0) + paid({ ...record }).pay)
    }
    return sums
  }
  const now = byMonth(after)
  return [...byMonth(before)]
    .map(([month, pay]): [string, number] => [month, pay && round(now.get(month)! - pay, 2)])
    .filter(([, crowns]) => crowns)
    .sort(([one], [other]) => (one < other ? -1 : 1))
}
