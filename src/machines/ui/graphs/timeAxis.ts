import { farmTime, instantAt } from '../../../core/data/clock.ts'
import { writeDate } from '../../../core/data/dates.ts'
import type { Mark } from './graphRows.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
const ROW = 44.41

/** So many machines don't fit into the window: their times then stand above them too. */
export const isTopLegendVisible = (rows: number): boolean => rows * ROW > innerHeight - 300

const month = new Intl.DateTimeFormat('cs-CZ', { month: 'short', timeZone: 'UTC' })

/** How marks of a period are written, and how far apart they may stand. */
function scaleOf(span: number) {
  if (span > 730 * DAY) return { unit: 'year', steps: [1, 2, 5, 10, 20], length: 365 * DAY } as const
  if (span > 30 * DAY) return { unit: 'month', steps: [1, 2, 3, 6, 12], length: 30 * DAY } as const
  if (span > 3 * DAY) return { unit: 'day', steps: [1, 2, 5, 7, 10, 15], length: DAY } as const
  return { unit: 'hour', steps: [1, 2, 3, 4, 6, 12, 24], length: HOUR } as const
}

/** Round times of the farm's calendar and clock between two moments, at most `count` of them. */
export function timeMarks(from: Date, to: Date, count: number): Mark[] {
  const span = to.getTime() - from.getTime()
  if (!(span > 0)) return []
  const { unit, steps, length } = scaleOf(span)
  const step = steps.find(step => Math.floor(span / (step * length)) <= count) ?? steps.at(-1)!
  const shown = farmTime(from)
  const [year, months, day] = [shown.getUTCFullYear(), shown.getUTCMonth() + 1, shown.getUTCDate()]
  const at = (i: number): Date => {
    if (unit === 'year') return instantAt(Math.floor(year / step) * step + i, 1)
    if (unit === 'month') return instantAt(year, 1 + Math.floor((months - 1) / step) * step + i)
    return unit === 'day' ? instantAt(year, months, day + i) : instantAt(year, months, day, i)
  }
  const write = (time: Date) => {
    if (unit === 'year') return writeDate(time, 'yyyy')
    const shown = farmTime(time)
    if (unit === 'month') return month.format(shown)
    return unit === 'day'
      ? `${shown.getUTCDate()}.\u00a0${shown.getUTCMonth() + 1}.`
      : `${shown.getUTCHours()}:${writeDate(time, 'mm')}`
  }
  const marks: Mark[] = []
  for (let i = 0, time = at(0); time <= to; time = at((i += step)))
    if (time >= from) marks.push({ at: (100 * (time.getTime() - from.getTime())) / span, text: write(time) })
  return marks
}
