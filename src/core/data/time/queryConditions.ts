import { addMonths } from 'date-fns/addMonths'
import { isLastDayOfMonth } from 'date-fns/isLastDayOfMonth'

/** A day on which a record's reference date may lie; without a month it is that day of any month. */
export interface DayCondition {
  /** 1 to 12. */
  month?: number
  dayOfMonth: number
}

const on = (month: number, dayOfMonth: number): DayCondition => ({ month, dayOfMonth })
const dayIn = (date: Date) => on(date.getMonth() + 1, date.getDate())

/** In a common year the last of February stands for the 29th as well. */
const endOfFebruary = [on(2, 29), on(2, 28)]
const endsCommonFebruary = (date: Date) => date.getDate() === 28 && isLastDayOfMonth(date)

const endsFromMarch = [31, 30, 31, 30, 31, 31, 30, 31, 30, 31].map((day, i) => on(i + 3, day))

/** The days on which a check is due that comes back after so many months, seen from one of them. */
function recurring(date: Date, dayOfMonth: number, month: number, months: readonly number[]): DayCondition[] {
  const own = on(month, dayOfMonth)
  const later = months.map(count => addMonths(date, count)) // 31 August and six months is the last of February
  const conditions = endsCommonFebruary(date) ? [...endOfFebruary, ...later.map(dayIn)] : []
  later.forEach((day, i) => {
    if (endsCommonFebruary(day))
      conditions.push(...endOfFebruary, own, ...later.filter(other => other !== day).map(dayIn))
    else if (i === later.length - 1) conditions.push(own, ...later.map(dayIn))
  })
  return conditions
}

/**
 * Which reference dates make a recurring check due on a given day. A monthly check of the 31st is due at the end of every
 * shorter month; longer periods make up for the end of February alone. A list may name a day twice.
 */
export const QueryConditions = {
  getMonthlyCondition(date: Date, dayOfMonth: number): DayCondition[] {
    const own = { dayOfMonth }
    if (!isLastDayOfMonth(date)) return [own]
    if (dayOfMonth === 30) return [own, { dayOfMonth: 31 }]
    if (dayOfMonth === 29) return [own, on(1, 31), ...endsFromMarch]
    if (dayOfMonth === 28) return [own, on(1, 31), on(2, 29), ...endsFromMarch]
    return [own]
  },

  getYearlyCondition: (date: Date, dayOfMonth: number, month: number): DayCondition[] =>
    endsCommonFebruary(date) ? [...endOfFebruary] : [on(month, dayOfMonth)],

  getSemiAnnuallyCondition: (date: Date, dayOfMonth: number, month: number): DayCondition[] =>
    recurring(date, dayOfMonth, month, [6]),

  getQuarterlyCondition: (date: Date, dayOfMonth: number, month: number): DayCondition[] =>
    recurring(date, dayOfMonth, month, [3, 6, 9]),
}
