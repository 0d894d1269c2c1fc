import { addDays, type Day, dayOf, localInstant, writeDate } from '../../core/data/dates.ts'
import { typedDay } from './typedDay.ts'

const two = (number = '') => number.padStart(2, '0')
/** "5.3.14" is a day of 2014, and "5. 3. 14" two o'clock: nobody means both by one figure. */
const YEAR = String.raw`\s*(\d{4})|(\d{2})(?![:\d])|\s+(\d{2})(?=\s+\d)|\s+(2[5-9]|[3-9]\d)$`
const WRITTEN = new RegExp(String.raw`^(?:(\d{1,2})\.\s*(\d{1,2})\.(?:${YEAR})?)?\s*(?:(\d{1,2})(?:[:.]?(\d{2}))?)?$`)

/**
 * A typed day and time, or one of them: "5.3.2026 8:00", "5.3. 14:30", "8" or "1430" of the day that stands there. Nothing for
 * what can't be meant.
 */
export function typedTime(typed: string, shown: Date | undefined, defaultTime = '00:00'): Date | undefined {
  const found = WRITTEN.exec(typed.trim())
  const [, date, month, year, ...rest] = found ?? []
  const [hour, minute = '0'] = rest.slice(3)
  const shortYear = rest.slice(0, 3).find(each => each)
  if (!found || !(date || hour)) return undefined
  const dayMeant = (): Day | undefined => {
    if (!date) return dayOf(shown ?? new Date())
    const named = year ?? (shortYear ? `20${shortYear}` : dayOf(shown ?? new Date()).slice(0, 4))
    const answer = typedDay(`${two(date)}.${two(month)}.${named}`)
    return 'day' in answer ? answer.day : undefined
  }
  const day = dayMeant()
  const time = hour ? `${two(hour)}:${two(minute)}` : shown ? writeDate(shown, 'HH:mm') : defaultTime
  // work that ends at midnight ends with the day
  if (day && time === '24:00') return localInstant(dayOf(addDays(localInstant(day), 1)))
  return day && /^([01]\d|2[0-3]):[0-5]\d$/.test(time) ? localInstant(day, time) : undefined
}
