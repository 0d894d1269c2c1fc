import { isIndex, isOperators } from '../selector.ts'
import type { Selector, Sort } from '../types.ts'

/** The declared kind of a path; only single values ('text', 'number', 'whole', 'date', 'flag') are left to SQL. */
export type Kinds = (path: string) => string | undefined

/** SQL that lets through at least the documents a selector matches, and no others if it is `exact`. */
export interface Where {
  text: string
  args: (string | number)[]
  exact: boolean
  /** What stands in the JSON of every document that it lets through: looking for that is far cheaper than parsing. */
  holds?: string
  /** The conditions that it joins, all of which hold. */
  joined?: Where[]
}

const all: Where = { text: 'TRUE', args: [], exact: true }
const none: Where = { text: 'FALSE', args: [], exact: true }
const undecided: Where = { text: 'TRUE', args: [], exact: false }

/** The database takes ever longer to read a row of conditions, and refuses one of a thousand. */
const MOST_IN_ROW = 500

/** Selectors that the matcher would refuse are never exact, so that it gets to refuse them. */
export function where(selector: Selector, kinds: Kinds): Where {
  const parts = Object.entries(selector).map(([key, wanted]) => {
    if (!key.startsWith('$')) return condition(key, wanted, kinds)
    if (!Array.isArray(wanted) || wanted.length > MOST_IN_ROW) return undecided
    const selectors = wanted.map(one => where(one as Selector, kinds))
    if (key === '$and') return and(selectors)
    if (key === '$or') return or(selectors)
    return key === '$nor' ? not(or(selectors)) : undecided
  })
  return and(parts)
}

function condition(path: string, wanted: unknown, kinds: Kinds): Where {
  const column = columnOf(path, kinds)
  if (!column) {
    if (isDrawn(path, kinds)) return undecided
    const alike = isOperators(wanted) && '$alike' in wanted
    return isThere(path, wanted) ?? (alike ? holdsField(path) : holdsText(wanted))
  }
  if (!isOperators(wanted)) return equals(column, wanted)
  return and(Object.entries(wanted).map(([operator, operand]) => operation(column, operator, operand, path, kinds)))
}

/** Whether it leads to an outline, which stands apart from its document, or into one. */
function isDrawn(path: string, kinds: Kinds): boolean {
  const steps = path.split('.').filter(step => !isIndex(step))
  return steps.some((_, i) => kinds(steps.slice(0, i + 1).join('.')) === 'geometry')
}

function operation(column: Column, operator: string, operand: unknown, path: string, kinds: Kinds): Where {
  switch (operator) {
    case '$in':
      return Array.isArray(operand) ? oneOf(column, operand) : undecided
    case '$nin':
      return Array.isArray(operand) ? not(oneOf(column, operand)) : undecided
    case '$ne':
      return not(equals(column, operand))
    case '$not':
      return not(condition(path, operand, kinds))
    case '$exists': {
      // the comparison with NULL can use an index, the type tells a null from a gap
      const missing = column.stored
        ? { text: `(${column.sql} IS NULL AND json_type(doc, ${column.stored}) IS NULL)`, args: [], exact: true }
        : none
      return operand ? not(missing) : missing
    }
    case '$gt':
      return ordered(column, '>', operand)
    case '$gte':
      return ordered(column, '>=', operand)
    case '$lt':
      return ordered(column, '<', operand)
    case '$lte':
      return ordered(column, '<=', operand)
    default:
      return undecided
  }
}

/** Of lists and records SQL sees whether there are any. */
function isThere(path: string, wanted: unknown): Where | undefined {
  const { $exists, ...others } = isOperators(wanted) ? wanted : {}
  if ($exists !== true || Object.keys(others).length || !/^\w+$/.test(path)) return undefined
  return { text: `json_type(doc, '$.${path}') IS NOT NULL`, args: [], exact: true }
}

const LOOK = 'instr(doc, ?)'
/** How often a document is read through before it is parsed. A filter may name hundreds of texts, and few are enough. */
const MOST_LOOKS = 3
const holding = (json: string): Where => ({ text: LOOK, args: [json], exact: false, holds: json })

/** A text that stands anywhere in a document stands in its JSON too, and so does one of a few. */
function holdsText(wanted: unknown): Where {
  if (typeof wanted === 'string') return holding(JSON.stringify(wanted))
  const listed = isOperators(wanted) ? wanted.$in : undefined
  if (!Array.isArray(listed) || listed.length > MOST_LOOKS) return undecided
  return or(listed.map(one => (typeof one === 'string' ? holdsText(one) : undecided)))
}

/** So does the name of a field that is filled in, however its text is written. */
function holdsField(path: string): Where {
  const name = path.split('.').findLast(step => !isIndex(step))
  return name ? holding(`${JSON.stringify(name)}:`) : undecided
}

function equals(column: Column, wanted: unknown): Where {
  if (wanted === null || wanted === undefined) return { text: `${column.sql} IS NULL`, args: [], exact: true }
  if (wanted instanceof RegExp) return undecided
  const arg = argument(column, wanted)
  if (arg === undefined) return none
  const holds = column.stored && typeof arg === 'string' ? { holds: JSON.stringify(arg) } : {}
  return { text: `${column.sql} = ?`, args: [arg], exact: true, ...holds }
}

function oneOf(column: Column, wanted: unknown[]): Where {
  if (wanted.some(value => value instanceof RegExp)) return undecided
  const args = wanted.map(value => argument(column, value)).filter(arg => arg !== undefined)
  const missing = wanted.some(value => value === null || value === undefined) ? [equals(column, null)] : []
  if (args.length < 2)
    return or([...args.map(arg => ({ text: `${column.sql} = ?`, args: [arg], exact: true })), ...missing])
  // one parameter for lists of any length keeps the number of prepared statements small
  const listed = {
    text: `${column.sql} IN (SELECT value FROM json_each(?))`,
    args: [JSON.stringify(args)],
    exact: true,
  }
  return or([listed, ...missing])
}

function ordered(column: Column, comparison: string, bound: unknown): Where {
  const arg = argument(column, bound)
  return arg === undefined ? none : { text: `${column.sql} ${comparison} ?`, args: [arg], exact: true }
}

function and(parts: Where[]): Where {
  const exact = parts.every(part => part.exact)
  const looksFirst = (part: Where) => part.text.startsWith(LOOK)
  // A document without the text that is looked for is never parsed. What is joined with that stays where it was: of several
  // limits to a date, an index is searched by the first alone.
  const telling = parts
    .flatMap(part => part.joined ?? part)
    .filter(part => part.text !== 'TRUE')
    .sort((one, other) => Number(looksFirst(other)) - Number(looksFirst(one)))
    .filter((part, i) => i < MOST_LOOKS || !looksFirst(part))
  if (!telling.length) return exact ? all : undecided
  const holds = telling.find(part => part.holds)?.holds
  return {
    text: telling.map(part => part.text).join(' AND '),
    args: telling.flatMap(part => part.args),
    exact,
    joined: telling,
    ...(holds && { holds }),
  }
}

function or(parts: Where[]): Where {
  const exact = parts.every(part => part.exact)
  if (parts.some(part => part.text === 'TRUE')) return exact ? all : undecided
  const telling = parts.filter(part => part.text !== 'FALSE')
  if (!telling.length) return { ...none, exact }
  if (telling.length === 1) return { ...telling[0]!, exact }
  // a person in any part of a work: whoever is looked for anywhere is found wherever else he may stand
  const look = telling.find(({ text }) => text === LOOK)
  if (look && telling.every(({ holds }) => holds === look.holds)) return look
  return {
    text: `(${telling.map(part => `(${part.text})`).join(' OR ')})`,
    args: telling.flatMap(part => part.args),
    exact,
  }
}

/** What is only narrowed can't be turned round: the rest may hold matches too. */
function not(part: Where): Where {
  if (!part.exact) return undecided
  if (part.text === 'TRUE') return none
  if (part.text === 'FALSE') return all
  return { text: `(${part.text}) IS NOT TRUE`, args: part.args, exact: true }
}

interface Column {
  sql: string
  kind: string
  /** The path within the stored document, as an SQL text; the id is kept outside it. */
  stored?: string
}

const scalars = new Set(['text', 'number', 'whole', 'date', 'flag'])

function columnOf(path: string, kinds: Kinds): Column | undefined {
  if (path === '_id') return { sql: 'id', kind: 'text' }
  const kind = kinds(path)
  // names that JSON would write with a backslash can't be told to SQL
  if (!kind || !scalars.has(kind) || JSON.stringify(path).length !== path.length + 2) return undefined
  const steps = path.split('.').map(step => `."${step.replaceAll("'", "''")}"`)
  const stored = `'$${steps.join('')}'`
  const value = kind === 'date' ? `'$${steps.join('')}."$date"'` : stored
  return { sql: `json_extract(doc, ${value})`, kind, stored }
}

/** The value as SQL has it; undefined where no value of this kind equals it. */
function argument({ kind }: Column, value: unknown): string | number | undefined {
  if (kind === 'text') return typeof value === 'string' ? value : undefined
  if (kind === 'flag') return typeof value === 'boolean' ? Number(value) : undefined
  const number = kind === 'date' ? (value instanceof Date ? value.getTime() : undefined) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

/** The columns of an index or an order; those from the first one on that SQL can't see are left out. */
export function columns(paths: string[], kinds: Kinds): string[] {
  const seen = paths.map(path => columnOf(path, kinds)?.sql)
  const end = seen.indexOf(undefined)
  return (end < 0 ? seen : seen.slice(0, end)) as string[]
}

/** ORDER BY as `sorter` does it, equal documents in the order they came in; undefined where SQL can't. */
export function order(sort: Sort, kinds: Kinds): string | undefined {
  const paths = Object.keys(sort)
  if (!paths.length) return ''
  const sorted = columns(paths, kinds)
  if (sorted.length < paths.length) return undefined
  return ` ORDER BY ${sorted.map((column, i) => (sort[paths[i]!] === -1 ? `${column} DESC` : column)).join(', ')}, place`
}
