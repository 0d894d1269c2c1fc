/*
 * Checks areas, conversions and strips against figures that can be worked out by hand in metres.
 * Most tests lay a rectangle on the national grid, turn its corners into degrees with `orProj4`,
 * pass the result to `oturf` or `JstsFieldHelpers`, and bring it back to one number with
 * `hectares`. A 100 m square stands for 1 ha, so the expected values follow from adding or taking
 * away strips, holes and neighbours. The rectangles themselves lean on the conversion, which is
 * why it is also compared with fixed coordinates.
 */
import type { Polygon, Position } from 'geojson'
import proj4 from 'proj4'
import { describe, expect, test } from 'vitest'
import { EagriGeometry, JstsFieldHelpers } from './given.ts'
import { hectares, orProj4, oturf } from './index.ts'
import { jtsk_to_wgs, nationalGrid } from './national.ts'

/** A rectangle in metres of the national grid; its corner is given as southing and westing. */
function rectangle([south, west]: [number, number], width: number, height = width): Polygon {
  const corners = [
    [0, 0],
    [width, 0],
    [width, height],
    [0, height],
    [0, 0],
  ]
  return {
    type: 'Polygon',
    coordinates: [
      corners.map(([right = 0, up = 0]) => {
        // Southing and westing shrink towards the north and east, so 100 m up from southing 1 043
        // 000 is 100 - 1 043 000 = -1 042 900. The minus does no harm, as the conversion drops the
        // sign.
        const { lat, lng } = orProj4.jstskToWgs84(up - south, right - west)
        return [lng, lat]
      }),
    ],
  }
}

const prague: [number, number] = [1_043_000, 743_000]

describe('land is measured in metres of the national grid', () => {
  test.each([
    ['Aš', [1_010_000, 890_000]],
    ['Prague', prague],
    ['Břeclav', [1_208_000, 585_000]],
    ['Jablunkov', [1_125_000, 443_000]],
  ] as [string, [number, number]][])('%s', (_, corner) => {
    expect(hectares(rectangle(corner, 100)).toFixed(2)).toBe('1.00')
    // the grid itself stretches by up to 2 m in 10 km; a sphere would be 0.3 ha off
    expect(Math.abs(hectares(rectangle(corner, 1000)) - 100)).toBeLessThan(0.05)
  })

  test('without land there is none', () => {
    // Closed, but it runs out and back along itself and so encloses nothing.
    const line: Position[] = [
      [15, 50],
      [15.1, 50],
      [15, 50],
    ]
    expect(hectares(null)).toBe(0)
    expect(hectares({ type: 'Polygon', coordinates: [] })).toBe(0)
    expect(hectares({ type: 'Polygon', coordinates: [line] })).toBe(0)
    // Empty land has to come out as null, not as a feature with empty coordinates.
    expect(oturf.union(null, { type: 'Polygon', coordinates: [line, []] })).toBeNull()
    expect(oturf.difference({ type: 'Polygon', coordinates: [[]] }, null)).toBeNull()
  })
})

describe('national coordinates', () => {
  test('the published control point', () => {
    // The shift equals the one in `nationalGrid`, so it cancels out and the projection alone is
    // compared. The position below is longitude first: 16°50'59.179" and 50°12'32.442".
    const besselDegrees = '+proj=longlat +ellps=bessel +towgs84=570.8,85.7,462.8,4.998,1.587,5.261,3.56'
    const bessel = [16 + 50 / 60 + 59.179 / 3600, 50 + 12 / 60 + 32.442 / 3600]
    const [west = 0, south = 0] = proj4(besselDegrees, nationalGrid, bessel)
    expect(south).toBeCloseTo(-1_050_538.63, 1)
    expect(west).toBeCloseTo(-568_991, 1)
  })

  // The first two rows differ only in sign and must give the same place. A height of 0 comes out
  // as 45.07 because it is carried over to another ellipsoid.
  test.each([
    [1_043_000, 743_000, 0, 50.0873476, 14.4185948, 45.07, `50°5'14.451N`, `14°25'6.941E`],
    [-1_043_000, -743_000, 0, 50.0873476, 14.4185948, 45.07, `50°5'14.451N`, `14°25'6.941E`],
    [1_100_000, 600_000, 300, 49.7364082, 16.492052, 343.93, `49°44'11.069N`, `16°29'31.387E`],
  ])('%d, %d at %d m', (x, y, h, lat, lng, alt, wgs84_latitude, wgs84_longitude) => {
    const place = jtsk_to_wgs(x, y, h)
    expect(place).toMatchObject({ alt, wgs84_latitude, wgs84_longitude })
    expect(place.lat).toBeCloseTo(lat, 7)
    expect(place.lng).toBeCloseTo(lng, 7)
    // `jstskToWgs84` returns `lat` before `lng`, and reversing its values gives the longitude
    // first; changing the order of those keys would break this. The two shifts differ in their
    // last digits, hence a metre of leeway.
    const metre = oturf.distance([lng, lat], Object.values(orProj4.jstskToWgs84(-x, -y)).reverse(), { units: 'meters' })
    expect(metre).toBeLessThan(1)
  })

  test('registry outlines', () => {
    const around = '-743000 -1043000, -742900 -1043000, -742900 -1042900, -743000 -1042900, -743000 -1043000'
    // 10 m by 10 m, or 0.01 ha: the polygon keeps 0.99 ha, and the second part of the multipolygon
    // fills the hole up to 1 ha again.
    const hole = '-742990 -1042990, -742980 -1042990, -742980 -1042980, -742990 -1042980, -742990 -1042990'
    const one = EagriGeometry.jstskWktToWgs84GeoJson(`POLYGON ((${around}), (${hole}))`)
    const two = EagriGeometry.jstskWktToWgs84GeoJson(`MULTIPOLYGON(((${around}),(${hole})),((${hole})))`)
    expect([one.type, two.type]).toEqual(['Polygon', 'MultiPolygon'])
    expect(hectares(one)).toBeCloseTo(0.99, 3)
    expect(hectares(two)).toBeCloseTo(1, 3)
    expect(EagriGeometry.geometryToWgsGeometryOld(`POLYGON ((${around}), (${hole}))`)[1]).toHaveLength(5)
    expect(() => EagriGeometry.jstskWktToWgs84GeoJson('LINESTRING (1 2, 3 4)')).toThrow('Not an outline')
  })
})

describe('joining and cutting', () => {
  const field = rectangle(prague, 100)
  // Begins 100 m east of the field's corner, so the two share a whole side. It adds 50 m by 100 m,
  // or 0.5 ha, and a shared side alone is no overlap.
  const neighbour = rectangle([1_043_000, 742_900], 50, 100)

  test('neighbours join and do not overlap', () => {
    const joined = oturf.union(field, neighbour)
    expect(joined?.geometry.type).toBe('Polygon')
    expect(hectares(joined)).toBeCloseTo(1.5, 3)
    expect(oturf.intersect(field, neighbour)).toBeNull()
    expect(hectares(oturf.difference(field, neighbour))).toBeCloseTo(1, 3)
  })

  test('an outline that crosses itself takes no land away from what it lies on', () => {
    const [a, b, c, d] = field.coordinates[0]!
    // Swapping two corners makes a bow tie of two triangles, 0.25 ha each, that meet in the middle
    // of the field. Cutting it out therefore leaves 0.5 ha.
    const crossing: Polygon = { type: 'Polygon', coordinates: [[a!, c!, b!, d!, a!]] }
    expect(hectares(oturf.union(field, crossing))).toBeCloseTo(1, 3)
    expect(hectares(oturf.union(crossing, field))).toBeCloseTo(1, 3)
    expect(hectares(oturf.difference(field, crossing))).toBeCloseTo(0.5, 3)
  })

  test('a hole in one field is filled by another, and reaches over no outline', () => {
    const hole = rectangle([1_042_980, 742_980], 20).coordinates[0]!
    // Starts 90 m from the west side and is 20 m wide, so half of it lies beyond the field. Only
    // the inner 10 m by 20 m count: 1 - 0.02 = 0.98 ha.
    const tooFar = rectangle([1_042_950, 742_910], 20).coordinates[0]!
    const withHole: Polygon = { type: 'Polygon', coordinates: [field.coordinates[0]!, hole] }
    expect(hectares(oturf.union(withHole, null))).toBeCloseTo(0.96, 3)
    expect(hectares(oturf.union(withHole, { type: 'Polygon', coordinates: [hole] }))).toBeCloseTo(1, 3)
    const overEdge: Polygon = { type: 'Polygon', coordinates: [field.coordinates[0]!, tooFar] }
    expect(hectares(oturf.union(overEdge, null))).toBeCloseTo(0.98, 3)
  })

  test('strips are cut out of a field when they are active, also those of several parts', () => {
    // Strips `a` and `b` take 0.1 ha each, the two squares of `c` 0.02 ha together. The active
    // ones leave 1 - 0.12 = 0.88 ha; passing `false` cuts out `b` as well and leaves 0.78.
    const buffers = {
      a: { polygon: rectangle(prague, 10, 100), active: true },
      b: { polygon: rectangle([1_043_000, 742_950], 10, 100), active: false },
      c: {
        polygon: oturf.unionAll([rectangle([1_043_000, 742_920], 10), rectangle([1_042_950, 742_920], 10)])?.geometry,
        active: true,
      },
    }
    expect(hectares(JstsFieldHelpers.calculateFieldGeometryWithoutBuffers3(field, buffers))).toBeCloseTo(0.88, 3)
    expect(hectares(JstsFieldHelpers.calculateFieldGeometryWithoutBuffers3(field, buffers, false))).toBeCloseTo(0.78, 3)
    // With `b` cut out too, the land has three rings: the part west of `b`, the part east of it,
    // and the hole left by the upper square of `c`.
    expect(JstsFieldHelpers.calculateFieldGeometryWithoutBuffers({ polygon: field }, buffers, false)).toHaveLength(3)
  })
})

describe('what a width means', () => {
  const start: Position = [15, 50]
  // Degrees in one kilometre at 50° north, where a degree of longitude is much shorter than one of
  // latitude.
  const kilometre = { east: 1 / 71.696, north: 1 / 111.229 }
  const eastward = [start, [15 + kilometre.east, 50]]
  const northward = [start, [15, 50 + kilometre.north]]

  test.each([
    ['east', eastward],
    ['north', northward],
  ])('a track to the %s has it on each side, a drawn line as a whole', (_, line) => {
    // The round ends make a full circle of 3 m radius, about 0.0028 ha, which is more than the
    // tolerance of 0.0005 ha.
    const ends = (Math.PI * 3 ** 2) / 10_000
    expect(hectares(JstsFieldHelpers.getBufferGeoJsonFromLineCoords(line, 3))).toBeCloseTo(0.6 + ends, 3)
    // Here 3 m is the whole width, so the radius is 1.5 m and the ends cover a quarter as much.
    expect(hectares(JstsFieldHelpers.getBufferGeoJsonFromLineCoordsTurf(line, 3))).toBeCloseTo(0.3 + ends / 4, 3)
    expect(hectares(oturf.buffer({ type: 'LineString', coordinates: line }, 3, { units: 'meters' }))).toBeCloseTo(
      0.6 + ends,
      3,
    )
  })

  test('along a border it lies inside, and a narrow field is all strip', () => {
    const field = rectangle(prague, 100)
    expect(hectares(JstsFieldHelpers.getBufferGeoJsonFromFieldShape(field, -10))).toBeCloseTo(0.36, 3)
    // 60 m from every side is past the middle of a 100 m field, so no inside remains and the strip
    // is the whole field.
    expect(hectares(JstsFieldHelpers.getBufferGeoJsonFromFieldShape(field, -60))).toBeCloseTo(1, 3)
    expect(hectares(oturf.buffer(field, -10, { units: 'meters' }))).toBeCloseTo(0.64, 3)
    // Without `units` the distance is in kilometres: -0.06 is 60 m inwards, which leaves nothing.
    expect(oturf.buffer(field, -0.06)).toBeNull()
  })

  // Points are metres right and up from the field's corner, the strip is 20 m wide. On the border
  // all of it falls inside: 100 m by 20 m is 0.2 ha. A brook 4 m outside leaves 16 m, or 0.16 ha.
  // The line that ends in the field takes 40 m by 20 m and a half circle of 10 m radius, about
  // 0.096 ha, which passes as 0.1.
  test.each([
    ['on the border', 0.2, [0, 0], [100, 0]], // prettier-ignore
    ['on the border and beyond the field', 0.2, [-40, 0], [140, 0]], // prettier-ignore
    ['by a brook beside it', 0.16, [-10, -4], [110, -4]], // prettier-ignore
    ['around a corner that was cut by hand', 0.362, [0, 0], [98, 0], [100, 2], [100, 100]], // prettier-ignore
    ['through the field', 0.2, [-10, 50], [110, 50]], // prettier-ignore
    ['from the border into the field', 0.1, [50, 0], [50, 40]], // prettier-ignore
  ] as [string, number, ...[number, number][]][])('a line %s has %d ha of it', (_, taken, ...line) => {
    const [[south, west], field] = [prague, rectangle(prague, 100)]
    const path = line.map(([right, up]) => orProj4.jstskToWgs84(up - south, right - west))
    const polygon = JstsFieldHelpers.getBufferGeoJsonFromLinePath(path, 20, field)!
    const rest = JstsFieldHelpers.calculateFieldGeometryWithoutBuffers3(field, { brook: { polygon, active: true } })
    expect(1 - hectares(rest)).toBeCloseTo(taken, 2)
  })

  test('a track without points covers nothing', () => {
    expect(hectares(JstsFieldHelpers.getBufferGeoJsonFromLineLatLngLit([], 3))).toBe(0)
    expect(hectares(JstsFieldHelpers.getBufferGeoJsonFromLineLatLngLit([null, { lat: NaN, lng: 15 }], 3))).toBe(0)
    expect(JstsFieldHelpers.getBufferGeoJsonFromLineCoordsTurf([start], 3)).toBeNull()
  })
})
