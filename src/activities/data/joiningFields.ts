import { round } from '../../core/data/numbers.ts'
import { same } from '../../platform/data.ts'

// Several records become one field by field. A table names for each field how: it is typed by the record, so a field that
// the record gets later has to say so too.

/** What must be the same in all records; the label names it to whoever wants to join them. */
export interface Alike {
  label: string
  /** Code and text, where there is more to say than its name. */
  refusal?: readonly [code: string, reason: string]
  /** What an empty value stands for, or a function of the record. Without it, empty differs from all that may be told. */
  empty?: unknown
  /** An empty value leaves it to the others. */
  ifTold?: true
  /** Which records tell it at all. */
  of?: (record: never) => boolean
}
/**
 * `first`: as the first record has it. `any`: as the first has it that tells it. `every`: true where it is so in all.
 * `lines` and `set` keep whatever one of them tells, once. `own`: belongs to each record. `workedOut`: by a rule of its own,
 * from more than this one field.
 */
type Way =
  'first' | 'any' | 'sum' | 'earliest' | 'latest' | 'largest' | 'every' | 'lines' | 'set' | 'own' | 'workedOut' | Alike

/** Of a record within the record it names the way of each of its fields. */
export type Ways<R> = {
  readonly [K in keyof R]-?: Way | (NonNullable<R[K]> extends object ? { fields: Ways<NonNullable<R[K]>> } : never)
}
/** The fields that whoever joins records has to work out. */
export type WorkedOut<W> = { [K in keyof W]: W[K] extends 'workedOut' ? K : never }[keyof W]

type Values = Readonly<Record<string, unknown>>
type AnyWays = Readonly<Record<string, Way | { fields: AnyWays }>>

export const isBlank = (value: unknown): boolean =>
  value === undefined || value === null || value === '' || (Array.isArray(value) && !value.length)
const told = (values: readonly unknown[]) => values.filter(value => !isBlank(value))
const inner = (records: readonly Values[], field: string) => records.map(record => (record[field] ?? {}) as Values)

/** Once each, in the order in which they come. */
export const once = <T>(values: readonly T[]): T[] =>
  values.filter((value, i) => values.findIndex(other => same(other, value)) === i)

const tellersOf = (records: readonly Values[], field: string, { of, ifTold }: Alike) =>
  records.filter(record => (!of || (of as (record: Values) => boolean)(record)) && !(ifTold && isBlank(record[field])))

/** Lists of the same entries say the same in any order. */
function isSaidAlike(one: unknown, other: unknown): boolean {
  if (!Array.isArray(one) || !Array.isArray(other)) return same(one, other)
  const [all, entries] = [once<unknown>(one), once<unknown>(other)]
  return all.length === entries.length && once([...all, ...entries]).length === all.length
}

/** The first field that has to be the same of the whole and isn't. */
export function differenceIn<R extends object>(ways: Ways<R>, records: readonly R[]): Alike | undefined {
  for (const [field, way] of Object.entries(ways as unknown as AnyWays)) {
    if (typeof way === 'string') continue
    const values = records as readonly Values[]
    if ('fields' in way) {
      const within = differenceIn<Values>(way.fields, inner(values, field))
      if (within) return within
      continue
    }
    const { empty } = way
    const standsFor = typeof empty === 'function' ? (empty as (record: Values) => unknown) : () => empty
    const [first, ...others] = tellersOf(values, field, way).map(record =>
      isBlank(record[field]) ? standsFor(record) : record[field],
    )
    if (others.some(other => !isSaidAlike(first, other))) return way
  }
  return undefined
}

const byTime = (dates: readonly unknown[]) =>
  [...(dates as Date[])].sort((one, other) => one.getTime() - other.getTime())

function joinValues(way: Exclude<Way, Alike>, values: readonly unknown[]): unknown {
  const known = told(values)
  if (way === 'first') return values[0]
  if (way === 'own' || way === 'workedOut' || !known.length) return undefined
  switch (way) {
    case 'any':
      return known[0]
    case 'sum':
      return add(known as number[])
    case 'earliest':
      return byTime(known)[0]
    case 'latest':
      return byTime(known).at(-1)
    case 'largest':
      return Math.max(...(known as number[]))
    case 'every':
      return values.every(Boolean)
    case 'lines':
      return once(known.map(text => (text as string).trim())).join('\n')
    case 'set':
      return once((known as unknown[][]).flat())
  }
}

/** Without the traces that sums of fractions leave, such as 119.99999999999999. */
export const add = (values: readonly (number | null | undefined)[]): number =>
  round(
    values.reduce<number>((sum, value) => sum + (value ?? 0), 0),
    9,
  )

/** The records as one, without what has to be worked out. */
export function joinFields<R extends object>(ways: Ways<R>, records: readonly R[]): Partial<R> {
  const values = records as readonly Values[]
  const joined = Object.entries(ways as unknown as AnyWays).flatMap(([field, way]): [string, unknown][] => {
    let value: unknown
    if (typeof way === 'string')
      value = joinValues(
        way,
        values.map(record => record[field]),
      )
    else if ('fields' in way) {
      if (values.some(record => record[field])) value = joinFields<Values>(way.fields, inner(values, field))
    } else value = (tellersOf(values, field, way)[0] ?? values[0])?.[field]
    return value === undefined ? [] : [[field, value]]
  })
  return Object.fromEntries(joined) as Partial<R>
}
