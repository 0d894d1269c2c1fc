/*
 * Tests how schemas clean what is given, refuse what breaks their rules, and are cut and joined by
 * path. Many cases share the record `Work`, whose defaults use a fixed moment so that results can
 * be written out exactly. The helper `faults` turns a refusal into lines of name, type and
 * message, which the tables compare.
 */
import { expect, test } from 'vitest'
import {
  type AnyField,
  type AnyRecord,
  anything,
  date,
  flag,
  free,
  geometry,
  list,
  number,
  Patterns,
  record,
  SchemaError,
  text,
  whole,
} from './schema.ts'

/**
 * Stands in for the clock in defaults and in what is set on saving.
 */
const now = new Date('2024-05-01T10:00Z')
/**
 * A date without a time is read as midnight UTC, so this equals what cleaning makes of the text
 * `2024-05-01`.
 */
const day = new Date('2024-05-01')

/**
 * The condition on `item` reads its sibling `kind`: the item may be missing beside `pasture` but
 * not beside `seed`.
 */
const Work = record({
  name: text().min(2),
  area: number().min(0.01).optional(),
  people: whole().default(1),
  begin: date().default(() => now),
  archived: date().default(null),
  done: flag().optional(),
  updated: date().onSave(() => now),
  inputs: list(
    record({
      kind: text().allowed(['seed', 'pasture']),
      item: text().requiredWhen((input: { kind: string }) => input.kind !== 'pasture'),
    }),
  )
    .max(2)
    .optional(),
})

/**
 * What cleaning adds to a document that gives just its name. A case that expects another value for
 * one of these keys writes it after the spread, as the later one wins.
 */
const filled = { people: 1, begin: now, archived: null, updated: now }

test.each<[string, object, object]>([
  ['unknown keys go, defaults come', { name: ' Setí ', owner: 'x' }, { name: 'Setí', ...filled }],
  [
    'plain types are converted',
    { name: 42, area: '12,5', people: '3', done: 'true' },
    { name: '42', area: 12.5, done: true, ...filled, people: 3 },
  ],
  ['thousands may be grouped', { name: 'ab', area: '1 234,5' }, { name: 'ab', area: 1234.5, ...filled }],
  [
    'dates come as text or milliseconds',
    { name: 'ab', begin: '2024-05-01', archived: day.getTime() },
    { name: 'ab', ...filled, begin: day, archived: day },
  ],
  [
    'empty texts and null count as absent',
    { name: 'ab', area: '', done: null, people: null },
    { name: 'ab', ...filled },
  ],
  ['what is set on saving is never taken', { name: 'ab', updated: day }, { name: 'ab', ...filled }],
  [
    'lists are cleaned within',
    { name: 'ab', inputs: [{ kind: 'pasture', item: ' ', x: 1 }, null] },
    { name: 'ab', inputs: [{ kind: 'pasture' }], ...filled },
  ],
])('clean: %s', (_, given, clean) => {
  // Strict equality tells a missing key from one that is undefined, so an emptied field has to be
  // gone altogether.
  expect(Work.clean(given)).toStrictEqual(clean)
})

test('an existing document gets no defaults, and a partial change can empty what it names', () => {
  // `people`, `begin` and `archived` stay out without an insert, but `updated` is set on any
  // saving.
  expect(Work.clean({ name: 'ab' }, { insert: false })).toStrictEqual({ name: 'ab', updated: now })
  const Change = Work.pick('name', 'area', 'people').partial()
  // With `clearing` an empty text becomes null instead of vanishing, so a change can tell a field
  // to be emptied from one to be left alone.
  expect(Change.clean({ area: '' }, { clearing: true })).toStrictEqual({ area: null })
  expect(Change.strict({ area: null, name: undefined })).toStrictEqual({ area: null })
})

/**
 * Gives an empty list for a value that passes. A fault of the root has no name, so its line begins
 * with a space.
 */
function faults(field: AnyField, value: unknown): string[] {
  try {
    field.strict(value)
    return []
  } catch (error) {
    // The reason has to be the message of the first detail. An error without details fails here,
    // so a crash can't pass for a refusal.
    expect(error).toMatchObject({ error: 'validation-error', reason: (error as SchemaError).details[0]!.message })
    return (error as SchemaError).details.map(({ name, type, message }) => `${name} ${type}: ${message}`)
  }
}

// Each case is a field, a value and the lines expected, in order. Some lie just past a limit: 3
// inputs where 2 are allowed, or 1001 entries where a list may have 1000. For `free(20)` the
// written object counts and not the text in it: 20 letters under the key `a` make 28 characters.
// In the last case the check's answer serves as the type and, having no text, as the message too.
test.each<[AnyField, unknown, string[]]>([
  [Work, { name: 'ab', area: null }, []],
  [Work, {}, ['name required: name je povinný údaj']],
  [
    Work,
    { name: 'a', owner: 1 },
    ['name minString: name musí mít alespoň 2 znaků', 'owner keyNotInSchema: owner není povolené schématem'],
  ],
  [Work, { name: 'ab', area: 0 }, ['area minNumber: area musí být větší nebo rovno 0.01']],
  [Work, { name: 'ab', area: '5' }, ['area expectedType: area musí být typu číslo']],
  [Work, { name: 'ab', area: NaN }, ['area expectedType: area musí být typu číslo']],
  [Work, { name: 'ab', area: Infinity }, ['area expectedType: area musí být typu číslo']],
  [Work, { name: 'ab', people: 1.5 }, ['people noDecimal: people musí být celé číslo']],
  [Work, { name: 'ab', begin: new Date(NaN) }, ['begin badDate: begin není platné datum']],
  [
    Work,
    { name: 'ab', inputs: [{ kind: 'pasture' }, { kind: 'seed' }] },
    ['inputs.1.item required: item je povinný údaj'],
  ],
  [Work, { name: 'ab', inputs: [{ kind: 'oil', item: '1' }] }, ['inputs.0.kind notAllowed: oil není povolená hodnota']],
  [Work, { name: 'ab', inputs: Array(3).fill({ kind: 'pasture' }) }, ['inputs maxCount: Nesmí být vícekrát než 2']],
  [text().label('E-mail').pattern(Patterns.email), 'pole', [' regEx: E-mail musí být platná emailová adresa']],
  [
    text()
      .label('Kód')
      .pattern(/^[A-Z]{2}$/),
    'cz',
    [' regEx: Kód nemá správný tvar'],
  ],
  [date().label('Den').min(day), new Date('2024-04-30'), [' minDate: Den musí byt v nebo po 1. 5. 2024']],
  [text().optional(), undefined, []],
  [text(), undefined, [' required:  je povinný údaj']],
  [record({}), {}, []],
  [record({}), { a: 1 }, ['a keyNotInSchema: a není povolené schématem']],
  [record({ a: number() }).open(), { a: 1, b: { c: 2 } }, []],
  [anything(), null, [' required:  je povinný údaj']],
  [free(), { a: 'a'.repeat(700_000) }, [' maxSize:  má víc údajů, než jde uložit']],
  [free(20), { a: 'a'.repeat(20) }, [' maxSize:  má víc údajů, než jde uložit']],
  [anything(), 'a'.repeat(700_000), [' maxSize:  má víc údajů, než jde uložit']],
  [record({ a: text() }).open(), { a: 'a', b: 'b'.repeat(700_000) }, [' maxSize:  má víc údajů, než jde uložit']],
  [anything(), Array(1001).fill('a'), [' maxCount: Nesmí být vícekrát než 1000']],
  [
    record({ from: number(), to: number().check((to, all: { from: number }) => to >= all.from || 'wrong.order') }),
    { from: 2, to: 1 },
    ['to wrong.order: wrong.order'],
  ],
])('strict %#', (field, value, expected) => {
  expect(faults(field, value)).toEqual(expected)
})

// The flag says whether the value fits. A polygon needs a list of rings, so one with bare
// positions is a level too shallow, and one without rings is refused as well. `constructor` is
// tried as a type because a plain lookup in an object would find it.
test.each<[unknown, boolean]>([
  [{ type: 'Point', coordinates: [14.4, 50.1] }, true],
  [
    {
      type: 'Polygon',
      coordinates: [
        [
          [14, 50],
          [15, 50],
          [15, 51],
          [14, 50],
        ],
      ],
    },
    true,
  ],
  [
    {
      type: 'Polygon',
      coordinates: [
        [14, 50],
        [15, 50],
      ],
    },
    false,
  ],
  [{ type: 'Polygon', coordinates: [] }, false],
  [{ type: 'Point', coordinates: [14.4, null] }, false],
  [{ type: 'constructor', coordinates: [] }, false],
  ['POINT (14 50)', false],
])('geometry %#', (value, fits) => {
  // A misfit gives a single fault for the whole geometry.
  expect(faults(geometry(), value)).toHaveLength(fits ? 0 : 1)
})

// The line is well formed, so nothing but the binding to `Point` can refuse it.
test('a geometry may be bound to a kind', () => {
  expect(
    faults(geometry('Point'), {
      type: 'LineString',
      coordinates: [
        [1, 2],
        [3, 4],
      ],
    }),
  ).toHaveLength(1)
})

test('no value reaches a prototype', () => {
  // `JSON.parse` makes `__proto__` a key like others. In an object literal it would set the
  // prototype, and the test would have no such key to give.
  const evil = (key: string) => JSON.parse(`{"name":"ab","${key}":{"admin":true}}`) as object
  for (const key of ['__proto__', 'constructor']) {
    expect(faults(Work, evil(key))).toEqual([`${key} keyNotInSchema: ${key} není povolené schématem`])
    // Even where keys are otherwise free, these two are refused, also deep within a list.
    expect(faults(free(), { deep: [evil(key)] })).toHaveLength(1)
    expect(faults(record({ name: text() }).open(), evil(key))).toHaveLength(1)
    const clean = Work.clean(evil(key)) as object
    expect(Object.getPrototypeOf(clean)).toBe(Object.prototype)
    // `in` looks along the prototypes too, so it would find an `admin` that came in through
    // `__proto__`.
    expect('admin' in clean).toBe(false)
  }
})

test('deep and huge values are refused without a crash', () => {
  let deep: unknown = 1
  // So many levels would overflow the stack of a function that calls itself for each of them. An
  // ordinary fault is expected instead.
  for (let i = 0; i < 100_000; i++) deep = [deep]
  expect(faults(anything(), deep)).toHaveLength(1)
  const wrong = { inner: { all: Array<number>(300_000).fill(1) } }
  expect(faults(record({ inner: record({ all: list(text()) }) }), wrong).length).toBeGreaterThan(0)
  // 300,000 unknown keys must not give as many faults. The closed record tells fewer than 200, the
  // open one a single fault for its size.
  const unknown = Object.fromEntries(wrong.inner.all.map((_, i) => [`k${i}`, 1]))
  expect(faults(Work, unknown).length).toBeLessThan(200)
  expect(faults(record({ name: text().optional() }).open(), unknown)).toHaveLength(1)
})

// Both shapes exceed 20,000 rows in all. The first has 20,001 at the top; the second has 5 rows
// with 5000 in each, which makes 5 + 25,000 = 25,005.
test.each([
  ['long', Array.from({ length: 20_001 }, () => ({}))],
  [
    'short, but with long ones in it',
    Array.from({ length: 5 }, () => ({ kinds: Array.from({ length: 5000 }, () => ({})) })),
  ],
])('the rows of a huge list are not looked at, which is %s', (_, all) => {
  // Counts the calls of a default and of a check, so it stays 0 only if neither cleaning nor
  // checking touched a row.
  let looked = 0
  const name = text().default(() => `${looked++}`)
  const named = text().check(() => !!looked++ || 'x')
  const Row = record({ name, named, kinds: list(record({ name, named })).optional() })
  const Lists = record({ all: list(Row) })
  expect(Lists.faults({ all })).toMatchObject([{ name: 'all', type: 'maxCount' }])
  // The message names the usual limit of a list, 1000, and not the number of rows that led to the
  // refusal.
  expect(faults(Lists, { all })).toEqual(['all maxCount: Nesmí být vícekrát než 1000'])
  expect(looked).toBe(0)
})

test('helpers that a document inherits are not taken for keys', () => {
  // The inherited `title` is enumerable, so a `for...in` loop would come upon it and it would be
  // told as an unknown key.
  const document = Object.setPrototypeOf({ name: 'ab' }, { title: () => 'x' }) as object
  expect(Work.strict(document)).toStrictEqual({ name: 'ab' })
})

test('schemas are cut and joined by path', () => {
  // Writes down the fields in the order of the walk, in which a list or record comes before what
  // is in it.
  const paths = (schema: AnyRecord) => {
    const seen: string[] = []
    schema.walk((field, path) => seen.push(`${path} ${field.kind}`))
    return seen
  }
  // The list and the record on the way to `item` are kept, but its sibling `kind` is not.
  expect(paths(Work.pick('name', 'inputs.$.item'))).toEqual([
    'name text',
    'inputs list',
    'inputs.$ record',
    'inputs.$.item text',
  ])
  // A field added later replaces one of the same name, whether it comes from plain fields or from
  // another record.
  expect(
    paths(
      Work.pick('inputs')
        .extend({ name: number() })
        .extend(record({ inputs: flag() })),
    ),
  ).toEqual(['inputs flag', 'name number'])
  expect(paths(Work.omit('inputs', 'name', 'area', 'archived'))).toEqual([
    'people whole',
    'begin date',
    'done flag',
    'updated date',
  ])
  expect(Work.field('inputs.$').clean({ kind: 'pasture' })).toEqual({ kind: 'pasture' })
  expect(Work.pick('name', 'inputs.$.kind').clean({ name: 'ab', inputs: [{ kind: 'seed', item: 'x' }] })).toEqual({
    name: 'ab',
    inputs: [{ kind: 'seed' }],
  })
})

test('a default belongs to the document that got it', () => {
  const Settings = record({ layers: free().default({}) })
  // Changes what the first document got. Were the default itself handed out, the second document
  // would show `fields` too.
  Settings.clean({}).layers.fields = true
  expect(Settings.clean({})).toEqual({ layers: {} })
})

test('what is too large, ends before it begins or lies outside the world is refused', () => {
  // Corners are a millionth of a degree apart, so even 10,000 of them span just 0.01 degrees. That
  // keeps them well inside the world, and their number alone decides.
  const ring = (corners: number) => Array.from({ length: corners }, (_, i) => [15 + i / 1e6, 49])
  const Plan = record({
    note: text(),
    from: date(),
    to: date().optional(),
    land: geometry('Polygon').optional(),
  }).period('from', 'to')
  const plan = { note: 'a', from: day }
  const fault = (more: object) => Plan.faults({ ...plan, ...more }).map(({ name, type }) => `${name} ${type}`)
  // Both limits are inclusive: 10,000 corners pass, and so does an end at the very moment of the
  // beginning.
  expect(fault({ to: day, land: { type: 'Polygon', coordinates: [ring(10_000)] } })).toEqual([])
  expect(fault({ note: 'a'.repeat(20_001) })).toEqual(['note maxString'])
  expect(fault({ to: new Date(day.getTime() - 1) })).toEqual(['to common.endsBeforeItBegins'])
  // Corners are counted over all rings: 6000 + 4001 = 10,001 is one too many, though either ring
  // alone would pass.
  expect(fault({ land: { type: 'Polygon', coordinates: [ring(6_000), ring(4_001)] } })).toEqual(['land expectedType'])
  // Numbers of this size can't be degrees of longitude and latitude.
  expect(fault({ land: { type: 'Polygon', coordinates: [[[-740_000, -1_050_000]]] } })).toEqual(['land expectedType'])
  // The third number of a position is its height, which cleaning drops without refusing the
  // geometry.
  const high = { type: 'Polygon', coordinates: [[[15, 49, 430]]] } as const
  expect(Plan.clean({ ...plan, land: high }).land).toEqual({ type: 'Polygon', coordinates: [[[15, 49]]] })
})
