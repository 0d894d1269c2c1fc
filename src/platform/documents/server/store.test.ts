/*
 * Checks the SQLite document store against judges that work without its SQL: the mingo library,
 * the matcher and sorter in memory, a second table without indexes, or results written out by
 * hand. Arbitraries near the top draw documents, selectors and options, and property tests put
 * them through `find` and `count`. Tests about reopening, migration and crashes use database files
 * in one shared temporary folder, each under its own name. Such a file is locked while a store has
 * it open for writing, so one store has to be closed, or its process ended, before the next opens
 * it.
 */
import * as fc from 'fast-check'
import { Query } from 'mingo'
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { afterAll, expect, test, vi } from 'vitest'
import { matcher, project, sorter } from '../selector.ts'
import type { Document, Options, Selector } from '../types.ts'
import { openStore, type Table } from './store.ts'
import { where } from './where.ts'

const folder = mkdtempSync(join(tmpdir(), 'store-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Kinds by path, as a table declares them. A colon, an apostrophe and a dotted path are among the
 * names, because paths end up inside SQL text. `place.since` and the paths under `doses` have no
 * entry, so selectors on them run with an undefined kind.
 */
const declared: Record<string, string> = {
  company: 'text',
  size: 'number',
  when: 'date',
  active: 'flag',
  'k:1': 'text',
  "it's": 'whole',
  'place.town': 'text',
  tags: 'list',
}
const kinds = (path: string) => declared[path]

/**
 * Few values, so that a drawn selector often hits a drawn document. Upper case and `č` would show
 * a collation that differs from JavaScript's order; the empty text, the quote and 'null' would
 * show a mix-up with null or with JSON syntax.
 */
const texts = fc.constantFrom('a', 'b', 'č', 'B', '', '"', 'null')
const numbers = fc.constantFrom(-1, 0, 0.1, 1, 2, 30)
const dates = fc.constantFrom(0, 1e12, 1.5e12).map(time => new Date(time))
/**
 * Null in place of a value. Together with `requiredKeys: []` below, a field can be filled, null or
 * missing, three cases that SQL and the matcher must tell apart in the same way.
 */
const gap = <T>(values: fc.Arbitrary<T>) => fc.option(values, { nil: null })
const documents = fc.record(
  {
    company: gap(texts),
    size: gap(numbers),
    when: gap(dates),
    active: gap(fc.boolean()),
    'k:1': gap(texts),
    "it's": gap(fc.integer({ min: 0, max: 3 })),
    place: gap(fc.record({ town: gap(texts), since: gap(dates) }, { requiredKeys: [] })),
    tags: fc.array(texts, { maxLength: 3 }),
    doses: fc.array(fc.record({ crop: texts, amount: numbers }), { minLength: 1, maxLength: 3 }),
  },
  { requiredKeys: [] },
)

/**
 * One condition on one path, for example `{ size: 1 }`, `{ size: null }` or `{ size: { $gt: 0,
 * $lte: 2 } }`. Both limits are drawn independently, so a range may be empty, as with `$gt: 2,
 * $lte: 0`. With `inLists`, null and `$exists` are left out.
 */
function conditions(path: string, values: fc.Arbitrary<unknown>, inLists = false): fc.Arbitrary<Selector> {
  const any = inLists ? values : gap(values)
  const condition = fc.oneof(
    any,
    fc.record({ $in: fc.array(any, { maxLength: 3 }) }),
    fc.record({ $nin: fc.array(any, { maxLength: 3 }) }),
    fc.record({ $ne: any }),
    fc.record({ $gt: values, $lte: values }, { requiredKeys: ['$gt'] }),
    fc.record({ $gte: values, $lt: values }, { requiredKeys: ['$lt'] }),
    fc.record({ $not: fc.record({ $gte: values }) }),
    ...(inLists ? [] : [fc.record({ $exists: fc.boolean() })]),
  )
  return condition.map(wanted => ({ [path]: wanted }))
}

/**
 * Selectors that contain selectors. With growing depth `oneof` leans towards its first entry,
 * which doesn't recurse, so the nesting ends; cross-shrinking uses that same entry to make a
 * failing case smaller. One value in ten for `company` and `when` is a number, which isn't of the
 * declared kind.
 */
const { selector: selectors } = fc.letrec<{ selector: Selector }>(again => ({
  selector: fc.oneof(
    { depthSize: 'small', withCrossShrink: true },
    conditions('company', fc.oneof({ weight: 9, arbitrary: texts }, { weight: 1, arbitrary: numbers })),
    conditions('size', numbers),
    conditions('when', fc.oneof({ weight: 9, arbitrary: dates }, { weight: 1, arbitrary: numbers })),
    conditions('active', fc.boolean()),
    conditions('k:1', texts),
    conditions("it's", numbers),
    conditions('place.town', texts),
    conditions('place.since', dates),
    conditions('tags', texts, true),
    conditions('doses.crop', texts, true),
    conditions('doses.0.amount', numbers, true),
    fc.record({ doses: fc.record({ $elemMatch: fc.record({ crop: texts, amount: numbers }) }) }),
    fc.record({ tags: fc.record({ $all: fc.array(texts, { minLength: 1, maxLength: 2 }) }) }),
    fc.tuple(again('selector'), again('selector')).map(([a, b]) => ({ ...a, ...b })),
    // what several own, of some days
    fc.record({ $or: fc.array(fc.record({ company: texts }), { minLength: 1 }), when: fc.record({ $gte: dates }) }),
    ...['$and', '$or', '$nor'].map(key =>
      fc.array(again('selector'), { minLength: 1, maxLength: 3 }).map(parts => ({ [key]: parts })),
    ),
  ),
}))

/**
 * `fc.nat` includes its bound: up to 5 are skipped and up to 8 taken, where a limit of 0 means no
 * limit.
 */
const options: fc.Arbitrary<Options> = fc.record({
  sort: fc.dictionary(
    fc.constantFrom('company', 'size', 'when', 'active', 'place.town', 'place.since', '_id'),
    fc.constantFrom(1, -1),
    {
      minKeys: 1,
      maxKeys: 2,
    },
  ),
  skip: fc.nat(5),
  limit: fc.nat(8),
})

test('any question has the same answer in SQL, in the matcher and in a known library', async () => {
  const indexes = ['company,when', 'size', 'tags']
  const references = ['company', 'place', 'tags', 'doses']
  const table = openStore(':memory:').table('Orvana.Things', { indexes, references, kinds })
  // The remainder keeps the order of ids apart from the order of insertion: `id0-17` is put in
  // after `id16-16`. A sort by `_id` that fell back to insertion order would therefore show. The
  // fixed seed gives the same documents in every run, while the selectors vary.
  const all: Document[] = (await fc.sample(documents, { numRuns: 100, seed: 7 })).map((fields, i) => ({
    _id: `id${i % 17}-${i}`,
    ...fields,
  }))
  all.forEach(document => table.put(document))
  const ids = (found: Document[]) => found.map(document => document._id)
  // An empty `$or` matches nothing. It is asked here because the arbitraries draw `$or` with at
  // least one part.
  expect(table.count({ $or: [], when: { $lte: new Date() } })).toBe(0)

  await fc.assert(
    fc.property(selectors, options, (selector, options) => {
      const known = new Query(selector)
      const expected = all.filter(document => known.test(document))
      expect(ids(all.filter(matcher(selector)))).toEqual(ids(expected))
      // Without a sort no order is promised, so both sides are sorted before they are compared.
      expect(ids(table.find(selector)).sort()).toEqual(ids(expected).sort())
      expect(table.count(selector)).toBe(expected.length)
      const { sort = {}, skip = 0, limit = 0 } = options
      // With skip 2 and limit 3 this is `slice(2, 5)`; without a limit it runs to the end. The
      // sort is stable and starts from insertion order, so the store has to return equal documents
      // in that order too. It also changes `expected` in place, hence its position after the other
      // comparisons.
      const page = expected.sort(sorter(sort)).slice(skip, limit ? skip + limit : undefined)
      expect(table.find(selector, options)).toEqual(page)
    }),
    { numRuns: 1500 },
  )
})

test('a text that is looked for comes first, and of several limits to a date, by one of which an index is searched, the first stays', () => {
  const since = (time: number) => ({ when: { $gte: new Date(time) } })
  // Flattened, the conditions read: date 5, text, date 1. The text must move to the front while 5
  // stays before 1. It appears as `"a"` with its quotes because `tags` is a list.
  const asked = { $and: [since(5), { $and: [{ tags: 'a' }, since(1)] }] }
  expect(where(asked, kinds).args).toEqual(['"a"', 5, 1])
})

test('however many texts are asked for, no document is read through for more than a few of them', () => {
  const asked = Object.fromEntries(Array.from({ length: 800 }, (_, i) => [`attributes.${i}`, { $alike: 'a' }]))
  // There are 802 conditions here and fewer than five arguments may come out, so most of the 800
  // patterns must not reach SQL as bound texts.
  expect(where({ $and: [asked, { company: 'a' }, { tags: 'a' }] }, kinds).args.length).toBeLessThan(5)
})

test('a page of what a person or his company owns is the same as without the indexes that it is read by', async () => {
  // SQL can't decide on lists alone
  const kinds: Record<string, string> = { when: 'number', size: 'number', drivers: 'list' }
  // Paths without an entry count as text, the two owners and `_id` among them.
  const owners = { kinds: (path: string) => kinds[path] ?? 'text' }
  const store = openStore(':memory:')
  const table = store.table('Indexed', { ...owners, indexes: ['company,when', 'user,when'], references: ['drivers'] })
  const plain = store.table('Plain', { ...owners, indexes: [] })
  // JSON drops an undefined value, so such a document is stored without the field.
  const owner = fc.constantFrom('a', 'b', undefined)
  const drivers = fc.subarray(['a', 'b'])
  // One document may have 'a' both as company and as user, and must still be found once. Only six
  // values of `when` for up to 40 documents make many ties, so pages often end in the middle of
  // one.
  const document = fc.record({ company: owner, user: owner, when: fc.nat(5), size: fc.nat(2), drivers })
  await fc.assert(
    fc.property(
      fc.array(document, { maxLength: 40 }),
      fc.record({ when: fc.constantFrom(1 as const, -1 as const) }),
      fc.option(fc.record({ size: fc.constantFrom(1 as const, -1 as const) })),
      fc.record({ skip: fc.nat(5), limit: fc.integer({ min: 1, max: 9 }) }),
      fc.constantFrom<Selector>(
        {},
        { size: 1 },
        { $or: [{ size: 0 }, { size: 2 }] },
        { when: { $gt: 2 } },
        { drivers: 'a' },
        { $or: [{ size: 0 }, { drivers: 'a' }] },
        { _id: { $in: ['1', '3', '7', '9'] } },
      ),
      (documents, first, second, page, asked) => {
        // Both tables serve all runs, so they are emptied first. Filling them in the same order
        // gives ties the same order in both.
        for (const one of [table, plain]) {
          one.find({}).forEach(({ _id }) => one.remove(_id))
          documents.forEach((fields, i) => one.put({ _id: String(i), ...fields }))
        }
        const owned = { $or: [{ company: 'a' }, { user: 'a' }] }
        // A second `$or` in one object would replace the first, so the owners then go into an
        // `$and`. The store flattens that again and still finds them: `{ size: 0 }` is no equality
        // with a text, so the other `$or` isn't taken for the owners.
        const selector = asked.$or ? { ...asked, $and: [owned] } : { ...asked, ...owned }
        // `when` has to come first, since the indexes continue with it after the owner. With the
        // limit of at least 1, this is what lets the store read page by page from an index.
        const options = { ...page, sort: { ...first, ...second } }
        expect(table.find(selector, options)).toEqual(plain.find(selector, options))
        const ids = plain.find(selector, options).map(({ _id }) => ({ _id }))
        // When SQL decides alone, asking for nothing but ids has the store read no document text
        // at all, so this path is compared separately.
        expect(table.find(selector, { ...options, fields: { _id: 1 } })).toEqual(ids)
      },
    ),
  )
})

/**
 * `outlines` is declared further down. That works because this function is first called inside a
 * test, when the whole module has been run.
 */
const drawnKinds = (path: string) => (outlines.includes(path) ? 'geometry' : kinds(path))
const land = { type: 'Point', coordinates: [15, 49] }
/**
 * The second part has no outline, so the gap must survive. Stored apart, the outlines become `{
 * land, parts: { 0: { land }, 2: { land } } }`, with list positions as keys.
 */
const drawn = {
  _id: 'a',
  name: 'Za humny',
  since: new Date(5),
  place: { town: 'Tábor', zip: null },
  parts: [{ size: 1, land }, { size: 2 }, { size: 3, land }],
  land,
}
const outlines = ['land', 'parts.land']

// An outline is needed if a shown path lies within it or around it: `parts` contains `parts.land`,
// but `parts.size` doesn't touch it. Fields that are only excluded leave the other outlines shown,
// so `{ name: 0 }` reads them. A condition that SQL can't decide also needs them if it asks for an
// outline, as `land.type` does within the `$or`.
test.each<[selector: Selector, fields: Options['fields'], isDrawn: boolean]>([
  [{}, { name: 1, 'place.town': 1 }, false],
  [{}, { _id: 1 }, false],
  [{}, { land: 1 }, true],
  [{}, { name: 1, 'land.type': 1 }, true],
  [{}, { name: 0 }, true],
  [{}, { 'parts.size': 1 }, false],
  [{}, { 'parts.land': 0, land: 0 }, false],
  [{}, { parts: 1 }, true],
  [{}, undefined, true],
  // what SQL leaves to us
  [{ name: { $contains: 'hum' } }, { name: 1 }, false],
  [{ $or: [{ 'land.type': 'Point' }, { name: 'x' }] }, { name: 1 }, true],
])('for %j with %j an outline is read only where it is asked for', (selector, fields, isDrawn) => {
  const table = openStore(':memory:').table('Drawn', { indexes: [], kinds: drawnKinds, outlines })
  table.put({ _id: 'b', name: 'Bez hranice' })
  table.put(drawn)
  // The spy still calls the real `parse`. Outlines have a column of their own that is parsed
  // separately, so a parsed text with 'coordinates' shows that this column was read.
  const parsed = vi.spyOn(JSON, 'parse')
  expect(table.find({ _id: 'a', ...selector }, fields && { fields })).toEqual([fields ? project(drawn, fields) : drawn])
  expect(parsed.mock.calls.some(([text]) => text.includes('coordinates'))).toBe(isDrawn)
  // Otherwise the calls of this case could count for the next one.
  parsed.mockRestore()
})

test('what is found is the same wherever outlines stand', () => {
  const land = gap(fc.record({ type: fc.constant('Point'), coordinates: fc.constant([15, 49]) }))
  const part = fc.record({ size: numbers, land }, { requiredKeys: [] })
  const given = fc.record({ name: texts, size: numbers, land, parts: fc.array(part) }, { requiredKeys: [] })
  const selectors = fc.constantFrom<Selector>(
    {},
    { land: null },
    { 'land.type': 'Point' },
    { 'parts.land.type': 'Point' },
    { parts: { $elemMatch: { 'land.type': 'Point' } } },
    { $or: [{ size: 1 }, { 'parts.land': null }] },
  )
  const shown = fc.constantFrom<Options['fields']>(
    {},
    { _id: 1 },
    { land: 0 },
    { land: 1 },
    { 'parts.size': 1 },
    { 'parts.land': 0 },
  )
  const sorts = fc.constantFrom<Options['sort']>({}, { size: 1 }, { 'land.type': 1 })
  fc.assert(
    fc.property(fc.array(given), selectors, shown, sorts, (all, selector, fields, sort) => {
      // The parameter hides the outer `outlines` only for the table's declaration; `drawnKinds`
      // still looks at the outer list. Both tables thus have the same kinds and differ just in
      // where outlines are stored. Null outlines are drawn as well, and must not turn into missing
      // ones.
      const [apart, within] = [outlines, []].map(outlines => {
        const table = openStore(':memory:').table('Drawn', { indexes: [], kinds: drawnKinds, outlines })
        all.forEach((document, i) => table.put({ _id: String(i), ...document }))
        return table.find(selector, { fields, sort })
      })
      expect(apart).toEqual(within)
    }),
    { numRuns: 500 },
  )
})

test('outlines that were stored within their documents stand apart from then on', () => {
  const file = join(folder, 'drawn.db')
  const open = (outlines: string[]) => {
    const store = openStore(file)
    return { table: store.table('Drawn', { indexes: [], kinds: drawnKinds, outlines }), store }
  }
  const before = open([])
  before.table.put(drawn)
  before.table.put({ _id: 'b', land: null })
  before.table.put({ _id: 'c' })
  // Frees the lock on the file; without this the next `open` would fail as in use.
  before.store.close()
  // Declaring outlines for a table that lacks their column adds it and rewrites each row.
  const { table, store } = open(outlines)
  expect(table.find({})).toEqual([drawn, { _id: 'b', land: null }, { _id: 'c' }])
  store.close()
  // Read past the store, which would put the outlines back into the documents and hide where they
  // stand.
  const docs = new DatabaseSync(file).prepare('SELECT doc FROM Drawn').all()
  expect(docs.filter(({ doc }) => String(doc).includes('coordinates'))).toEqual([])
})

test('a question may name thousands of pairs', () => {
  const table = openStore(':memory:').table('Pairs', { indexes: [], kinds })
  table.put({ _id: 'last', company: 'a', size: 9999 })
  // SQLite limits how deep an expression may nest, and a plain chain of ORs nests once more for
  // each pair. The document matches the last pair alone, so none may be dropped.
  const pairs = Array.from({ length: 10_000 }, (_, size) => ({ company: 'a', size }))
  expect(table.count({ $or: pairs })).toBe(1)
})

test('what was put in comes back', () => {
  // The folder `made` doesn't exist yet; opening the store has to create it.
  const file = join(folder, 'made', 'farm.db')
  // Values that could be damaged on the way through JSON and SQL: quotes in the id and in a key,
  // dates inside lists and before 1970, a null character. Two only look like stored dates and must
  // stay as they are: a text that spells one out, and a `$date` that isn't a number.
  const document = {
    _id: `it's "a1"`,
    when: new Date(5),
    list: [{ when: new Date(-7), text: '{"$date":5}' }, null, [new Date(1)]],
    'a "b\\c': { $date: 'no date' },
    text: 'Žluťoučký\u0000kůň\u2028🐎',
  }
  const first = openStore(file)
  first.table('A"b', { indexes: [], kinds }).put(document)
  first.close()
  const table = openStore(file).table('A"b', { indexes: [], kinds })
  expect(table.byId(document._id)).toEqual(document)
  expect(table.find({ _id: document._id, 'list.text': '{"$date":5}' }, { fields: { when: 1 } })).toEqual([
    { _id: document._id, when: new Date(5) },
  ])
  table.remove(document._id)
  expect(table.byId(document._id)).toBeUndefined()
})

test('indexes follow their declaration', () => {
  const file = join(folder, 'indexes.db')
  const declare = (indexes: string[]) => {
    const store = openStore(file)
    store.table('Things', { indexes, kinds })
    store.close()
    // The index that SQLite makes itself for the unique id has no SQL, so this condition leaves it
    // out.
    const found = new DatabaseSync(file)
      .prepare(`SELECT name FROM sqlite_schema WHERE type = 'index' AND sql NOT NULL`)
      .all()
    return found.map(index => index.name)
  }
  // `tags` is a list and gives no column, hence no index. In `company,tags` the scalar beginning
  // is still indexed, under the full declared name.
  expect(declare(['company,when', 'size', 'tags'])).toEqual(['Things: company,when', 'Things: size'])
  expect(declare(['company,when', 'company,tags'])).toEqual(['Things: company,when', 'Things: company,tags'])
})

test('documents without an id that is looked for are not read, whenever its field was declared', () => {
  const file = join(folder, 'references.db')
  const open = (references: string[]) => {
    const store = openStore(file)
    return { ...store, things: store.table('Things', { indexes: ['company,when'], references, kinds }) }
  }
  // Stored while no references are declared, so the ids of these two must be collected from
  // existing documents when the table is opened again.
  const first = open([])
  first.things.put({ _id: 'early', company: 'a', when: new Date(1), doses: [{ crop: 'peas' }] })
  first.things.put({ _id: 'other', company: 'a', when: new Date(2), doses: [{ crop: 'rye' }] })
  first.close()

  const { things, close } = open(['doses', 'tags'])
  things.put({ _id: 'late', company: 'a', when: new Date(3), tags: ['peas'] })
  const parse = vi.spyOn(JSON, 'parse')
  // The ids to look up are 'peas' and 'flax', taken from both parts of the `$or`. Had one part
  // named none, documents couldn't be passed over by id.
  const asked = { company: 'a', $or: [{ 'doses.crop': { $in: ['peas', 'flax'] } }, { tags: 'peas' }] }
  const found = () => things.find(asked, { sort: { when: -1 } }).map(({ _id }) => _id)
  expect(found()).toEqual(['late', 'early'])
  // One call each for 'late' and 'early'; 'other' holds only 'rye' and is skipped without being
  // parsed.
  expect(parse).toHaveBeenCalledTimes(2)
  parse.mockRestore()

  // Takes the ids through their changes: 'rye' becomes 'flax', 'early' loses its only one, and
  // 'late' goes with its document. An entry left behind or not made would change what is found.
  things.put({ _id: 'other', company: 'a', when: new Date(2), doses: [{ crop: 'flax' }] })
  things.put({ _id: 'early', company: 'a', when: new Date(1), doses: [] })
  things.remove('late')
  expect(found()).toEqual(['other'])
  close()
})

test('documents that would fill the memory are refused, as is counting those that have to be read for it', () => {
  const table = openStore(':memory:').table('Things', { indexes: [], kinds, outlines: ['land'] })
  // Each row comes to 1024 characters, 513 in the document and 511 in the outline. The ninth
  // brings the sum to 9216 and is refused below 9000, while a limit of 5 stops at 5120.
  for (let i = 0; i < 10; i++) table.put({ _id: `${i}`, tags: ['a'.repeat(500)], land: 'b'.repeat(500) })
  const refused = expect.objectContaining({ reason: 'common.tooManyRecords' }) as Error
  const hasRoom = (characters: number) => characters < 9000
  expect(() => table.find({}, {}, hasRoom)).toThrow(refused)
  expect(() => table.count({ tags: { $ne: 'b' } }, hasRoom)).toThrow(refused)
  expect(table.find({}, { limit: 5 }, hasRoom)).toHaveLength(5)
  const mayLookThrough = (read: number) => read < 9000
  // Nothing matches here, yet what is read and rejected counts too.
  expect(() => table.find({ tags: { $all: ['b'] } }, {}, mayLookThrough)).toThrow(refused)
  // SQL counts these without reading a document, so `hasRoom` isn't asked and its refusal has no
  // effect.
  expect(table.count({}, () => false)).toBe(10)
})

test('a table first used in a call that fails is there for the next', () => {
  const store = openStore(':memory:')
  const failed = vi.fn()
  const open = () => store.table('Things', { indexes: ['size'], kinds })
  // Kept outside the failing call, so that the second call uses the same table without opening it
  // again.
  let table: Table | undefined
  const fail = () => {
    table = open()
    table.put({ _id: 'a' })
    throw new Error('refused')
  }
  store.transact(fail, () => {}, failed)
  store.transact(
    () => table!.put({ _id: 'b' }),
    () => {},
    failed,
  )
  store.finish()
  expect(failed).toHaveBeenCalledOnce()
  // 'a' was undone with its call, but the table itself has to exist again for 'b'.
  expect(table!.find({})).toEqual([{ _id: 'b' }])
})

test('a process killed in the middle of its writes keeps all that it confirmed and nothing by halves', async () => {
  const file = join(folder, 'killed.db')
  // each call writes two documents, so that half of one would show
  const writer = `
    import { writeSync } from 'node:fs'
    import { openStore } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, 'store.ts')).href)}
    const store = openStore(${JSON.stringify(file)})
    const [debits, credits] = ['Debits', 'Credits'].map(name => store.table(name, { indexes: [], kinds: () => undefined }))
    let next = 0
    setInterval(() => {
      for (let i = 0; i < 20; i++) {
        const _id = String(next++)
        store.transact(() => {
          debits.put({ _id, text: 'x'.repeat(5000) })
          credits.put({ _id })
        }, () => writeSync(1, _id + '\\n'), console.error)
      }
    }, 0)`
  // Confirmed ids come through the pipe, written synchronously so that none waits in a buffer when
  // the child is killed. Its errors go to the output of the test.
  const child = spawn(process.execPath, ['--input-type=module', '-e', writer], { stdio: ['ignore', 'pipe', 'inherit'] })
  let confirmed = ''
  for await (const chunk of child.stdout as AsyncIterable<Buffer>) {
    confirmed += chunk.toString()
    // The ids 0 to 999 with their line breaks take 3890 characters, so more than 1000 calls are
    // confirmed before the kill. The loop ends when the dead child's output closes.
    if (confirmed.length > 4000) child.kill('SIGKILL')
  }

  const store = openStore(file)
  const ids = (name: string) =>
    store
      .table(name, { indexes: [], kinds })
      .find({})
      .map(document => document._id)
  const stored = ids('Debits')
  // Both tables are read in the order of insertion, so a call of which only one half was kept
  // would make the lists differ.
  expect(ids('Credits')).toEqual(stored)
  // The last piece is empty or an id cut off by the kill, so it is left out.
  const told = confirmed.split('\n').slice(0, -1)
  expect(told.length).toBeGreaterThan(500)
  // Only this direction is checked: a call may have been stored without its confirmation getting
  // out.
  expect(told.filter(id => !stored.includes(id))).toEqual([])
  store.close()
})
