import { instantAt } from '../clock.ts'
import { endOfDay, startOfDay } from '../dates.ts'

const two = (number: number) => String(number).padStart(2, '0')

export const DateTimeHelpers = {
  /** Every quarter of an hour, and the day's last minute, which reaches to its last second. */
  getTimeValues(): { label: string; value: string }[] {
    const quarters = Array.from({ length: 24 * 4 }, (_, i) => `${two(Math.floor(i / 4))}:${two((i % 4) * 15)}`)
    return [...quarters.map(time => ({ label: time, value: time })), { label: '23:59', value: '23:59:59' }]
  },

  /** The last thirty days, as a form for a period starts with. */
  getFromToTodayDoc() {
    const now = new Date()
    const monthAgo = new Date(now.getTime() - 30 * 86_400_000)
    return { from: startOfDay(monthAgo), to: endOfDay(now), from_time: '00:00', to_time: '23:59' }
  },

  getSeasonRangeDates(year: number) {
    return { startOfYear: instantAt(year, 1), endOfYear: endOfDay(`${year}-12-31`) }
  },
}
