import { addMonths, isLastDayOfMonth } from 'date-fns'

/** A day on which a record's reference date may lie; without a month it is that day of any month. */
export interface DayCondition {
  /** 1 to 12. */
  month?: number
  dayOfMonth: number
}

const on = (month: number, dayOfMonth: number): DayCondition => ({ month, dayOfMonth })
const monthsLater = (date: Date, months: number) => {
  const later = addMonths(date, months) // 31 August and six months is the last of February
  return on(later.getMonth() + 1, later.getDate())
}

/** 29 February has its day in common years too. */
const endOfFebruary = [on(2, 29), on(2, 28)]
const isEndOfFebruary = ({ month, dayOfMonth }: DayCondition, date: Date) =>
  month === 2 && dayOfMonth === 28 && isLastDayOfMonth(addMonths(date, 0))

const longMonthEnds = [
  on(3, 31),
  on(4, 30),
  on(5, 31),
  on(6, 30),
  on(7, 31),
  on(8, 31),
  on(9, 30),
  on(10, 31),
  on(11, 30),
  on(12, 31),
]
