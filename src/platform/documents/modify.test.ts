/*
 * Runs random documents and changes through both `modify` and mingo's `update`, and expects equal
 * results and an untouched input. The fixed cases after that pin down what `modify` shares, fills,
 * refuses and creates. They all start from the one constant `doc`, which works only as long as
 * `modify` leaves its input alone.
 */
import * as fc from 'fast-check'
import { update } from 'mingo'
import { expect, test } from 'vitest'
import { modify } from './modify.ts'
import { copy } from './selector.ts'
import type { Document, Modifier } from './types.ts'

/**
 * So few different values that a `$pull` often meets an entry that is really in `tags`.
 */
const value = fc.oneof(fc.integer({ min: -3, max: 3 }), fc.constantFrom('a', 'b', 'c'), fc.boolean())
const dose = fc.record({ crop: fc.constantFrom('a', 'b', 'c'), amount: fc.integer({ min: 0, max: 4 }) })
/**
 * Two entries at least, so that `tags.1` and `doses.1` always exist. `place` may lack `town` and
 * `at`, so `place.at.x` sometimes has to be made on the way.
 */
const documents = fc.record({
  _id: fc.constant('1'),
  name: value,
  count: fc.integer(),
  'k:1': value,
  place: fc.record({ town: value, at: fc.record({ x: fc.integer() }) }, { requiredKeys: [] }),
  tags: fc.array(value, { minLength: 2, maxLength: 4 }),
  doses: fc.array(dose, { minLength: 2, maxLength: 4 }),
})

const path = (...paths: string[]) => fc.constantFrom(...paths)
const one = (paths: fc.Arbitrary<string>, operand: fc.Arbitrary<unknown>) =>
  fc.tuple(paths, operand).map(([key, operand]) => ({ [key]: operand }))
/**
 * Only paths that `modify` accepts, since a throw would fail the property. Where `$set` and `$inc`
 * come together they touch different fields, so their order doesn't matter.
 */
const modifiers: fc.Arbitrary<Modifier> = fc.oneof(
  fc.record({
    $set: one(
      path('name', 'new', 'place.town', 'place.at.x', 'made.on.the.way', 'tags.1', 'doses.0.crop', 'k:1'),
      value,
    ),
  }),
  fc.record({ $set: one(path('place', 'doses.1'), dose), $inc: one(path('count', 'fresh'), fc.integer()) }),
  fc.record({ $unset: one(path('name', 'place.at.x', 'tags.0', 'doses.1.crop', 'gone', 'gone.too'), fc.constant('')) }),
  fc.record({ $inc: one(path('count', 'new', 'doses.1.amount'), fc.integer()) }),
  fc.record({ $push: one(path('tags', 'new', 'place.list'), fc.oneof(value, fc.record({ $each: fc.array(value) }))) }),
  fc.record({ $pull: one(path('tags', 'gone'), fc.oneof(value, fc.record({ $in: fc.array(value) }))) }),
  fc.record({
    $pull: one(
      path('doses'),
      fc.record({ crop: path('a', 'b'), amount: fc.constant({ $gt: 1 }) }, { requiredKeys: [] }),
    ),
  }),
) as fc.Arbitrary<Modifier>

test('changes documents as a known library does, and never in place', async () => {
  await fc.assert(
    fc.property(documents, modifiers, (doc, modifier) => {
      // mingo writes into the document it is given, so it gets a copy, and a copy of the modifier
      // too.
      const expected = copy(doc)
      update(expected, copy(modifier) as object)
      const before = copy(doc)
      expect(modify(doc, modifier)).toEqual(expected)
      expect(doc).toEqual(before)
    }),
    { numRuns: 3000 },
  )
})

const doc: Document = { _id: '1', name: 'x', none: null, list: [{ a: 1 }], place: { town: 'Brno' } }

test('what a change leaves alone is shared, what it brings is not', () => {
  const brought = { crop: 'oats' }
  const after = modify(doc, { $set: { 'place.town': 'Praha', brought } })
  expect(after.list).toBe(doc.list)
  brought.crop = 'rye'
  expect(after.brought).toEqual({ crop: 'oats' })
})

// `toEqual` takes an undefined field for a missing one, hence `name: undefined` for a removed
// name. For `list.2.a` the list has length 1: one null is pushed, then index 2 gets a new record.
test.each<[string, Modifier, object]>([
  [
    'null counts as missing',
    { $inc: { none: 2 }, $push: { 'place.tags': 'a' } },
    { none: 2, place: { town: 'Brno', tags: ['a'] } },
  ],
  ['undefined takes a field out', { $set: { name: undefined } }, { name: undefined }],
  ['a gap in a list is filled', { $set: { 'list.2.a': 3 } }, { list: [{ a: 1 }, null, { a: 3 }] }],
  ['entries keep their places', { $unset: { 'list.0': '' } }, { list: [null] }],
])('%s', (_, modifier, fields) => {
  expect(modify(doc, modifier)).toEqual({ ...doc, ...fields })
})

// `list.200` fails because a list of length 1 takes indexes up to 101. In the last row `name` is
// read as an operator.
test.each<[string, Modifier]>([
  ['another id', { $set: { _id: '2' } }],
  ['a field below a text', { $set: { 'name.first': 'x' } }],
  ['a named field of a list', { $set: { 'list.a': 2 } }],
  ['an endless list', { $set: { 'list.4000000000': 2 } }],
  // thousands of them in one change would fill the memory
  ['a list of gaps', { $set: { 'list.200': 2 } }],
  ['a text raised by a number', { $inc: { name: 1 } }],
  ['an entry for what is no list', { $push: { place: 1 } }],
  ['the prototype', { $set: { '__proto__.admin': true } }],
  ['a place that only a query knows', { $set: { 'list.$.a': 1 } }],
  ['an unknown operator', { $rename: { name: 'title' } } as Modifier],
  ['a document in place of a change', { name: 'x' } as Modifier],
])('%s is refused', (_, modifier) => {
  expect(() => modify(doc, modifier)).toThrow()
})

test('inherited things are no fields', () => {
  // `doc` has no `constructor` of its own, so a plain record is made there instead of following
  // the inherited function.
  expect(modify(doc, { $set: { 'constructor.prototype.admin': true } }).constructor).toEqual({
    prototype: { admin: true },
  })
  expect(({} as { admin?: boolean }).admin).toBeUndefined()
})
