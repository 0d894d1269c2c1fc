/*
 * Holds selectors, sort orders, projections, copies and comparisons against results written out by
 * hand, without opening a store. The selector, projection and copy tests read the one document
 * `field`, so none may change it: projections are checked for that, and the copy test writes only
 * to its copy. Each table runs one body per row, so a further case is a further row.
 * setGeoIntersects stays uncalled, and the last refused selector needs that to throw.
 */
import { describe, expect, test } from 'vitest'
import { copy, matcher, project, same, sorter } from './selector.ts'
import type { Document, Selector } from './types.ts'

/**
 * `closed` is null while `missing` isn't there at all, only the second crop has a year, and
 * `owners` is empty, so each kind of gap can be asked for. The colon in `k:1` belongs to the name,
 * as only dots divide a path.
 */
const field: Document = {
  _id: 'a1',
  name: 'Nad Žlabem',
  area: 4.5,
  sown: new Date('2024-03-20'),
  closed: null,
  tags: ['slope', 'rented'],
  crops: [
    { crop: 'wheat', doses: [30, 60] },
    { crop: 'oats', year: 2023, doses: [] },
  ],
  owners: [],
  'k:1': { share: 0.5 },
}

// what holds beyond the comparison with random selectors, which stands beside the store
test.each<[string, Selector, boolean]>([
  ['null matches a gap', { missing: null, closed: undefined }, true],
  ['null matches where one record of a list has a gap', { 'crops.year': null }, true],
  ['an empty list holds no field', { 'owners.name': { $exists: false } }, true],
  ['lists within lists of records', { 'crops.doses': 60 }, true],
  ['a numeric step', { 'crops.1.crop': 'oats', 'crops.0.crop': { $ne: 'oats' } }, true],
  ['a whole list by value', { tags: ['slope', 'rented'] }, true],
  ['a record by value, whatever the order of its fields', { crops: { doses: [], year: 2023, crop: 'oats' } }, true],
  ['dates by their time', { sown: new Date('2024-03-20'), _id: { $in: ['a1', 'a2'] } }, true],
  ['a date in a list of choices', { sown: { $in: [new Date('2024-03-20')] } }, true],
  ['no order between kinds', { area: { $gt: '1' } }, false],
  ['no order with nothing', { closed: { $gte: null }, missing: { $lte: undefined } }, false],
  ['part of a text, in any case', { name: { $contains: 'D žLA' } }, true],
  ['part of a text, without its accents', { name: { $contains: 'zlabem' } }, true],
  [
    'a whole text without its capitals and accents',
    { name: { $alike: 'nad zlabem' }, tags: { $alike: 'Slopé' } },
    true,
  ],
  ['part of such a text', { name: { $alike: 'zlabem' } }, false],
  ['signs that mean something in patterns', { name: { $contains: '.*' } }, false],
  ['the beginning of a text', { name: { $startsWith: 'nad ' }, tags: { $startsWith: 'RENT' } }, true],
  ['a text within, not at the beginning', { name: { $startsWith: 'žlab' } }, false],
  ['all of several entries', { tags: { $all: ['rented', 'slope'] } }, true],
  ['one entry that fulfils everything', { crops: { $elemMatch: { crop: 'wheat', year: 2023 } } }, false],
  ['an entry with alternatives', { crops: { $elemMatch: { $or: [{ year: 2023 }, { year: 2024 }] } } }, true],
])('%s', (_, selector, matches) => {
  expect(matcher(selector)(field)).toBe(matches)
})

test.each<[string, Selector]>([
  ['a pattern', { name: /a/ }],
  ['an unknown operator', { name: { $regex: 'a' } }],
  ['a value among operators', { area: { $gt: 1, above: 2 } }],
  ['one choice without a list', { name: { $in: 'a' } }],
  ['a search for no text', { name: { $contains: undefined } }],
  ['geometry where nobody can test it', { 'k:1': { $geoIntersects: { $geometry: { type: 'Point' } } } }],
])('%s is refused', (_, selector) => {
  // Most rows already fail while matcher compiles them; the geometry row fails only when its test
  // meets the record under `k:1`, so the document has to be passed too.
  expect(() => matcher(selector)(field)).toThrow()
})

test('sorting is by code, missing first, and by several keys', () => {
  const rows = [
    ['b', 2],
    ['č', 1],
    ['B', 1],
    ['b', 1],
    [null, 3],
  ].map(([name, size], i) => ({ _id: `${i}`, name, size }))
  const ids = (sort: Record<string, 1 | -1>) => [...rows].sort(sorter(sort)).map(row => row._id)
  // B has code 66, b 98 and č 269, which gives this order after the null; size then decides
  // between the two b, 1 before 2.
  expect(ids({ name: 1, size: 1 })).toEqual(['4', '2', '3', '0', '1'])
  expect(ids({ size: -1, name: 1 })).toEqual(['4', '0', '2', '3', '1'])
})

describe('fields', () => {
  // Stands in each expected result, even where `_id: 0` is asked for, as a projection puts the id
  // back.
  const { _id } = field
  test.each<[Record<string, 0 | 1>, Record<string, unknown>]>([
    [
      { area: 1, missing: 1 },
      { _id, area: 4.5 },
    ],
    [{ _id: 1 }, { _id }],
    [
      { 'crops.crop': 1, 'k:1.share': 1 },
      { _id, crops: [{ crop: 'wheat' }, { crop: 'oats' }], 'k:1': { share: 0.5 } },
    ],
    [
      { 'crops.crop': 1, 'crops.year': 1 },
      { _id, crops: [{ crop: 'wheat' }, { crop: 'oats', year: 2023 }] },
    ],
    [
      { name: 0, area: 0, sown: 0, closed: 0, tags: 0, owners: 0, 'k:1': 0, 'crops.doses': 0, _id: 0 },
      { _id, crops: [{ crop: 'wheat' }, { crop: 'oats', year: 2023 }] },
    ],
  ])('%j', (fields, shown) => {
    const before = copy(field)
    expect(project(field, fields)).toEqual(shown)
    expect(field).toEqual(before)
  })
})

test('a copy is equal and shares nothing', () => {
  const copied = copy(field)
  expect(same(copied, field)).toBe(true)
  ;(copied.crops as { doses: number[] }[])[0]!.doses.push(1)
  ;(copied.sown as Date).setFullYear(2000)
  // With a shared list both sides would hold 30, 60, 1 and still be equal.
  expect(same(copied.crops, field.crops)).toBe(false)
  expect(same(copied.sown, field.sown)).toBe(false)
})

test('a copy takes over no prototype from outside', () => {
  // JSON.parse makes `__proto__` a field of its own; copied by plain assignment it would become
  // the prototype, and `admin` would be read through it.
  const copied = copy(JSON.parse('{"__proto__": {"admin": true}, "name": "x"}') as { admin?: boolean })
  expect(copied.admin).toBeUndefined()
})

// Null is tried on either side, as the fields of each side are gone through in a loop of their
// own.
test.each<[unknown, unknown, boolean]>([
  [{ a: 1, b: undefined }, { a: 1 }, true],
  [{ a: null }, {}, false],
  [{}, { a: null }, false],
  [{ a: 1 }, { a: 1, b: 2 }, false],
  [[1, 2], [2, 1], false],
  [[], {}, false],
  [new Date(5), 5, false],
  [NaN, NaN, true],
])('%j and %j are the same: %s', (a, b, equal) => {
  expect(same(a, b)).toBe(equal)
})
