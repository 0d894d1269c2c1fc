/*
 * Checks what land counts twice on rectangular fields whose hectares can be worked out by hand.
 * One block, with the hectares measured from its outline, is the yardstick for nearly all cases.
 * They ask in turn what a new outline shares with known fields, what others leave free of a block,
 * and what fields from elsewhere hold on it.
 */
import type { Polygon } from 'geojson'
import { expect, test } from 'vitest'
import { Tangled } from '../../core/data/geometry/index.ts'
import { freeLand, KnownLand, takenOnBlock } from './countedTwice.ts'
import { storedHectares } from './outlineCheck.ts'

/** 111 metres high and some 73 wide for each thousandth of a degree. */
const land = (west: number, east: number, north = 49.003): Polygon => ({
  type: 'Polygon',
  coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? north : 49])],
})
/**
 * About 730 by 333 metres, so some 24.4 ha: each thousandth of a degree in width is a tenth of it,
 * or 2.4 ha.
 */
const block = land(15, 15.01)
const whole = storedHectares(block)

/** Each row: what is there, the new outline, and the hectares that would count twice. */
test.each([
  ['nothing', [], { polygon: block }, []],
  ['a neighbour with a common border', [{ polygon: land(15.00999, 15.02) }], { polygon: block }, []],
  [
    'two of which it takes a third each',
    [land(15, 15.003), land(15.007, 15.02)].map(polygon => ({ polygon })),
    { polygon: block },
    [7.3, 7.3],
  ],
  [
    'a half that was made in the list of the block',
    [{ polygon: block, size: whole / 2 }],
    { polygon: land(15, 15.004) },
    [],
  ],
  ['two such halves', [1, 2].map(() => ({ polygon: block, size: whole / 2 })), { polygon: land(15, 15.004) }, [9.8]],
  [
    'a half that another grows over',
    [{ polygon: block, size: whole / 2 }],
    { polygon: block, before: whole / 2 },
    [12.2],
  ],
  [
    'a half that is drawn beside another',
    [{ polygon: block, size: whole / 2 }],
    { polygon: land(15, 15.005), before: whole / 2 },
    [],
  ],
] as const)('where there is %s', (_, there, { polygon, ...more }, twice) => {
  const known = new KnownLand()
  // Fields with the same outline merge here and their sizes add up: two halves leave nothing of
  // the block unused, so 0.4 of it, 9.8 ha, counts twice. A single half leaves 12.2 ha unused,
  // more than those 9.8, and nothing is told.
  for (const field of there) known.add(field)
  // Growing from half to all of the block shares 24.4 ha, less the 12.2 that the other half leaves
  // unused. Before, both halves fitted and shared 0, so 12.2 ha are new.
  const before = 'before' in more ? { polygon: block, size: more.before } : undefined
  expect(known.under({ polygon }, before).map(({ hectares }) => Math.round(hectares * 10) / 10)).toEqual(twice)
})

test('where two outlines are a tangle together, nothing is worked out', () => {
  const teeth = Array.from({ length: 2000 }, (_, i) => [15 + i / 2e5, i % 2 ? 49 : 49.01])
  // Turning swaps the axes, and the shift by 34 degrees puts the comb back on the same spot, so
  // that its teeth cross those of the other.
  const comb = (turned: boolean): Polygon => {
    const ring = [...teeth, [15.01, 48.999], [15, 48.999], teeth[0]!]
    return { type: 'Polygon', coordinates: [turned ? ring.map(([x = 0, y = 0]) => [y - 34, x + 34]) : ring] }
  }
  const known = new KnownLand()
  known.add({ polygon: comb(false) })
  // KnownLand turns the Tangled error into a failure that names the field, while freeLand lets it
  // through as it is.
  expect(() => known.under({ polygon: comb(true) })).toThrow('fields.land.tangled')
  expect(() => freeLand(comb(true), [{ polygon: comb(false) }])).toThrow(Tangled)
})

test('of its block a field takes what the others leave', () => {
  // The first field takes three of the block's ten thousandths; the second lies east of it and
  // takes nothing.
  const rest = freeLand(block, [{ polygon: land(15, 15.003) }, { polygon: land(15.02, 15.03) }])
  expect(storedHectares(rest!)).toBeCloseTo(whole * 0.7, 1)
  // parts without an outline of their own are no border
  expect(freeLand(block, [{ polygon: block, size: whole / 2 }])).toEqual(block)
  expect(freeLand(block, [{ polygon: land(14.99, 15.02) }])).toBeUndefined()
})

/** Each row: the hectares of the block's own fields and of others, as shares of its land, and what the others have there. */
test.each([
  ['only neighbours', [], [{ polygon: land(15.00999, 15.02) }], []],
  ['a field of the block that it was divided from', [], [{ polygon: land(14.99, 15.02) }], [1]],
  ['such a field beside an own one', [{ polygon: land(15, 15.004) }], [{ polygon: land(15.004, 15.02) }], [0.6]],
  ['an own one that has it all', [{ polygon: block }], [{ polygon: land(15.004, 15.02) }], []],
  [
    'one beside a half that was made in the list',
    [{ polygon: block, size: whole / 2 }],
    [{ polygon: land(15, 15.005) }],
    [0.5],
  ],
])('of a block with %s', (_, own, others, taken) => {
  const named = (name: string) => (field: object, i: number) => ({ ...field, _id: `${name} ${i}`, name })
  const fields = [...own.map(named('own')), ...others.map(named('other'))]
  // These ids have to match those that `named` gives out, or own fields would count as others.
  const found = takenOnBlock(block, new Set(own.map((_, i) => `own ${i}`)), fields)
  expect(found.map(({ hectares }) => Math.round((hectares / whole) * 10) / 10)).toEqual(taken)
})
