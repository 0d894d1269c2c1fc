/*
 * Checks how a line drawn across a block becomes the border between fields that had overlapping or
 * identical outlines. Corners on a grid are turned into coordinates, cutByLine divides the outline
 * of the field that was asked for, in most tests partsAlong then sorts out the pieces, and
 * drawnApart answers with a new outline and size for the fields concerned. An empty answer means
 * that the line changes nothing. Expected hectares can be read off the grid, since width times
 * height gives the area.
 */
import type { Position } from 'geojson'
import { expect, test } from 'vitest'
import { cutByLine, hectares, oturf } from '../../core/data/geometry/index.ts'
import { landOf } from '../../core/data/geometry/shapes.ts'
import { drawnApart, partsAlong } from './drawnApart.ts'

/** On a grid of a hundred metres: its squares have a hectare. */
const place = ([x = 0, y = 0]: Position): Position => [15 + x / 731.6, 49 + y / 1112.1]
/**
 * A GeoJSON ring has to end where it began, so the first corner is repeated here and callers leave
 * it out.
 */
const outline = (...corners: Position[]) => [[...corners, corners[0]!].map(place)]
const rectangle = (west: number, south: number, east: number, north: number) =>
  outline([west, south], [east, south], [east, north], [west, north])

/**
 * Two pieces of 20 hectares with a gap of ten metres between them: a line at 4.05 runs through the
 * gap and cuts neither.
 */
const roadside = [rectangle(0, 0, 4, 5), rectangle(4.1, 0, 8.1, 5)]
const byRoad = [rectangle(0, 0, 3.94, 5), rectangle(4.04, 0, 5.18, 5)]
const brookside = [rectangle(0, 0, 4, 5), rectangle(0, 5.1, 4, 7.6)]
const crossroads = [...roadside, rectangle(4.1, 5.1, 8.1, 7.6)]
/**
 * 6 by 8 less a notch of 4 by 2 leaves 40 hectares. A line at 4 cuts off two separate ends of 2 by
 * 3, 12 hectares together.
 */
const aroundWood = [outline([0, 0], [6, 0], [6, 3], [2, 3], [2, 5], [6, 5], [6, 8], [0, 8])]

/**
 * Begins south of the block and by default ends north of it. An end of 5.05 stops in the gap of
 * the brookside pieces, so the northern one stays whole.
 */
const northward = (x: number, end = 9): Position[] => [
  [x, -1],
  [x, end],
]

// Listed hectares decide who gets which side, but the line decides how much: 21 and 19 become 28
// and 12. A piece that isn't cut stays on its side of the line. By the road, 5.6 lies west and
// 14.1 + 5.7 = 19.8 east, though 5.6 + 5.7 against 14.1 would be nearer to the listed 12.6 and
// 12.8.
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
  // Spreading the array gives the keys 0, 1 and so on, which are the ids of the fields. With no
  // decimals, closeTo accepts less than half a hectare of difference.
  expect(sizes).toEqual({ ...drawn.map(size => expect.closeTo(size, 0) as number) })
  expect(sum(Object.values(sizes))).toBeCloseTo(sum(listed), 2)
  // all of the block once
  const outlines = [...new Set(apart.map(({ polygon }) => polygon))]
  // The union is as large as the sum only if no two outlines overlap. Fields that still share one
  // must hold the same object, or the Set would count it twice.
  expect(hectares(oturf.unionAll(outlines))).toBeCloseTo(sum(outlines.map(hectares)), 3)
  expect(sum(outlines.map(hectares))).toBeCloseTo(hectares(polygon), 0)
  // Fields left on one side have its hectares between them, as 9 and 19 make up the 28 west of the
  // line.
  for (const one of outlines)
    expect(hectares(one)).toBeCloseTo(sum(apart.filter(({ polygon }) => polygon === one).map(({ size }) => size)), 0)
})

/** West and east of a drawn border; the new field has taken land from both, and only the outline of their block. */
const [west, east, block] = [rectangle(0, 0, 4, 5), rectangle(4, 0, 8, 5), rectangle(0, 0, 8, 5)].map(ring =>
  landOf([ring]),
)
const [bend, eastward] = [
  (...corners: Position[]) => corners,
  (y: number, from = -1, to = 9): Position[] => [from, to].map(x => [x, y]),
]
type Sizes = Record<'west' | 'east' | 'new', number>
/**
 * Both drawn outlines together have 40 hectares, so the new field is listed with what the other
 * two don't have: 8 where they have 16 each.
 */
const sizes = (west: number, east: number): Sizes => ({ west, east, new: 40 - west - east })

// Lines are drawn in the order of their keys, each on what the one before has left. With east cut
// at 3 it keeps 12; the bend then leaves west 18, and the new field has a strip of 2 above it and
// 8 in the east.
test.each<[string, lines: Partial<Record<keyof Sizes, Position[]>>, listed: Sizes, drawn?: Sizes]>([
  ['its own border', { new: eastward(4) }, sizes(16, 16)],
  ['its own border, far from its hectares', { new: eastward(3) }, sizes(16, 16), sizes(12, 12)],
  ['its own border, with more of one field', { new: bend([-1, 3], [4, 3], [4.1, 4.5], [9, 4.5]) }, sizes(12, 18)],
  ['its own border, through the middle of both', { new: eastward(2.5) }, sizes(10, 10)],
  ['both of its borders, as it lies between them', { new: northward(3), east: northward(5) }, sizes(15, 15)],
  ['the borders of the drawn ones', { west: eastward(4, -1, 4), east: eastward(4, 4) }, sizes(16, 16)],
  [
    'the border of one, then its own',
    { east: eastward(3, 4), new: bend([-1, 4.5], [4, 4.5], [4.01, 2]) },
    sizes(18, 12),
  ],
])('a field that has taken land from two drawn ones gets it by a line: %s', (_, lines, listed, drawn = listed) => {
  // The same values on all three fields mark them as lying in one block, as their outlines differ
  // from the start.
  const land_area = { ZKOD: '1', CTVEREC: '660-1120' }
  const outlines = { west: west!, east: east!, new: block! }
  const idsOf = <V extends object>(all: V) => Object.keys(all) as (keyof Sizes)[]
  let fields = idsOf(outlines).map(_id => ({ _id, polygon: outlines[_id], land_area, size: listed[_id] }))
  for (const id of idsOf(lines)) {
    const asked = fields.find(({ _id }) => _id === id)!
    const line = { type: 'LineString' as const, coordinates: lines[id]!.map(place) }
    const apart = drawnApart(asked, fields, partsAlong(cutByLine(asked.polygon, line), line))
    fields = fields.map(field => {
      // Answers are matched by the field object itself, so drawnApart must hand back the very
      // objects it was given. A field without an answer keeps its outline and size.
      const { polygon, size } = apart.find(each => each.field === field) ?? field
      return { ...field, polygon, size }
    })
  }
  for (const { _id, polygon, size } of fields) {
    expect(size).toBeCloseTo(drawn[_id], 0)
    expect(hectares(polygon)).toBeCloseTo(drawn[_id], 0)
  }
  expect(hectares(oturf.unionAll(fields.map(({ polygon }) => polygon)))).toBeCloseTo(40, 0)
})

// The line cuts one hectare off the north-eastern corner. West ends at 4, so whichever side the
// new field took, the corner or the other 19 hectares beside west would belong to no one.
test('a line that would leave land to nobody is no border', () => {
  const land_area = { ZKOD: '1', CTVEREC: '660-1120' }
  const drawn = { _id: 'west', polygon: west!, size: 16, land_area }
  const listed = { _id: 'new', polygon: block!, size: 24, land_area }
  const corner = { type: 'LineString' as const, coordinates: bend([7, 6], [7, 4], [9, 4]).map(place) }
  expect(drawnApart(listed, [drawn, listed], cutByLine(block!, corner))).toEqual([])
})

// The line at 7 is far from the drawn strip of 3 hectares, which ends at 0.6. It would cut 5
// hectares off the new field's outline, and nothing is changed for either field.
test('a drawn field stays where it lies when a corner of the new one beside it is cut off', () => {
  const land_area = { ZKOD: '1', CTVEREC: '660-1120' }
  const drawn = { _id: 'west', polygon: landOf([rectangle(0, 0, 0.6, 5)]), size: 3, land_area }
  const listed = { _id: 'new', polygon: block!, size: 37, land_area }
  const line = { type: 'LineString' as const, coordinates: northward(7).map(place) }
  expect(drawnApart(listed, [drawn, listed], cutByLine(block!, line))).toEqual([])
})

test('a new field gets its border to two that still have one outline', () => {
  const land_area = { ZKOD: '1', CTVEREC: '660-1120' }
  const shared = [9, 5].map((size, i) => ({ _id: `west ${i}`, polygon: west!, size, land_area }))
  const listed = { _id: 'new', polygon: block!, size: 26, land_area }
  const line = { type: 'LineString' as const, coordinates: northward(2.8).map(place) }
  // West of 2.8 lie 14 hectares, just the 9 and 5 of the two fields there. They keep sharing one
  // outline, so each is told with 14 beside its own size.
  const apart = drawnApart(listed, [...shared, listed], cutByLine(block!, line))
  const told = apart.map(({ field, polygon, size }) => [field._id, Math.round(size), Math.round(hectares(polygon))])
  expect(told.sort()).toEqual([
    ['new', 26, 26],
    ['west 0', 9, 14],
    ['west 1', 5, 14],
  ])
})

// The line at 4 halves the block into 20 and 20, but cuts the western outline into 20 and 5.
// Either way both fields must be answered for, each on its own side.
test.each(['west', 'east'])('two fields that have shared a third get their border when the %s one is divided', id => {
  const land_area = { ZKOD: '1', CTVEREC: '660-1120' }
  // the land of the third one lay between them, and the last of them has the outline of all
  const western = { _id: 'west', polygon: landOf([rectangle(0, 0, 5, 5)]), size: 20, land_area }
  const fields = [western, { _id: 'east', polygon: block!, size: 20, land_area }]
  const asked = fields.find(({ _id }) => _id === id)!
  const line = { type: 'LineString' as const, coordinates: northward(4).map(place) }
  const apart = drawnApart(asked, fields, partsAlong(cutByLine(asked.polygon, line), line))
  // Longitude grows eastward, so sorting by it puts the western outline first, whatever order the
  // answer came in.
  const middleOf = (land: Parameters<typeof hectares>[0]) => oturf.centerOfMass(land).geometry.coordinates[0]!
  const inOrder = apart.sort((one, other) => middleOf(one.polygon) - middleOf(other.polygon))
  expect(inOrder.map(({ field }) => field._id)).toEqual(['west', 'east'])
})

/**
 * Being a const, this can be used in the callbacks above, which run once the module is loaded, but
 * not in the tables, which are evaluated before it.
 */
const sum = (numbers: number[]) => numbers.reduce((all, one) => all + one, 0)
