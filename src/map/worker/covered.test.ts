/*
 * Checks the cutting of a line into pieces, the worked area of a field, and the width of a strip.
 * Places are given in metres from a corner of a field of 200 by 100 m, so expected areas can be
 * worked out by hand.
 */
import { expect, test } from 'vitest'
import { chunksOf, coveredArea, getBufferGeoJsonFromLineCoords } from './covered.ts'
import { oturf } from '../../core/data/geometry/index.ts'

/** Degrees of a metre at 49.6° N, by the national survey's ellipsoid. */
const east = 1 / 72_270
const north = 1 / 111_230
const at = (x: number, y: number) => [15.6 + x * east, 49.6 + y * north]
const field = {
  type: 'Polygon' as const,
  coordinates: [[at(0, 0), at(200, 0), at(200, 100), at(0, 100), at(0, 0)]],
}

// Neighbouring pieces share a point: 250 points start at 0, 100 and 200 and give 101, 101 and 50.
// With 101 points the second piece would be one point alone, so it is dropped.
test.each([
  [100, [100]],
  [101, [101]],
  [250, [101, 101, 50]],
])('a line of %d points is widened in pieces of %j', (length, sizes) => {
  const line = Array.from({ length }, (_, i) => i)
  const chunks = chunksOf(line)
  expect(chunks.map(chunk => chunk.length)).toEqual(sizes)
  expect([...new Set(chunks.flat())]).toEqual(line)
})

// Reaching 3 m to each side makes a strip 6 m wide: 200 m of field give 1200 square metres, or
// 0.12 ha. Driving back adds nothing.
test.each([
  ['along the field', [at(-50, 50), at(250, 50)], 0.12],
  ['across the field', [at(100, -50), at(100, 150)], 0.06],
  ['there and back', [at(-50, 50), at(250, 50), at(-50, 50)], 0.12],
  ['beside the field', [at(-50, 150), at(250, 150)], 0],
])('a machine that reaches 3 m to each side %s', (_, line, hectares) => {
  expect(coveredArea(line, field, 3).area).toBeCloseTo(hectares, 2)
})

test('a strip is as wide whichever way it was driven', () => {
  const [eastward, northward] = [at(1000, 0), at(0, 1000)].map(end =>
    oturf.area(getBufferGeoJsonFromLineCoords([at(0, 0), end])),
  )
  // A line of 1000 m, 6 m wide with the default width, covers about 6000 square metres.
  expect(eastward! / 6000).toBeCloseTo(1, 1)
  expect(northward! / eastward!).toBeCloseTo(1, 2)
})
