import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync, type StatementSync } from 'node:sqlite'
import { Failure } from '../../methods/failure.ts'
import { isOperators, matcher, projector, sorter } from '../selector.ts'
import type { Document, Options, Selector, Sort } from '../types.ts'
import { WEIGHTS } from '../../schema/sizes.ts'
import { lockFor } from './lock.ts'
import { idsAskedFor, referencesOf, setReferences } from './references.ts'
import { transactions, type Transactions } from './transactions.ts'
import { columns, order, where, type Kinds, type Where } from './where.ts'

export interface Store extends Transactions {
  /** The table of a collection, made when missing; its indexes become those named here. */
  table(name: string, declared: Declared): Table
  /** What all tables take, with what the running transaction has written so far. */
  bytes(): number
  close(): void
}

interface Declared {
  indexes: readonly string[]
  kinds: Kinds
  /** Fields with an outline, which is most of a document: it stands apart, and is only read for those who ask for it. */
  outlines?: readonly string[]
  /** Top-level fields with ids, also in lists, by which documents are found. */
  references?: readonly string[]
}

/** Whether so many characters may be read, of which so many are given. */
type Room = (read: number, given: number) => boolean

/** Documents that nobody else holds: the caller may change them. */
export interface Table {
  /**
   * A limit of 0 is none. Without a sort no order is promised. Documents are refused as soon as there is no room for the
   * characters of all that have been read so far.
   */
  find(selector: Selector, options?: Options, hasRoom?: Room): Document[]
  count(selector: Selector, hasRoom?: Room): number
  /** About how much those that match weigh without their outlines, each by so much less and taken for at least so much. */
  length(selector: Selector, counted: { free: number; least: number }): number
  byId(id: string): Document | undefined
  /** False if there is a document with this id already. */
  add(document: Document): boolean
  put(document: Document): void
  remove(id: string): void
}

type Row = Record<string, unknown> // id, doc, and outlines where they were asked for
type Prepared = (sql: string) => StatementSync

/** What is asked of a table, as the ways to find it need it. */
interface Question {
  selector: Selector
  sort: Sort
  /** The sort in SQL, if that can do it. */
  ordered: string | undefined
  /** Where the page ends among all that is found; 0 for no end. */
  end: number
  /** Conditions of which each document fulfils one, if an index has the documents of each in the order asked for. */
  owners?: Selector[]
  /** The conditions beside them. */
  rest: Selector[]
}

/** Bytes, as the database has them unless told otherwise. */
const PAGE = 4096

/** Opens the database file, or an empty database in memory for ':memory:'. Only one may write, and others beside it read. */
export function openStore(file: string, readOnly = false): Store {
  const inMemory = file === ':memory:'
  if (!inMemory) mkdirSync(dirname(file), { recursive: true })
  const unlock = inMemory || readOnly ? () => {} : lockFor(file)
  const database = new DatabaseSync(file, { timeout: 5000, readOnly })
  database.exec('PRAGMA cache_size = -65536')
  // what is confirmed survives a loss of power
  if (!readOnly) database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA fullfsync = ON')
  // a table first used in a body stays when that body fails
  const made: (() => void)[] = []
  const work = transactions(database, () => made.forEach(make => make()))
  const prepared = preparing(database)
  const write = (sql: string, ...args: (string | null)[]) => {
    // a full disk makes the database give up the open transaction; a write after that would stand alone
    if (work.transacting() && !database.isTransaction) throw new Error('The database has given up this transaction')
    return Number(prepared(sql).run(...args).changes)
  }
  return {
    ...work,
    table: (name, { indexes, kinds, outlines = [], references = [] }) => {
      const table = quoted(name)
      const make = () => {
        database.exec(
          `CREATE TABLE IF NOT EXISTS ${table} (place INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, doc TEXT NOT NULL)`,
        )
        if (outlines.length) setOutlinesApart(database, name, outlines)
        setIndexes(database, name, indexes, kinds)
        setReferences(database, name, references)
      }
      if (!readOnly) make()
      if (database.isTransaction) {
        made.push(make)
        work.settled(() => (made.length = 0))
      }
      return openTable(name, { indexes, kinds, outlines, references }, prepared, write)
    },
    bytes() {
      const [pages, free] = ['page_count', 'freelist_count'].map(name =>
        Number(prepared(`PRAGMA ${name}`).get()![name]),
      )
      return (pages! - free!) * PAGE
    },
    close() {
      do work.finish()
      while (database.isTransaction) // what waited for the commit may have written too
      database.close()
      unlock()
    },
  }
}

/** To list more documents that hold an id takes longer than it saves: the next of them is never far. */
const MOST_HOLDING = 20_000

/**
 * Ids up to which the documents that hang on them are looked up by each. Of more fields, which are most of a farm's, the crops of today
 * are found sooner by its own index.
 */
const MOST_HUNG_ON = 100

function openTable(
  name: string,
  { indexes, kinds, outlines, references }: Required<Declared>,
  prepared: Prepared,
  write: (sql: string, ...args: (string | null)[]) => number,
): Table {
  const table = quoted(name)

  function find(
    selector: Selector,
    { sort = {}, skip = 0, limit = 0, fields }: Options = {},
    hasRoom?: Room,
  ): Document[] {
    const ordered = order(sort, kinds)
    const end = limit && Number(skip) + Number(limit)
    const question = { selector, sort, ordered, end, ...alternatives(selector, sort) }
    const { text, args, exact } =
      ofIds(question) ?? firstPage(question, hasRoom) ?? holding(selector)(ofOwners(question) ?? whole(question))

    const inSql = exact && ordered !== undefined
    const shown = shownBySql(outlines, fields, inSql ? undefined : { $and: [selector, sort] })
    const sql = `SELECT id, ${shown} FROM ${table} WHERE ${text}${ordered || ' ORDER BY place'}`
    // a sort with a limit, even with none set, takes SQL four times as long; one that it learns only later, a third more
    const page = limit || skip ? ` LIMIT ${Number(limit) || -1}${skip ? ` OFFSET ${Number(skip)}` : ''}` : ''
    return inSql
      ? decided(prepared(sql + page).iterate(...args), {}, { fields }, hasRoom)
      : decided(
          prepared(sql).iterate(...args),
          selector,
          { ...(ordered === undefined && { sort }), skip, limit, fields },
          hasRoom,
        )
  }

  /**
   * `{ _id: { $in: ['1', '2'] }, company: 'b' }`: documents that are named, or with `field` in place of `_id` all that hang on a few
   * such. SQL itself would rather look through all that their owners have; the plus keeps it from that.
   */
  function ofIds({ selector, end }: Question): Where | undefined {
    const isShort = (path: string, ids: unknown[]) => !end && indexes.includes(path) && ids.length <= MOST_HUNG_ON
    const isList = (condition: Selector) =>
      Object.entries(condition).some(
        ([path, wanted]) =>
          isOperators(wanted) && Array.isArray(wanted.$in) && (path === '_id' || isShort(path, wanted.$in)),
      )
    const all = conditions(selector)
    const [listed, others] = [all.filter(isList), all.filter(condition => !isList(condition))].map($and =>
      where({ $and }, kinds),
    ) as [Where, Where]
    if (listed.text === 'TRUE') return undefined
    return {
      text: `${listed.text} AND +(${others.text})`,
      args: [...listed.args, ...others.args],
      exact: listed.exact && others.exact,
    }
  }

  /**
   * `{ $or: [{ user: 'a' }, { company: 'b' }], done: true }, { sort: { day: -1 }, limit: 12 }`: an index has what each owner
   * has in this order, so reading stops when the page is full. SQL itself would read and sort all that both own.
   */
  function firstPage({ selector, owners, rest, ordered, end }: Question, hasRoom?: Room): Where | undefined {
    if (!owners || !end || ordered === undefined) return undefined
    const hold = holding(selector)
    const parts = owners.map((owner, i): Where => {
      const { text, args, exact } = hold(where({ $and: [owner, ...rest] }, kinds))
      if (exact)
        return {
          text: `SELECT place FROM (SELECT place FROM ${table} WHERE ${text}${ordered} LIMIT ${end})`,
          args,
          exact,
        }
      // lists, such as the coworkers of a work, are looked at here, document by document, and what several own only once
      const unread = hold(where({ $and: [owner, { $nor: owners.slice(0, i) }, ...rest] }, kinds))
      const shown = shownBySql(outlines, { _id: 1 }, selector)
      const found = decided(
        prepared(`SELECT id, ${shown} FROM ${table} WHERE ${unread.text}${ordered}`).iterate(...unread.args),
        selector,
        { limit: end },
        hasRoom,
      )
      const ids = JSON.stringify(found.map(({ _id }) => _id))
      return {
        text: `SELECT place FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`,
        args: [ids],
        exact: true,
      }
    })
    const texts = parts.map(({ text }) => text)
    return { text: `place IN (${texts.join(' UNION ')})`, args: parts.flatMap(({ args }) => args), exact: true }
  }

  /**
   * `{ $or: [{ user: 'a' }, { company: 'b' }], done: true }, { sort: { day: -1 } }`: all of either owner, found in the same
   * index. SQL itself would look into each document once for every owner.
   */
  function ofOwners({ sort, owners, rest }: Question): Where | undefined {
    // what else is asked may find them quicker
    if (!owners || rest.some(condition => Object.keys(condition).some(isIndexed))) return undefined
    const isInOrder = (condition: Selector) => Object.hasOwn(condition, Object.keys(sort)[0]!)
    const parts = owners.map(owner => where({ $and: [owner, ...rest.filter(isInOrder)] }, kinds))
    const others = where({ $and: rest.filter(condition => !isInOrder(condition)) }, kinds)
    const texts = parts.map(({ text }) => `SELECT place FROM ${table} WHERE ${text}`)
    return {
      text: `place IN (${texts.join(' UNION ALL ')}) AND ${others.text}`,
      args: [...parts, others].flatMap(({ args }) => args),
      exact: [...parts, others].every(({ exact }) => exact),
    }
  }

  /**
   * `{ coworkers: 'c' }`: those that don't hold the id are passed over unread. The plus has SQL go through a farm's documents in the
   * order asked for all the same; where no farm is named, those that hold the id are looked up.
   */
  function holding(selector: Selector): (told: Where) => Where {
    const ids = references.length ? idsAskedFor(selector, references) : undefined
    const listed = JSON.stringify(ids)
    const places = `SELECT place FROM ${referencesOf(name)} WHERE id IN (SELECT value FROM json_each(?))`
    if (!ids || prepared(`${places} LIMIT 1 OFFSET ${MOST_HOLDING}`).get(listed)) return told => told
    const isOfFarm = conditions(selector).some(condition =>
      Object.keys(condition).some(key => key === '$or' || isIndexed(key)),
    )
    const place = isOfFarm ? '+place' : 'place'
    return told => ({ ...told, text: `${place} IN (${places}) AND ${told.text}`, args: [listed, ...told.args] })
  }

  /**
   * `{ $or: [{ user: 'a' }, { company: 'b' }], day: { $gt: 5 } }`: an index tells the days of each owner's documents, so they are
   * counted without being read. SQL itself would look into all of them, and so it must where more than one path is asked for
   * beside the owners. The text is a whole SELECT of their places, not a condition.
   */
  function placesOfOwners(selector: Selector): Where | undefined {
    const asked = new Set(conditions(selector).flatMap(Object.keys))
    const path = [...asked].find(each => asked.size === 2 && alternatives(selector, { [each]: 1 }).owners)
    if (!path) return undefined
    const { owners = [], rest } = alternatives(selector, { [path]: 1 })
    const parts = owners.map(owner => where({ $and: [owner, ...rest] }, kinds))
    return {
      text: parts.map(({ text }) => `SELECT place FROM ${table} WHERE ${text}`).join(' UNION '),
      args: parts.flatMap(({ args }) => args),
      exact: parts.every(({ exact }) => exact),
    }
  }

  /** `{ company: 'b', day: { $gt: 5 } }`: one index will do, and SQL finds it. */
  const whole = ({ selector }: Question): Where => where(selector, kinds)

  const isIndexed = (path: string) => path === '_id' || indexes.some(index => index.split(',')[0] === path)

  /** The alternatives of a selector that are simple equalities, if an index has each of them in this order; and its other conditions. */
  function alternatives(selector: Selector, sort: Sort): { owners?: Selector[]; rest: Selector[] } {
    const [first] = Object.keys(sort)
    const all = conditions(selector)
    const choice = all.find(({ $or }) => {
      if (!first || !Array.isArray($or) || !$or.length) return false
      const equalities = ($or as Selector[]).map(Object.entries)
      return equalities.every(
        ([one, more]) =>
          one && !more && typeof one[1] === 'string' && indexes.some(index => index.startsWith(`${one[0]},${first}`)),
      )
    })
    return { ...(choice && { owners: choice.$or as Selector[] }), rest: all.filter(each => each !== choice) }
  }

  const columns = outlines.length ? '(id, doc, outlines) VALUES (?, ?, ?)' : '(id, doc) VALUES (?, ?)'
  const insertion = `INSERT INTO ${table} ${columns} ON CONFLICT (id)`
  return {
    find,
    count(selector, hasRoom) {
      const places = placesOfOwners(selector)
      if (places?.exact)
        return Number(prepared(`SELECT count(*) AS count FROM (${places.text})`).get(...places.args)!.count)
      const { text, args, exact } = where(selector, kinds)
      if (!exact) return find(selector, {}, hasRoom).length
      return Number(prepared(`SELECT count(*) AS count FROM ${table} WHERE ${text}`).get(...args)!.count)
    },
    length(selector, { free, least }) {
      const { text, args } = where(selector, kinds)
      const signs = Object.entries(WEIGHTS).map(
        ([sign, weight]) => `${weight} * (length(doc) - length(replace(doc, '${sign}', '')))`,
      )
      const weight = ['length(doc)', ...signs].join(' + ')
      // of the short ones, which are nearly all, this reads the beginning alone
      const counted = `iif(octet_length(doc) < ${free / 10}, ${least}, max(${weight} - ${free}, ${least}))`
      const sql = `SELECT total(${counted}) AS length FROM ${table} WHERE ${text}`
      return Number(prepared(sql).get(...args)!.length)
    },
    byId(id) {
      const row = prepared(`SELECT id, ${shownBySql(outlines)} FROM ${table} WHERE id = ?`).get(id)
      return row && read(row)
    },
    add: document => write(`${insertion} DO NOTHING`, ...stored(document, outlines)) > 0,
    put(document) {
      const changed = outlines.length ? 'doc = excluded.doc, outlines = excluded.outlines' : 'doc = excluded.doc'
      write(`${insertion} DO UPDATE SET ${changed}`, ...stored(document, outlines))
    },
    remove(id) {
      write(`DELETE FROM ${table} WHERE id = ?`, id)
    },
  }
}

/** The documents among the rows that match, where SQL alone could not decide; reading stops when the page is full. */
function decided(
  rows: Iterable<Row>,
  selector: Selector,
  { sort, skip = 0, limit, fields }: Options,
  hasRoom: Room = () => true,
): Document[] {
  const matches = matcher(selector)
  const end = limit ? skip + limit : Infinity
  const shown = fields ? projector(fields) : (document: Document) => document
  const found: Document[] = []
  const length = { read: 0, given: 0 }
  for (const row of rows) {
    const document = read(row)
    const characters = (row.doc as string).length + ((row.outlines as string | null | undefined)?.length ?? 0)
    const isGiven = matches(document)
    length.read += characters
    if (isGiven) length.given += characters
    if (!hasRoom(length.read, length.given)) throw new Failure(413, 'common.tooManyRecords')
    if (!isGiven) continue
    // whoever asks for the names of all machines needn't hold all that is known of them
    found.push(sort ? document : shown(document))
    if (!sort && found.length === end) break
  }
  if (!sort) return found.slice(skip, end)
  return found.sort(sorter(sort)).slice(skip, end).map(shown)
}

/** What SQL reads of each document to show these fields, and to have us look at what it can't decide on itself. */
function shownBySql(outlines: readonly string[], fields: Options['fields'] = {}, undecided?: Selector): string {
  const paths = Object.keys(fields)
  const isNamed = paths.some(path => fields[path])
  if (!undecided && isNamed && paths.every(path => path === '_id')) return `'{}' AS doc`
  const isShown = (outline: string) =>
    isNamed
      ? paths.some(path => isWithin(outline, path) || isWithin(path, outline))
      : !paths.some(path => isWithin(outline, path))
  return outlines.some(outline => isShown(outline) || (undecided && asksFor(outline, undecided)))
    ? 'doc, outlines'
    : 'doc'
}

const isWithin = (path: string, other: string) => `${path}.`.startsWith(`${other}.`)
const asksFor = (outline: string, selector: Selector): boolean =>
  Object.entries(selector).some(([key, wanted]) =>
    Array.isArray(wanted) && key.startsWith('$')
      ? (wanted as Selector[]).some(one => asksFor(outline, one))
      : isWithin(key, outline) || (isWithin(outline, key) && typeof wanted === 'object'),
  )

/** Each condition of a selector by itself. */
const conditions = (selector: Selector): Selector[] =>
  Object.entries(selector).flatMap(([key, wanted]) =>
    key === '$and' && Array.isArray(wanted) ? (wanted as Selector[]).flatMap(conditions) : [{ [key]: wanted }],
  )

/** Tables of earlier times have them within their documents. */
function setOutlinesApart(database: DatabaseSync, name: string, outlines: readonly string[]) {
  if (database.prepare(`SELECT 1 FROM pragma_table_info(?) WHERE name = 'outlines'`).get(name)) return
  const table = quoted(name)
  database.exec(`SAVEPOINT apart; ALTER TABLE ${table} ADD COLUMN outlines TEXT`)
  const [row, change] = [
    database.prepare(`SELECT id, doc FROM ${table} WHERE place = ?`),
    database.prepare(`UPDATE ${table} SET doc = ?2, outlines = ?3 WHERE id = ?1`),
  ]
  for (const { place } of database.prepare(`SELECT place FROM ${table}`).all())
    change.run(...stored(read(row.get(place!)!), outlines))
  database.exec('RELEASE apart')
}

function setIndexes(database: DatabaseSync, name: string, indexes: readonly string[], kinds: Kinds) {
  const wanted = new Map<string, string>()
  for (const index of indexes) {
    // SQL has no use for an index on lists; its scalar beginning still helps
    const indexed = columns(
      index.split(',').map(path => path.trim()),
      kinds,
    )
    if (!indexed.length) continue
    const key = quoted(`${name}: ${index}`)
    wanted.set(`CREATE INDEX ${key} ON ${quoted(name)} (${indexed.join(', ')})`, key)
  }
  const existing = database
    .prepare(`SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = ? AND sql IS NOT NULL`)
    .all(name) as { name: string; sql: string }[]
  for (const index of existing) if (!wanted.delete(index.sql)) database.exec(`DROP INDEX ${quoted(index.name)}`)
  for (const sql of wanted.keys()) database.exec(sql)
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`

/** Keeps the statements used last: preparing one takes longer than most questions do. */
function preparing(database: DatabaseSync): Prepared {
  const statements = new Map<string, StatementSync>()
  return sql => {
    let statement = statements.get(sql)
    if (statement) statements.delete(sql)
    else statement = database.prepare(sql)
    statements.set(sql, statement)
    if (statements.size > 1000) statements.delete(statements.keys().next().value!)
    return statement
  }
}

/** A document as its row has it: the id, then its fields, and outlines apart where there are any. */
function stored({ _id: id, ...fields }: Document, outlines: readonly string[]): (string | null)[] {
  if (typeof id !== 'string' || !id) throw new Error('A document needs an id')
  if (!outlines.length) return [id, JSON.stringify(storable(fields))]
  const drawn: Holder = {}
  const rest = outlines.reduce((left, outline) => withoutOutline(left, outline.split('.'), drawn), fields)
  return [id, JSON.stringify(storable(rest)), Object.keys(drawn).length ? JSON.stringify(drawn) : null]
}

type Holder = Record<string, unknown>

/** What is left when the outline at the end of these steps goes to the same place in `drawn`; lists are gone through. */
function withoutOutline<H extends Holder | unknown[]>(holder: H, [step = '', ...steps]: string[], drawn: Holder): H {
  if (Array.isArray(holder)) return holder.map((entry, i) => inside(entry, String(i), [step, ...steps], drawn)) as H
  if (holder[step] === undefined) return holder
  if (steps.length) return { ...holder, [step]: inside(holder[step], step, steps, drawn) }
  const { [step]: outline, ...rest } = holder
  drawn[step] = outline
  return rest as H
}

function inside(value: unknown, key: string, steps: string[], drawn: Holder): unknown {
  if (typeof value !== 'object' || value === null) return value
  const part = (drawn[key] ?? {}) as Holder
  const rest = withoutOutline(value as Holder, steps, part)
  if (Object.keys(part).length) drawn[key] = part
  return rest
}

/** Puts outlines back to where they were taken from. One that an earlier version has written into the document since holds. */
function draw(holder: Holder, drawn: Holder): void {
  for (const [key, part] of Object.entries(drawn)) {
    if (!(key in holder)) holder[key] = part
    else if (isHolder(part) && isHolder(holder[key]) && !('coordinates' in part)) draw(holder[key], part)
  }
}
const isHolder = (value: unknown): value is Holder => typeof value === 'object' && value !== null

/** The value with dates as { $date: milliseconds }. */
function storable(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Date) return { $date: value.getTime() }
  if (Array.isArray(value)) return value.map(storable)
  const stored: Record<string, unknown> = {}
  for (const key of Object.keys(value)) {
    if (key !== '__proto__') stored[key] = storable((value as Record<string, unknown>)[key])
  }
  return stored
}

function read(row: Row): Document {
  const text = row.doc as string
  const document = JSON.parse(text) as Document
  if (text.includes('{"$date":')) reviveDates(document)
  if (row.outlines) draw(document, JSON.parse(row.outlines as string) as Holder)
  document._id = row.id as string
  return document
}

function reviveDates(holder: Record<string, unknown> | unknown[]) {
  if (Array.isArray(holder)) {
    for (let i = 0; i < holder.length; i++) holder[i] = revived(holder[i])
  } else {
    // an outline has thousands of corners and no date
    for (const key in holder) if (key !== 'coordinates') holder[key] = revived(holder[key])
  }
}

function revived(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  const time = (value as { $date?: unknown }).$date
  if (typeof time === 'number') return new Date(time)
  reviveDates(value as Record<string, unknown>)
  return value
}
