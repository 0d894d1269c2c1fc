/*
 * Decides in plain memory which documents match a selector, how they are sorted, which of their
 * fields are shown and whether two values are equal. A selector is compiled into nested closures:
 * records joins the conditions of all fields, conditionAt and operation make the test for one
 * value, and a Reach carries that test to the end of the field's path. Unknown operators and
 * operands of a wrong kind thus fail at compiling, before a document is seen. Sorting and
 * projection split their paths beforehand too, then walk each document on their own.
 */
import { latinise } from '../texts/latinise.ts'
import type { Document, Options, Selector, Sort } from './types.ts'

type Test = (value: unknown) => boolean
type Values = Record<string, unknown>

/** Compiles a selector once; its meaning is told in types.ts. */
export function matcher(selector: Selector): (doc: Document) => boolean {
  return records(selector)
}

/** A condition for single values: for what $elemMatch and $pull say of a list's entries. */
export function entryMatcher(condition: unknown): Test {
  if (!isRecord(condition)) return value => same(value, condition)
  // { $gt: 5 } is about the entry itself, so nothing has to be reached. { $or: [...] } and { crop:
  // 'wheat' } go on to records, which reads fields of the entry and leaves its other fields open.
  if (isOperators(condition) && !Object.keys(condition).some(isLogical)) return conditionAt(test => test, condition)
  const matches = records(condition)
  return value => isRecord(value) && matches(value)
}

function records(selector: Selector): Test {
  const equalities: Test[] = [] // they are the fastest and decide most, so they come first
  const others: Test[] = []
  for (const [key, wanted] of Object.entries(selector)) {
    if (isLogical(key)) others.push(logical(key, wanted))
    else if (key.startsWith('$')) throw new Error(`A selector knows no ${key} here`)
    else (isOperators(wanted) ? others : equalities).push(conditionAt(reaching(key), wanted))
  }
  // An empty selector leaves no tests, and so matches every document.
  return every([...equalities, ...others])
}

const isLogical = (key: string) => key === '$and' || key === '$or' || key === '$nor'

function logical(key: string, selectors: unknown): Test {
  const tests = list(key, selectors).map(selector => records(selector as Selector))
  if (key === '$and') return every(tests)
  const wanted = key === '$or'
  // $or wants a hit and $nor wants none, so an empty list makes $or fail and $nor pass.
  return doc => tests.some(test => test(doc)) === wanted
}

function every(tests: Test[]): Test {
  const [first, second] = tests
  if (!first) return () => true
  if (!second) return first
  // One or two tests are called directly, without the loop; in each form the first that fails
  // spares the rest.
  if (tests.length === 2) return doc => first(doc) && second(doc)
  return doc => {
    for (const test of tests) if (!test(doc)) return false
    return true
  }
}

/** Turns a test of one value into a test of the document that holds it. */
type Reach = (test: Test) => Test

function reaching(path: string): Reach {
  if (!path.includes('.')) return test => doc => test((doc as Values)[path])
  const steps = path.split('.')
  return test => doc => walk(doc, steps, 0, test)
}

/** Whether a value at the end of the steps passes; a list on the way offers each of its records. */
function walk(value: unknown, steps: string[], from: number, test: Test): boolean {
  for (let i = from; i < steps.length; i++) {
    const step = steps[i]!
    // A number picks one entry of a list, any other step is looked up in its records. For
    // 'crops.doses' the list is met at step 1, and each record goes on from that same step, as it
    // hasn't been taken yet.
    if (Array.isArray(value) && !isIndex(step)) {
      const entries = value.filter(isRecord)
      // A list without records still has to answer once, with undefined, or { $exists: false } and
      // null would never match below an empty list.
      return entries.length ? entries.some(entry => walk(entry, steps, i, test)) : test(undefined)
    }
    value = typeof value === 'object' && value !== null ? (value as Values)[step] : undefined
  }
  return test(value)
}

export const isIndex = (step: string) => /^\d+$/.test(step)

function conditionAt(at: Reach, wanted: unknown): Test {
  // A single key with $ makes all keys operators, so { $gt: 1, above: 2 } fails in operation. An
  // empty record has none and is compared by value.
  if (!isOperators(wanted)) return at(equals(wanted))
  // Each operator reaches for the value by itself, so different entries of a list may fulfil them:
  // { $gt: 50, $lt: 40 } matches [30, 60] by 60 and by 30. $elemMatch asks it all of one entry.
  return every(Object.entries(wanted).map(([operator, operand]) => operation(at, operator, operand)))
}

function operation(at: Reach, operator: string, operand: unknown): Test {
  switch (operator) {
    case '$in':
      return at(oneOf(list(operator, operand)))
    case '$nin':
      return not(at(oneOf(list(operator, operand))))
    case '$ne':
      // The negation stands outside the reach: no entry may be equal, rather than some entry being
      // different. With wheat and oats in a list, $ne 'oats' fails although wheat differs; a
      // missing field passes.
      return not(at(equals(operand)))
    case '$not':
      return not(conditionAt(at, operand))
    case '$exists': {
      // Null counts as existing here, though an equality with null also matches what is missing.
      const exists = at(value => value !== undefined)
      return operand ? exists : not(exists)
    }
    case '$gt':
    case '$gte':
    case '$lt':
    case '$lte':
      return at(inside(ordered(operator, operand)))
    case '$all': {
      const wanted = list(operator, operand)
      // An empty list is caught because every() would pass all documents without a test. Each
      // wanted entry may itself be a condition such as { $elemMatch: ... }.
      return wanted.length ? every(wanted.map(one => conditionAt(at, one))) : () => false
    }
    case '$elemMatch': {
      const entry = entryMatcher(operand)
      return at(value => Array.isArray(value) && value.some(entry))
    }
    case '$contains':
    case '$startsWith': {
      const part = latinise(text(operator, operand))
      return at(
        inside(
          operator === '$contains'
            ? value => typeof value === 'string' && latinise(value).includes(part)
            : value => typeof value === 'string' && latinise(value).startsWith(part),
        ),
      )
    }
    case '$alike': {
      const word = latinise(text(operator, operand))
      return at(inside(value => typeof value === 'string' && latinise(value) === word))
    }
    case '$geoIntersects': {
      const shape = (operand as { $geometry?: unknown } | undefined)?.$geometry
      if (!isRecord(shape)) throw new Error('$geoIntersects takes { $geometry }')
      // A value that is no record just doesn't match; geoIntersects is called only for a record.
      return at(value => isRecord(value) && geoIntersects(value, shape))
    }
    default:
      throw new Error(`A selector knows no ${operator}`)
  }
}

const not =
  (test: Test): Test =>
  value =>
    !test(value)

const inside =
  (test: Test): Test =>
  value =>
    test(value) || (Array.isArray(value) && value.some(test))

function equals(wanted: unknown): Test {
  if (wanted === null || wanted === undefined) return inside(value => value === null || value === undefined)
  if (wanted instanceof RegExp) throw new Error('A selector takes no regular expression: use $contains or $startsWith')
  if (typeof wanted === 'object') return inside(value => same(value, wanted))
  return value => value === wanted || (Array.isArray(value) && value.includes(wanted))
}

function oneOf(wanted: unknown[]): Test {
  const simple = new Set(wanted.filter(value => typeof value !== 'object' || value === null))
  // Null and undefined stand for each other, as in equals, so a choice of null also finds
  // documents without the field.
  if (simple.has(null) || simple.has(undefined)) simple.add(null).add(undefined)
  // equals looks into lists by itself, so these tests need no inside around them; it also refuses
  // a pattern among the choices.
  const others = wanted.filter(value => typeof value === 'object' && value !== null).map(equals)
  const listed = inside(value => simple.has(value))
  return others.length ? value => listed(value) || others.some(test => test(value)) : listed
}

/** Only values of one kind have an order: a number is neither below nor above a text. */
function ordered(operator: string, operand: unknown): Test {
  const dates = operand instanceof Date
  const bound = (dates ? operand.getTime() : operand) as number
  // Dates have become numbers by now, so what is still an object is null, a list or a record. None
  // has an order, hence even $gte null doesn't match null.
  if (typeof bound === 'object' || bound === undefined) return () => false
  const comparable = dates
    ? (value: unknown) => value instanceof Date
    : (value: unknown) => typeof value === typeof bound
  // A date turns into its milliseconds when compared with a number, so it can stand against the
  // bound as it is.
  if (operator === '$gt') return value => comparable(value) && (value as number) > bound
  if (operator === '$gte') return value => comparable(value) && (value as number) >= bound
  if (operator === '$lt') return value => comparable(value) && (value as number) < bound
  return value => comparable(value) && (value as number) <= bound
}

type GeoIntersects = (value: Values, shape: Values) => boolean

let geoIntersects: GeoIntersects = () => {
  throw new Error('$geoIntersects works on the server only')
}

/** The geometry library is large, so only who needs the test brings it. */
export function setGeoIntersects(test: GeoIntersects) {
  // Selectors compiled earlier use it as well, since they read the variable only when they run.
  geoIntersects = test
}

function list(operator: string, value: unknown): unknown[] {
  if (!Array.isArray(value)) throw new Error(`${operator} takes a list`)
  return value
}

function text(operator: string, value: unknown): string {
  if (typeof value !== 'string') throw new Error(`${operator} takes a text`)
  return value
}

/**
 * A date must not pass as a record: entryMatcher would find no fields in it and then accept any
 * record.
 */
export const isRecord = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)

/** A record such as { $gt: 5 }, in place of a value. */
export const isOperators = (value: unknown): value is Values =>
  isRecord(value) && Object.keys(value).some(key => key.startsWith('$'))

/** Compares by character code, never by alphabet, so that browser, server and database agree. Missing comes first. */
export function sorter(sort: Sort): (a: Document, b: Document) => number {
  const keys = Object.entries(sort).map(([path, direction]) => ({ steps: path.split('.'), direction }))
  return (a, b) => {
    for (const { steps, direction } of keys) {
      const order = compare(valueAt(a, steps), valueAt(b, steps))
      // Later keys are asked only on a tie. With -1 the whole order turns, so missing values come
      // last.
      if (order) return order * direction
    }
    return 0
  }
}

function valueAt(value: unknown, steps: string[]): unknown {
  for (const step of steps) {
    // Sorting needs one value, so unlike in walk the first record speaks for its list: wheat and
    // oats sort as wheat.
    if (Array.isArray(value) && !isIndex(step)) value = value.find(isRecord)
    value = typeof value === 'object' && value !== null ? (value as Values)[step] : undefined
  }
  return value
}

function compare(a: unknown, b: unknown): number {
  const kinds = kindOrder(a) - kindOrder(b)
  // Different kinds are settled by their rank, so 10 comes before '2'; two missing values tie.
  if (kinds || typeof a === 'undefined' || a === null) return kinds
  return (a as number) < (b as number) ? -1 : (a as number) > (b as number) ? 1 : 0
}

function kindOrder(value: unknown): number {
  if (value === undefined || value === null) return 0
  if (typeof value === 'number') return 1
  if (typeof value === 'string') return 2
  if (typeof value === 'boolean') return 4
  return value instanceof Date ? 5 : 3
}

/** Gives documents with only the fields named by 1, or without those named by 0. */
export function projector(fields: Record<string, 0 | 1>): (doc: Document) => Document {
  const paths = Object.entries(fields).filter(([path]) => path !== '_id')
  // With only `_id` named there is nothing to keep or drop; unless it is 1, the very document is
  // returned, not a copy.
  if (!paths.length) return doc => (fields._id ? { _id: doc._id } : doc)
  const wanted = paths[0]![1]
  if (paths.some(([, want]) => want !== wanted)) throw new Error('Fields are either named by 1 or by 0, not both')
  const steps = stepsOf(paths.map(([path]) => path.split('.')))
  return doc => {
    const left = (wanted ? keep(doc, steps) : drop(doc, steps)) as Document
    // keep and drop make a new record for a document, so this doesn't write to the given one.
    // Values that no longer path enters are still shared with it.
    left._id = doc._id
    return left
  }
}
export const project = (doc: Document, fields: Record<string, 0 | 1>): Document => projector(fields)(doc)

/** Documents that match a question, as its options want them. */
export function arranged(documents: Document[], { sort, skip = 0, limit, fields }: Options): Document[] {
  // Reorders the caller's own list. It must come before the page is cut and before fields are
  // removed, as a sort key may be among those.
  if (sort) documents.sort(sorter(sort))
  // A limit of 0 is none. Skip 20 with limit 10 gives places 20 to 29.
  const page = skip || limit ? documents.slice(skip, limit ? skip + limit : undefined) : documents
  return fields ? page.map(document => project(document, fields)) : page
}

/** The first steps with what follows them; nothing follows where a path ends. */
type Steps = [step: string, inner: Steps | undefined][]

function keep(value: unknown, steps: Steps): unknown {
  // Entries that are no records have none of the named fields and fall out, while an empty list
  // stays one.
  if (Array.isArray(value)) return value.filter(isRecord).map(entry => keep(entry, steps))
  if (!isRecord(value)) return undefined
  const kept: Values = {}
  for (const [step, inner] of steps) {
    if (!Object.hasOwn(value, step)) continue
    const found = inner ? keep(value[step], inner) : value[step]
    if (found !== undefined) kept[step] = found
  }
  return kept
}

function drop(value: unknown, steps: Steps): unknown {
  if (Array.isArray(value)) return value.map(entry => drop(entry, steps))
  if (!isRecord(value)) return value
  // Each level on the way is copied before a field is deleted, so the original keeps its fields.
  const left = { ...value }
  for (const [step, inner] of steps) {
    if (!inner) delete left[step]
    else if (Object.hasOwn(left, step)) left[step] = drop(left[step], inner)
  }
  return left
}

function stepsOf(paths: string[][]): Steps {
  const steps = new Map<string, string[][] | undefined>()
  for (const [first, ...rest] of paths) {
    const inner = steps.get(first!)
    // A whole field wins over its parts in either order: 'crops' with 'crops.year' means all of
    // crops. 'crops.crop' with 'crops.year' become one step with two inner ones.
    if (!rest.length) steps.set(first!, undefined)
    else if (inner) inner.push(rest)
    else if (!steps.has(first!)) steps.set(first!, [rest])
  }
  return [...steps].map(([step, inner]) => [step, inner && stepsOf(inner)])
}

/** A deep copy of plain values, lists, records and dates. */
export function copy<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Date) return new Date(value.getTime()) as T
  if (Array.isArray(value)) return value.map(copy) as T
  const copied: Values = {}
  // Plain assignment to `__proto__` would set the prototype of the copy instead of making a field,
  // so that key is left out.
  for (const key of Object.keys(value)) {
    if (key !== '__proto__') copied[key] = copy((value as Values)[key])
  }
  return copied as T
}

/** Some values of a record, by their names; null stands for what it doesn't have. */
export const only = (record: object | null | undefined, names: readonly string[]): Record<string, unknown> =>
  Object.fromEntries(names.map(name => [name, (record as Record<string, unknown> | null | undefined)?.[name] ?? null]))

/** Equality by value; a field that is undefined counts as missing, as it will be once stored. */
export function same(a: unknown, b: unknown): boolean {
  if (a === b) return true
  // Object.is makes NaN equal to itself, which === doesn't.
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return Object.is(a, b)
  if (a instanceof Date || b instanceof Date) {
    return a instanceof Date && b instanceof Date && a.getTime() === b.getTime()
  }
  if (Array.isArray(a) || Array.isArray(b)) {
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false
    for (let i = 0; i < a.length; i++) if (!same(a[i], b[i])) return false
    return true
  }
  for (const key of Object.keys(a)) if (!same((a as Values)[key], (b as Values)[key])) return false
  // Shared fields are compared by now; this only finds those that b has and a lacks.
  for (const key of Object.keys(b)) {
    if ((b as Values)[key] !== undefined && (a as Values)[key] === undefined) return false
  }
  return true
}
