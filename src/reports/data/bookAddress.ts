import { dayOf, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { same } from '../../platform/data.ts'
import { type FilterName, filterList } from '../../widgets/data/filterList.ts'
import { type Filters, selectedFilters } from '../../widgets/data/filters.ts'
import { getDateByPresetDate, getPresetDates } from '../../widgets/data/presets.ts'

export type Address = Record<string, string | string[]>
type Asked = Readonly<Record<string, string | null | (string | null)[] | undefined>>

/** Longer ones, such as hundreds of chosen fields, would break an address. */
const LONGEST = 2000

function read(text: string | null): unknown {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return text
  }
}
/** Names and ids stand as they are, unless they could be taken for something else. */
const write = (value: unknown) =>
  typeof value === 'string' && read(value) === value ? value : (JSON.stringify(value) ?? 'null')

const isDay = (key: string) => /^date\w*(From|To)$/.test(key)
const isPeriod = (key: string) => ['dateFrom', 'dateTo', 'season'].includes(key)
const keysOf = (names: readonly FilterName[]) => names.flatMap(name => Object.keys(filterList[name].values))

function told(key: string, value: unknown): string | string[] {
  if (isDay(key)) return dayOf(value as Date | null)
  const texts = [value].flat().map(write)
  const isWhole = same(texts.map(read), [value].flat()) && String(texts).length <= LONGEST
  // a browser gives back a list of one as its only text
  return !isWhole ? '' : texts.length === 1 ? texts[0]! : texts
}

/**
 * The filters of a record book in its address: its period, and what else differs from the usual. The period stands there by its
 * days, so that "this year" is the same year to whoever gets the address later.
 */
export function addressOf(filters: Filters, names: readonly FilterName[], usual: Filters): Address {
  const chosen = selectedFilters(filters, usual)
  const keys = keysOf(names).filter(key => key !== 'presetDate' && (isPeriod(key) || key in chosen))
  return Object.fromEntries(keys.map(key => [key, told(key, filters[key])]))
}

/** Somebody has changed it by hand, or copied half of it. */
const isDamaged = (key: string, text: Asked[string]) =>
  isDay(key) ? !!text && dayOf(String(text)) !== text : [text].flat().some(each => each === null || each === 'null')

/** A book that is kept by the year may have had days in its address before; such links are still opened. */
function withYear(address: Asked, keys: readonly string[]): Asked {
  const [year] = String(address.dateFrom).split('-')
  const isYearly = keys.includes('season') && !keys.includes('dateFrom')
  return isYearly && Number(year) ? { season: year, ...address } : address
}

/** The filters that an address tells. Those too long for it are left out, and stay what they are. */
export function filtersAt(address: Asked, names: readonly FilterName[], usual: Filters): Filters {
  const filters: Filters = {}
  const keys = keysOf(names)
  const asked = withYear(address, keys)
  for (const key of keys) {
    const text = asked[key]
    if (text === undefined || isDamaged(key, text)) filters[key] = usual[key]
    else if (isDay(key)) filters[key] = dayIn(key, String(text))
    else if (text !== '') filters[key] = Array.isArray(usual[key]) ? [text].flat().map(read) : read([text].flat()[0]!)
  }
  const { dateFrom, dateTo } = filters
  const preset = getPresetDates().find(({ value }) => same(getDateByPresetDate(value), { dateFrom, dateTo }))
  return 'presetDate' in filters ? { ...filters, presetDate: preset?.value ?? 'custom' } : filters
}

/** Filters of the book that an address only names, as they were too long for it. */
export const tooLongIn = (address: Asked, filters: Filters, names: readonly FilterName[]): string[] =>
  keysOf(names).filter(key => key in address && !(key in filters))

function dayIn(key: string, text: string): Date | null {
  const day = dayOf(text)
  if (!day) return null
  return key.endsWith('To') ? endOfDay(day) : startOfDay(day)
}
