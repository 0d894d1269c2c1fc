/*
 * Checks which fields `unchangedSince` refuses and whom it names for them, on plain objects
 * without a server. A table pairs a stored record with what the caller knew and wants; the tests
 * after it cover the limits on names and the lookup by field. What `noteChanger` remembers
 * outlives a single test, so the tests that call it use different record ids.
 */
import { expect, test } from 'vitest'
import { changerOf, noteChanger } from './server/changers.ts'
import { setChangerName, unchangedSince } from './unchanged.ts'

/**
 * `note` is present but undefined, which counts as equal to null. `'tag.AB'` is a single key with
 * a dot in it, which `held` tries whole before it splits a path.
 */
const began = {
  _id: 'a',
  name: 'Lán',
  note: undefined as string | null | undefined,
  outline: [[1, 2]],
  soil: { clay: true, depth: 30 as number | undefined },
  'tag.AB': 1,
}

// Each row gives the stored record, `before`, `wanted` and the fields to be refused; with an empty
// list nothing may be thrown. Where `soil` and `soil.depth` are both named, both differ, but
// `outermost` drops the part under its whole.
test.each([
  ['nobody has changed anything', began, { name: 'Lán', outline: [[1, 2]] }, {}, []],
  ['a colleague has changed another field', { ...began, outline: [[3]] }, { name: 'Lán' }, { name: 'Luh' }, []],
  ['a colleague has changed the same', { ...began, name: 'Louka' }, { name: 'Lán' }, { name: 'Luh' }, ['name']],
  ['both came to the same', { ...began, name: 'Luh' }, { name: 'Lán' }, { name: 'Luh' }, []],
  ['an outline was redrawn', { ...began, outline: [[1, 3]] }, { outline: [[1, 2]] }, {}, ['outline']],
  ['a colleague has emptied it', { ...began, name: '' }, { name: 'Lán' }, { name: 'Luh' }, ['name']],
  ['empty came as null', began, { note: null }, { note: 'x' }, []],
  ['a part is as it was', began, { 'soil.clay': true }, { soil: { clay: false } }, []],
  [
    'a colleague has changed the same part',
    { ...began, soil: { clay: true, depth: 40 } },
    { 'soil.depth': 30 },
    { soil: { depth: 50 } },
    ['soil.depth'],
  ],
  [
    'a colleague has changed another part',
    { ...began, soil: { clay: true, depth: 40 } },
    { 'soil.clay': true },
    {},
    [],
  ],
  ['the whole path is a name', { ...began, 'tag.AB': 2 }, { 'tag.AB': 1 }, { 'tag.AB': 3 }, ['tag.AB']],
  ['a whole is named with its part', began, { soil: { clay: true }, 'soil.depth': 20 }, {}, ['soil']],
  ['the caller has seen the newer value', { ...began, name: 'Louka' }, undefined, { name: 'Luh' }, []],
])('%s', (_, current, before, wanted, fields) => {
  const save = () => unchangedSince(current, before, wanted)
  if (!fields.length) return save()
  const code = 'common.changedMeanwhile'
  expect(save).toThrow(
    expect.objectContaining({ error: code, reason: code, details: expect.objectContaining({ fields }) }),
  )
})

test('nobody makes the server look up more names than any form has', () => {
  const named = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, i) => [`a${i}`, undefined]))
  // The record has none of these names and each is given as undefined, so 1000 of them are
  // compared and found equal.
  unchangedSince(began, named(1000))
  expect(() => unchangedSince(began, named(1001))).toThrow(expect.objectContaining({ reason: 'common.badArguments' }))
})

test.each([
  ['within a record', ['x'.repeat(201)], 'x'.repeat(201)],
  ['under a short one', ['tags', 'x'.repeat(200)], `tags.${'x'.repeat(200)}`],
])(
  'who changed a part with a very long name %s is not remembered: each part of it would repeat that name',
  (_, names, path) => {
    // Built from the inside out: `['tags', 'x…']` becomes `{ tags: { 'x…': { a: value } } }`.
    const holding = (value: number) => names.reduceRight<object>((held, name) => ({ [name]: held }), { a: value })
    noteChanger({ collection: 'Fields', id: 'b', before: holding(1), after: holding(2) } as never, 'Jana')
    expect([changerOf('b', path), changerOf('b', `${path}.a`)]).toEqual([undefined, undefined])
  },
)

test('the one who changed this very field is named, not who changed the record last', () => {
  const change = { collection: 'Fields', id: 'a' }
  const renamed = { ...began, name: 'Louka' }
  noteChanger({ ...change, before: began, after: renamed }, 'Jana')
  noteChanger({ ...change, before: renamed, after: { ...renamed, note: 'x' } }, 'Petr')
  // Notes Eva for `soil` and `soil.depth`, since the depth goes from 30 to 40 and the clay stays.
  noteChanger({ ...change, before: renamed, after: { ...renamed, soil: { clay: true, depth: 40 } } }, 'Eva')
  // Only the clay differs here, so Petr takes over `soil` while `soil.depth` remains Eva's.
  noteChanger({ ...change, before: renamed, after: { ...renamed, soil: { clay: false, depth: 30 } } }, 'Petr')
  setChangerName(changerOf)
  expect(() => unchangedSince({ ...renamed, soil: { clay: false, depth: 40 } }, { 'soil.depth': 30 })).toThrow(
    expect.objectContaining({ details: { who: 'Eva', fields: ['soil.depth'], now: { 'soil.depth': 40 } } }),
  )
  expect(() => unchangedSince(renamed, { name: 'Lán' }, { name: 'Luh' })).toThrow(
    expect.objectContaining({ details: { who: 'Jana', fields: ['name'], now: { name: 'Louka' } } }),
  )
})
