/*
 * Checks which outlines are accepted, how fields are cut by a line, and where labels, hulls and
 * distances fall. Shapes are written as short texts of grid places, which `places` turns into
 * degrees and `outline` closes into rings. Much of it guards against endless work: `outlineFault`
 * and `isTangled` must turn down hopeless tangles quickly, and the comparing operations throw
 * `Tangled`. Each such refusal is weighed against large but honest borders that still have to
 * pass, so a limit cannot be moved in one direction without a test noticing.
 */
import { booleanPointInPolygon } from '@turf/boolean-point-in-polygon'
import type { LineString, MultiPolygon, Polygon, Position } from 'geojson'
import { describe, expect, test } from 'vitest'
import { difference } from './clip.ts'
import { TurfHelpers } from './given.ts'
import {
  cutByLine,
  cutLineFault,
  findFieldLabelPosition,
  hectares,
  isTangled,
  outlineFault,
  oturf,
  Tangled,
} from './index.ts'

/** "x y, x y", some ten metres on each axis. */
const places = (text: string) =>
  text.split(', ').map((pair): Position => {
    const [x = 0, y = 0] = pair.split(' ').map(Number)
    return [15 + x * 0.00014, 50 + y * 0.00009]
  })
const line = (text: string): LineString => ({ type: 'LineString', coordinates: places(text) })
/**
 * The texts leave out the closing corner, which is added here; two points thus become a ring of
 * three positions.
 */
const outline = (...rings: string[]): Polygon => ({
  type: 'Polygon',
  coordinates: rings.map(places).map(ring => [...ring, ring[0]!]),
})
/**
 * Parts are put side by side without being joined, so an overlap between them is kept.
 */
const both = (...parts: Polygon[]): MultiPolygon => ({
  type: 'MultiPolygon',
  coordinates: parts.map(({ coordinates }) => coordinates),
})

const square = '0 0, 10 0, 10 10, 0 10'
const hole = '4 4, 6 4, 6 6, 4 6'

// An undefined fault means the land is sound. Parts may share a side or fill each other's holes,
// but not cover the same ground.
test.each([
  ['sound corners and a hole', outline(square, hole), undefined],
  ['nothing', undefined, 'common.outline.tooFewPoints'],
  ['two points', outline('0 0, 10 0'), 'common.outline.tooFewPoints'],
  ['points in a row', outline('0 0, 5 0, 10 0'), 'common.outline.noArea'],
  ['sides that cross', outline('0 0, 10 10, 10 0, 0 10'), 'common.outline.crossing'],
  ['a loop at a corner', outline('0 0, 10 0, 10 10, -1 10, 1 8, 1 11'), 'common.outline.crossing'],
  // once kept the clipping library busy for ever
  [
    'sides that meet in corners',
    outline('20 10, 30 10, 10 20, 30 0, 0 0, 20 20, 30 10, 0 10'),
    'common.outline.crossing',
  ],
  ['a hole over the edge', outline(square, '8 4, 12 4, 12 6, 8 6'), 'common.outline.holeOutside'],
  ['a hole twice', outline(square, hole, hole), 'common.outline.holeOutside'],
  ['parts side by side', both(outline(square), outline('10 0, 20 0, 20 10, 10 10')), undefined],
  ['a part in the hole of another', both(outline(square, hole), outline(hole)), undefined],
  ['parts that overlap', both(outline(square), outline('9 0, 19 0, 19 10, 9 10')), 'common.outline.overlap'],
])('an outline with %s', (_, land, fault) => {
  expect(outlineFault(land)).toBe(fault)
})

test('a tangle of a million crossings is refused without working it out', () => {
  const corner = (i: number): Position => [15 + 0.01 * Math.cos(i), 50 + 0.01 * Math.sin(i)]
  // Each step goes almost to the opposite side. As 1000 and 2001 share no divisor, all corners are
  // visited once, and each side crosses 1998 others.
  const star = Array.from({ length: 2001 }, (_, i) => corner((i * 1000 * 2 * Math.PI) / 2001))
  expect(outlineFault({ type: 'Polygon', coordinates: [[...star, star[0]!]] })).toBe('common.outline.crossing')

  // Ten times as many corners but no crossing: the number of corners alone must not lead to a
  // refusal.
  const round = Array.from({ length: 20_000 }, (_, i) => corner((i * 2 * Math.PI) / 20_000))
  expect(outlineFault({ type: 'Polygon', coordinates: [[...round, round[0]!]] })).toBeUndefined()
})

test('so is a comb of long teeth, whose sides cross nowhere, but no border that trembles', () => {
  // Each tooth is 10 long on both axes but starts only 0.01 after the last, so the extent of one
  // side overlaps those of hundreds of others although none cross.
  const teeth = Array.from({ length: 2000 }, (_, i) => {
    const [x, y] = [i / 100, i / 1e4]
    return `${x} ${y}, ${x + 10} ${y + 10}, ${x + 10.005} ${y + 10}`
  })
  expect(outlineFault(outline(`${teeth.join(', ')}, 20 0, 20 -1, 0 -1`))).toBe('common.outline.crossing')
  // The same teeth, a tenth as many, are still few enough to be worked out.
  expect(outlineFault(outline(`${teeth.slice(0, 200).join(', ')}, 2 0, 2 -1, 0 -1`))).toBeUndefined()
  for (const turned of [false, true]) {
    // 5000 corners 0.01 apart swing by 0.1. Neighbouring sides stay short, so little overlaps;
    // turning the border checks that neither axis is favoured.
    const border = Array.from({ length: 5000 }, (_, i) => [i / 100, (i % 2) / 10])
    const walked = border.map(place => (turned ? place.toReversed() : place).join(' '))
    expect(outlineFault(outline(`${walked.join(', ')}, ${turned ? '-9 50, -9 0' : '50 -9, 0 -9'}`))).toBeUndefined()
  }
})

// The first walks one side thousands of times, the second one triangle 3000 times, the third
// returns to `0 0` from 4500 different corners.
test.each<[string, (i: number) => string]>([
  ['runs to and fro between two corners', i => (i % 2 ? '10 10' : '0 0')],
  ['goes round and round', i => ['0 0', '10 10', '0 10'][i % 3]!],
  ['comes back to one corner from everywhere', i => (i % 2 ? `${10 + i / 1e4} 10` : '0 0')],
])('an outline that %s is refused without working it out', (_, corner) => {
  const corners = Array.from({ length: 9000 }, (_, i) => corner(i))
  const land = outline(`${corners.join(', ')}, 5 20`)
  expect(isTangled(land)).toBe(true)
  expect(outlineFault(land)).toBe('common.outline.crossing')
})

test('an outline with uneven teeth is worked out whichever way they point, and two across each other are refused', () => {
  // Teeth between 81 and 99 long stand 0.01 apart. Swapping the axes below gives the same shape
  // lying on its side.
  const uneven = Array.from({ length: 9000 }, (_, i) => [i / 100, i % 2 ? 99 - ((i * 7) % 50) / 3 - i / 1e4 : i / 1e4])
  const [upright, level] = [false, true].map(turned =>
    outline([...uneven, [90, -1], [0, -1]].map(place => (turned ? place.toReversed() : place).join(' ')).join(', ')),
  )
  for (const land of [upright, level]) expect(outlineFault(land)).toBeUndefined()
  // Each passes alone, but laid across each other their sides would meet in tens of millions of
  // points.
  for (const compare of [oturf.intersect, oturf.difference]) expect(() => compare(upright, level)).toThrow(Tangled)
})

test('many outlines are too much to be joined at once, however simple each is', () => {
  // A circle of 1000 corners and radius 5. At 11 apart the circles do not touch, so it is their
  // joint size that counts: 20 000 corners pass, 40 000 do not.
  const round = (east: number) => {
    const corners = Array.from({ length: 1000 }, (_, i) => (i * Math.PI) / 500)
    return outline(corners.map(a => `${east + 5 * Math.cos(a)} ${5 * Math.sin(a)}`).join(', '))
  }
  const beside = (count: number) => Array.from({ length: count }, (_, i) => round(i * 11))
  expect([20, 40].map(count => isTangled(...beside(count)))).toEqual([false, true])
})

test('neighbours along a winding brook are compared, however finely each has drawn it', () => {
  // Both neighbours follow the same curve with different corners and a tremor of up to 0.02, some
  // 20 cm, so their borders cross again and again. The `bank` closes the ring to the north or
  // south.
  const brook = (corners: number, bank: string) =>
    outline(
      `${Array.from({ length: corners }, (_, i) => {
        const x = (i * 200) / corners
        return `${x} ${50 + 5 * Math.sin(x / 5) + Math.sin(i * i) / 50}`
      }).join(', ')}, ${bank}`,
    )
  const [north, south] = [brook(5000, '200 100, 0 100'), brook(3000, '200 0, 0 0')]
  expect(hectares(oturf.intersect(north, south))).toBeLessThan(0.05)
  expect(hectares(oturf.difference(north, south))).toBeCloseTo(hectares(north), 1)
})

test('so are neighbours whose sides run straight north and east, measured to the decimetre', () => {
  // Steps of 0.025 with offsets of 0, 0.01, 0.02 or 0.04. Rounded values like these put many
  // corners on exactly the same coordinate.
  const side = Array.from({ length: 2000 }, (_, i) => [i / 40, ((i * i) % 7) / 100] as const)
  const square = (east: number) =>
    outline(
      [
        ...side.map(([along, off]) => [along, off]),
        ...side.map(([along, off]) => [50 + off, along]),
        ...side.map(([along, off]) => [50 - along, 50 + off]),
        ...side.map(([along, off]) => [off, 50 - along]),
      ]
        .map(([x = 0, y]) => `${east + x} ${y}`)
        .join(', '),
    )
  // The east side of one and the west side of the other both run along 50, in opposite directions,
  // so their offsets do not match and thin slivers overlap.
  const [field, neighbour] = [square(0), square(50)]
  expect(hectares(oturf.intersect(field, neighbour))).toBeLessThan(0.05)
  expect(cutByLine(field, line('20 -1, 25 51'))).toHaveLength(2)
})

test('so is a block with all the others of a large farm', () => {
  // Radius 6 at a spacing of 11 makes blocks overlap those beside, above and below them, but not
  // diagonally.
  const blocks = Array.from({ length: 600 }, (_, i) => {
    const corners = Array.from({ length: 200 }, (_, corner) => (corner * Math.PI) / 100)
    const [x, y] = [(i % 25) * 11, Math.floor(i / 25) * 11]
    return outline(
      corners.map(a => `${x + 6 * Math.cos(a)} ${y + 6 * Math.sin(a) + Math.sin(a * a * 99) / 20}`).join(', '),
    )
  })
  const [first, ...others] = blocks
  // Of the 599 others only the one to the right and the one above reach into the first. Together
  // they take about 6 %, within the tolerance of 0.05 around 0.97.
  expect(hectares(difference(first, ...others)) / hectares(first)).toBeCloseTo(0.97, 1)
})

describe('cutting', () => {
  const field = outline(square)

  // The last value is the number of parts. There and back cuts at 3 and at 6 and leaves three
  // strips; a line past the field leaves it whole.
  test.each([
    ['across', line('5 -1, 5 11'), 2],
    ['from border to border, as drawn with snapping', line('5 0, 5 10'), 2],
    ['there and back', line('3 -1, 3 11, 6 11, 6 -1'), 3],
    ['past the field', line('20 -1, 20 11'), 1],
  ])('%s', (_, cut, parts) => {
    const found = TurfHelpers.splitPolygon(field, cut) ?? []
    expect(found).toHaveLength(parts)
    // A cut may cost a trace of land, but less than 50 m² of about 1 ha.
    const lost = hectares(field) - found.reduce((sum, part) => sum + hectares(part), 0)
    expect(lost).toBeLessThan(0.005)
  })

  test('a line must begin and end outside', () => {
    expect(() => TurfHelpers.splitPolygon(field, line('5 5, 5 11'))).toThrow(
      'Both first and last points of the polyline must be outside of the polygon',
    )
    // The same line that makes `splitPolygon` throw is reported here as a message key, so it can
    // be asked about beforehand.
    expect(cutLineFault(field, line('5 -1, 5 5'))).toBe('common.outline.lineEndsInside')
    expect(cutLineFault(field, line('5 -1'))).toBe('common.outline.lineTooShort')
    expect(TurfHelpers.splitPolygon(field, line('5 -1'))).toBeNull()
  })

  test('shapes on the map are cut too, though their rings stay open', () => {
    // Stands in for a map path, whose points give `lat` and `lng` through functions. The square
    // has four corners and no closing one, so the ring must be closed before the cut.
    const path = (text: string) => ({
      getArray: () => places(text).map(([lng = 0, lat = 0]) => ({ lat: () => lat, lng: () => lng })),
    })
    const polygon = { getPaths: () => ({ getArray: () => [path(square)] }) }
    const across = { getPath: () => path('-1 5, 11 5') }
    expect(TurfHelpers.splitGmapPolygon(polygon, across)).toHaveLength(2)
  })

  test('no land of other parts is lost', () => {
    // The line misses this part, which must come back untouched beside the two halves of the
    // field.
    const other = outline('20 0, 30 0, 30 10, 20 0')
    expect(cutByLine(both(field, other), line('5 -1, 5 11'))).toHaveLength(3)
  })
})

test('a label lies inside, also in a field that bends around its centre', () => {
  // A U with arms 1 wide: its centre lies in the open middle, just as the centre of the square
  // with a hole lies in the hole.
  const bent = outline('0 0, 10 0, 10 10, 9 10, 9 1, 1 1, 1 10, 0 10, 0 0')
  for (const land of [bent, outline(square, hole), outline(square)]) {
    const label = findFieldLabelPosition(land)
    expect(label && booleanPointInPolygon(label, land, { ignoreBoundary: true })).toBe(true)
  }
  expect(findFieldLabelPosition(null)).toBeNull()
})

test('a hull is convex unless told otherwise', () => {
  // The three added points lie inside the square. The convex hull passes them by, while a
  // concavity of 1 bends in to them and loses area.
  const points = places(`${square}, 5 1, 5 5, 5 9`)
  const hull = oturf.convex({ type: 'MultiPoint', coordinates: points })
  expect(hectares(hull)).toBeCloseTo(hectares(outline(square)), 6)
  expect(hectares(oturf.convex({ type: 'MultiPoint', coordinates: points }, { concavity: 1 }))).toBeLessThan(
    hectares(hull),
  )
  expect(oturf.convex({ type: 'MultiPoint', coordinates: points.slice(0, 2) })).toBeNull()
})

test('distances from a line, negative to its right', () => {
  const eastward = [15, 15.01].map((lng): Position => [lng, 50])
  // Kilometres: 0.001° of latitude is about 111 m.
  expect(oturf.pointToLineDistance([15.005, 50.001], eastward)).toBeCloseTo(0.1112, 3)
  expect(oturf.pointToLineDistance3([15.005, 49.999], eastward)).toBeCloseTo(-0.1112, 3)
  // past the end: to the end itself, or to the line as if it went on
  expect(oturf.pointToLineDistance([15.02, 50.001], eastward)).toBeCloseTo(0.7235, 3)
  expect(oturf.pointToLineDistance2([15.02, 50.001], eastward)).toBeCloseTo(0.1112, 3)
  expect(() => oturf.pointToLineDistance(undefined as never, eastward)).toThrow('pt is required')
})
