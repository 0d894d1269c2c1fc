import type { Position } from 'geojson'
import { expect, test } from 'vitest'
import { cutByLine, hectares, oturf } from '../../core/data/geometry/index.ts'
import { landOf } from '../../core/data/geometry/shapes.ts'
import { drawnApart, partsAlong } from './drawnApart.ts'

/** On a grid of a hundred metres: its squares have a hectare. */
const place = ([x = 0, y = 0]: Position): Position => [15 + x / 731.6, 49 + y / 1112.1]
const outline = (...corners: Position[]) => [[...corners, corners[0]!].map(place)]
const rectangle = (west: number, south: number, east: number, north: number) =>
  outline([west, south], [east, south], [east, north], [west, north])

const roadside = [rectangle(0, 0, 4, 5), rectangle(4.1, 0, 8.1, 5)]
const byRoad = [rectangle(0, 0, 3.94, 5), rectangle(4.04, 0, 5.18, 5)]
const brookside = [rectangle(0, 0, 4, 5), rectangle(0, 5.1, 4, 7.6)]
const crossroads = [...roadside, rectangle(4.1, 5.1, 8.1, 7.6)]
const aroundWood = [outline([0, 0], [6, 0], [6, 3], [2, 3], [2, 5], [6, 5], [6, 8], [0, 8])]

const northward = (x: number, end = 9): Position[] => [
  [x, -1],
  [x, end],
]

test.each<[line: string, block: Position[][][], corners: Position[], listed: number[], drawn: number[]]>([
  ['between two pieces', roadside, northward(4.05), [20.4, 19.6], [20.4, 19.6]],
  ['between three pieces, far from their hectares', crossroads, northward(4.05), [43, 7], [30, 20]],
  ['through one of two pieces', roadside, northward(5.7), [12, 28], [12, 28]],
  ['through one of two pieces, far from their hectares', roadside, northward(5.7), [21, 19], [28, 12]],
  ['whose end was tapped twice', roadside, [...northward(5.7, 6), [5.9, 6]], [12, 28], [12, 28]],
  ['through one of two pieces, and the other one would do as well', byRoad, northward(1.12), [12.6, 12.8], [5.6, 19.8]],
  ['between three fields, two of them on one side', roadside, northward(5.7), [9, 19, 12], [9, 19, 12]],
  ['towards another piece, as most of that lies', brookside, northward(1.6, 5.05), [22, 8], [22, 8]],
  ['towards another piece, far from their hectares', brookside, northward(1.6, 5.05), [12, 18], [8, 22]],
  ['across both ends of a bend', aroundWood, northward(4), [15, 25], [12, 28]],
  ['across both ends of a bend, with two fields on one side', aroundWood, northward(4), [13, 15, 12], [13, 15, 12]],
])('the border between fields that share their block is a line %s', (_, block, corners, listed, drawn) => {
  const polygon = landOf(block)
  const fields = listed.map((size, i) => ({ _id: `${i}`, polygon, size }))
  const line = { type: 'LineString' as const, coordinates: corners.map(place) }
  const apart = drawnApart(fields[0]!, fields, partsAlong(cutByLine(polygon, line), line))
  const sizes = Object.fromEntries(apart.map(({ field, size }) => [field._id, size]))
  expect(sizes).toEqual({ ...drawn.map(size => expect.closeTo(size, 0) as number) })
  expect(sum(Object.values(sizes))).toBeCloseTo(sum(listed), 2)
  // all of the block once
  const outlines = [...new Set(apart.map(({ polygon }) => polygon))]
  expect(hectares(oturf.unionAll(outlines))).toBeCloseTo(sum(outlines.map(hectares)), 3)
  expect(sum(outlines.map(hectares))).toBeCloseTo(hectares(polygon), 0)
  for (const one of outlines)
    expect(hectares(one)).toBeCloseTo(sum(apart.filter(({ polygon }) => polygon === one).map(({ size }) => size)), 0)
})

const sum = (numbers: number[]) => numbers.reduce((all, one) => all + one, 0)
