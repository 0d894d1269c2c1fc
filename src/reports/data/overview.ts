import { dayOf } from '../../core/data/dates.ts'
import { addUnder } from '../../platform/data.ts'
import { withWork } from './commonRows.ts'

/** Nobody reads more works than these at once, and browsers break down when they print twice as many. */
const READABLE = 5000

/** What works come to; each book tells its own of these. */
export interface Sums {
  hectares?: number
  minutes?: number
  kilometres?: number
  litres?: number
  /** Crops that got too much nitrogen, by their places in the book: one is fertilised in several months, and is one in all. */
  overLimit?: readonly number[]
}
const names = ['hectares', 'minutes', 'kilometres', 'litres'] as const

/** What a record book has of a month, or of several. */
export interface BookTime {
  /** "2026-03", the first of several. */
  month: string
  works: number
  sums: Sums
}

/** A record book as it is opened: one that is too long to be read has its months in place of its works. */
export interface Overview<Answer> {
  answer: Answer
  months?: BookTime[]
  /** An empty book would have works if it had those on the land of customers. */
  isForCustomers?: boolean
}

interface DatedRow {
  fromDate: Date
}

/** `withoutWorks` is what is left of a long book beside its months. */
export function overviewOf<Answer, W extends DatedRow>(
  answer: Answer,
  works: readonly W[],
  withoutWorks: Answer,
  sumsOf: (work: W) => Sums,
): Overview<Answer> {
  const months = works.length > READABLE ? inMonths(works, sumsOf) : []
  return months.length > 1 ? { answer: withoutWorks, months } : { answer }
}

export const cropOverview = <W extends DatedRow, Row extends { activities: W[] }>(
  rows: Row[],
  sumsOf: (work: Row['activities'][number]) => Sums,
): Overview<Row[]> =>
  overviewOf(
    withWork(rows),
    rows.flatMap((row): Row['activities'] => row.activities),
    [],
    sumsOf,
  )

function inMonths<W extends DatedRow>(works: readonly W[], sumsOf: (work: W) => Sums): BookTime[] {
  const months = new Map<string, BookTime[]>()
  for (const work of works) {
    const month = dayOf(work.fromDate).slice(0, 7)
    const own = { month, works: 1, sums: sumsOf(work) }
    addUnder(months, month, own)
  }
  return [...months.values()].map(together).sort((one, other) => (one.month < other.month ? -1 : 1))
}

export function addedUp(all: readonly Sums[]): Sums {
  const sums: Sums = {}
  for (const one of all) for (const name of names) if (name in one) sums[name] = (sums[name] ?? 0) + (one[name] || 0)
  if (all.some(one => one.overLimit)) sums.overLimit = [...new Set(all.flatMap(one => one.overLimit ?? []))]
  return sums
}

export const together = (times: readonly BookTime[]): BookTime => ({
  month: times[0]?.month ?? '',
  works: times.reduce((count, { works }) => count + works, 0),
  sums: addedUp(times.map(({ sums }) => sums)),
})
