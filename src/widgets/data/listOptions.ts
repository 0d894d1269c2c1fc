import { language } from '../../platform/data.ts'
import { cellValue, type Column } from './columns.ts'

/** What a list asks for, of the server or of its own table. */
export interface ListOptions {
  /** From 1. */
  page: number
  /** 0 stands for all. */
  itemsPerPage: number
  /** Only the first of each counts. */
  sortBy: string[]
  sortDesc: boolean[]
}

/** Rows on a page to choose from; -1 for all, as the pager says it. */
export const usualChoices: readonly number[] = [10, 25, 50, -1]

export const listOptions = (given: Partial<ListOptions> = {}): ListOptions => ({
  page: 1,
  itemsPerPage: 0,
  sortBy: [],
  sortDesc: [],
  ...given,
})

/** The next turn of a heading that was pressed: ascending, descending, and unsorted unless something must sort. */
export function sortedBy<O extends Partial<ListOptions>>(options: O, value: string, mustSort = false): O & ListOptions {
  const isFirst = options.sortBy?.[0] === value
  const isDescending = options.sortDesc?.[0] === true
  const cleared = isFirst && isDescending && !mustSort
  const sort = cleared ? { sortBy: [], sortDesc: [] } : { sortBy: [value], sortDesc: [isFirst && !isDescending] }
  return { ...listOptions(options), ...options, ...sort }
}

export const pageCount = (rows: number, itemsPerPage: number): number =>
  itemsPerPage > 0 ? Math.max(1, Math.ceil(rows / itemsPerPage)) : 1

export function rowsOfPage<Row>(rows: readonly Row[], { page, itemsPerPage }: ListOptions): readonly Row[] {
  if (itemsPerPage <= 0) return rows
  const from = (Math.min(page, pageCount(rows.length, itemsPerPage)) - 1) * itemsPerPage
  return rows.slice(from, from + itemsPerPage)
}

const isNothing = (value: unknown) =>
  value === undefined || value === null || value === '' || (typeof value === 'number' && Number.isNaN(value))

/** Rows in the order asked for: texts as the dictionary has them, "Pole 2" before "Pole 10", empty cells last. */
export function sortRows<Row>(
  rows: readonly Row[],
  columns: readonly Column<Row>[],
  { sortBy, sortDesc }: Pick<ListOptions, 'sortBy' | 'sortDesc'>,
): readonly Row[] {
  const column = columns.find(({ value }) => value === sortBy[0])
  if (!column) return rows
  const direction = sortDesc[0] ? -1 : 1
  const keyed = rows.map((row, place) => ({ row, place, key: sortKey(cellValue(row, column)) }))
  const filled = keyed.filter(({ key }) => !isNothing(key))
  const texts = ranks(filled.flatMap(({ key }) => (typeof key === 'string' ? [key] : [])))
  const compared = (a: string | number | null, b: string | number | null): number => {
    if (typeof a === 'string' && typeof b === 'string') return texts.get(a)! - texts.get(b)!
    if (typeof a === 'string' || typeof b === 'string') return typeof a === 'string' ? 1 : -1
    return Number(a) - Number(b)
  }
  filled.sort((a, b) => compared(a.key, b.key) * direction || a.place - b.place)
  return [...filled, ...keyed.filter(({ key }) => isNothing(key))].map(({ row }) => row)
}

function sortKey(value: unknown): string | number | null {
  if (isNothing(value)) return null
  if (value instanceof Date) return value.getTime()
  return typeof value === 'number' || typeof value === 'boolean'
    ? Number(value)
    : typeof value === 'string'
      ? value
      : JSON.stringify(value)
}

/** Comparing by the rules of a language is slow, so each different text is compared only while these are put in order. */
function ranks(texts: string[]): Map<string, number> {
  const { compare } = new Intl.Collator(language(), { numeric: true })
  const ordered = [...new Set(texts)].sort(compare)
  const found = new Map<string, number>()
  let rank = 0
  ordered.forEach((text, place) => {
    if (place && compare(ordered[place - 1] ?? text, text) !== 0) rank++
    found.set(text, rank)
  })
  return found
}
