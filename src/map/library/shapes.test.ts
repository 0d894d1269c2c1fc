// @vitest-environment jsdom
import type { Position } from 'geojson'
import { beforeAll, describe, expect, test, vi } from 'vitest'
import { event } from '../engine/events.ts'
import { MVCArray, MVCObject } from '../engine/mvc.ts'
import { LatLng, LatLngBounds, Point } from '../engine/positions.ts'
import { spherical } from '../engine/spherical.ts'
import { BufferMapManager } from './bufferMapManager.ts'
import { landOfRings } from './extensions.ts'
import { GoogleGeoJson, type MapShape, woundPaths } from './googleGeoJson.ts'
import { useMaps } from './maps.ts'
import { setOwner } from './mapOwners.ts'
import { nearestPlace } from './snapping.ts'
import { createEncodings, OrStaticMap } from './staticMap.ts'
import { fieldLabelMarkerFactory, textIcon } from './textIcons.ts'
import { watchVertices } from './vertices.ts'

/**
 * Takes the place of markers, lines and polygons alike: whatever options it is given can be read
 * back with get.
 */
class Shape extends MVCObject {
  constructor(options: object) {
    super()
    this.setValues(options)
  }
}

beforeAll(() => {
  const shapes = { Marker: Shape, Polyline: Shape, Polygon: Shape }
  useMaps({ ...shapes, LatLng, LatLngBounds, Point, MVCArray, event, geometry: { spherical } } as never)
})

/**
 * A closed ring, longitude first, running counterclockwise from its south-west corner, which is
 * repeated at the end.
 */
const square = (west: number, south: number, side: number): Position[] => [
  [west, south],
  [west + side, south],
  [west + side, south + side],
  [west, south + side],
  [west, south],
]

describe('outlines on the map', () => {
  // The shoelace sum, whose sign tells the direction: square(0, 0, 10) gives 200, and its reverse
  // -200. Only the sign is used.
  const doubledArea = (ring: { lat: number; lng: number }[]) =>
    ring.reduce((sum, to, i) => {
      // For the first corner at(-1) is the last one, so rings that are not closed, like those of
      // the U, get their closing side too.
      const from = ring.at(i - 1)!
      return sum + from.lng * to.lat - to.lng * from.lat
    }, 0)

  test.each([
    ['a hole drawn the same way', [square(0, 0, 10), square(2, 2, 2)]],
    ['a hole drawn the other way', [square(0, 0, 10), square(2, 2, 2).reverse()]],
    ['two holes drawn apart', [square(0, 0, 10), square(2, 2, 2), square(6, 6, 2).reverse()]],
    [
      'a field bent like a U around its hole',
      [
        [
          [0, 0],
          [10, 0],
          [10, 10],
          [9, 10],
          [9, 1],
          [1, 1],
          [1, 10],
          [0, 10],
        ],
        [
          [4, 0.3],
          [4, 0.7],
          [6, 0.7],
          [6, 0.3],
        ],
      ],
    ],
  ])('%s is wound against its outline', (_, rings) => {
    // Only the contrast between outline and holes is checked; the outline may run either way.
    const [outline, ...holes] = woundPaths([rings]).map(ring => Math.sign(doubledArea(ring)))
    expect(holes).toEqual(holes.map(() => -outline!))
  })

  test('rings become land again: parts, holes, and a part that lies in a hole', () => {
    // From outside in, the third ring holds the first, which holds the fourth. Counting the rings
    // around each gives 0 for the second and third, 1 for the first and 2 for the fourth: even
    // ones begin a part, odd ones are holes.
    const rings = [square(2, 2, 6), square(20, 0, 5), square(0, 0, 10), square(4, 4, 1)]
    const land = landOfRings(rings)
    expect(land).toEqual({
      type: 'MultiPolygon',
      coordinates: [[rings[1]], [rings[2], rings[0]], [rings[3]]],
    })
  })

  test.each([
    [
      { type: 'Feature', properties: null, geometry: { type: 'Point', coordinates: [1, 2] } },
      /missing "properties" or/,
    ],
    [{ type: 'FeatureCollection' }, /missing "features"/],
    [{ type: 'Polygon' }, /missing "coordinates"/],
    [{ type: 'Circle', coordinates: [] }, /GeoJSON object must be one of/],
  ])('%j is told as an error', (given, message) => {
    // The error comes back as a value and is not thrown, so callers have to look at the type of
    // what they get.
    expect(GoogleGeoJson(given as never)).toEqual({ type: 'Error', message: expect.stringMatching(message) as string })
  })

  test('a collection keeps the good features and their properties beside the bad', () => {
    const good = { type: 'Feature', properties: { code: 7 }, geometry: { type: 'Point', coordinates: [15, 49] } }
    const made = GoogleGeoJson({
      type: 'FeatureCollection',
      features: [good, { ...good, geometry: { type: 'X' } }],
    } as never)
    // The results keep the order of the features, with the error in the place of the bad one. The
    // position is also turned round, from [15, 49] to lat 49 and lng 15.
    const [marker, error] = made as [MapShape, object]
    expect(marker.get('geojsonProperties')).toEqual({ code: 7 })
    expect(marker.get('position')).toEqual({ lat: 49, lng: 15 })
    expect(error).toMatchObject({ type: 'Error' })
  })
})

describe('snapping', () => {
  // Turns metres into degrees of latitude, so at(3) lies three metres north of at(0).
  const at = (metresNorth: number, lng = 15) => new LatLng(49 + metresNorth / 111_319.49, lng)

  test('takes the nearest place within reach, and of equals the first', () => {
    // near and twin are equal places but separate objects, and toBe tells them apart.
    const [near, twin, far] = [at(3), at(3), at(4)]
    expect(nearestPlace([far, near, twin], at(0), 5)).toBe(near)
    expect(nearestPlace([far], at(0), 3.9)).toBeNull()
    // Leaving out near also leaves out the place half a millimetre from it, so the one at four
    // metres wins.
    expect(nearestPlace([near, at(2.9995), far], at(0), 5, [near])).toBe(far)
    expect(nearestPlace([], at(0), 5)).toBeNull()
  })

  test('a corner dropped near a neighbour takes its place, told once, and a closed ring stays closed', () => {
    // The first and last corners are the same place, which makes this a closed ring of four sides.
    const path = new MVCArray([at(0), at(100), at(100, 15.001), at(0, 15.001), at(0)])
    const neighbour = at(-3)
    const told: number[] = []
    watchVertices(
      [path as never],
      place => nearestPlace([neighbour], place, 5),
      () => told.push(path.getLength()),
    )
    // The corner lands one metre from the neighbour, within the reach of five. Snapping replaces
    // it and the closing corner as well, and these further changes must not be told again: told
    // holds a single entry, the unchanged length 5.
    path.setAt(0, at(-2))
    expect(path.getAt(0)).toBe(neighbour)
    expect(path.getAt(4)).toBe(neighbour)
    expect(told).toEqual([5])
  })
})

describe('labels', () => {
  // The anchor is half the width rounded up, as 81 gives 41, which centres the label on its place.
  test.each([
    ['12,345', 'ha', 81, 41],
    ['1', 'ha', 41, 21],
    ['12.3456', 'ha', 89, 45],
    ['12.3456', '', 71, 36],
  ])('%s %s is %d pixels wide', (text, unit, width, anchor) => {
    const icon = textIcon(text, unit)
    expect(decodeURIComponent(icon.url)).toContain(`width="${width}"`)
    expect(icon.anchor).toMatchObject({ x: anchor, y: -10 })
  })

  // Width does not grow evenly: the step from 20 to 30 letters adds 72 pixels, the next ten only
  // 60.
  test.each([
    [20, 178],
    [30, 250],
    [40, 310],
  ])('a field name of %d letters makes a label of %d pixels', (letters, width) => {
    // A bare # in a data address would start its fragment and cut the picture short, so a name
    // made of nothing else shows that the text is encoded.
    const icon = fieldLabelMarkerFactory('', '#'.repeat(letters), '', '')!.get('icon') as google.maps.Icon
    expect(icon.url).not.toContain('#')
    expect(decodeURIComponent(icon.url)).toContain(`width="${width}"`)
  })

  test('a field of which nothing is known has no label', () => {
    // The third argument alone is not enough for a label.
    expect(fieldLabelMarkerFactory('', '', '4501', '')).toBeUndefined()
  })
})

describe('map pictures', () => {
  test('an outline is encoded as the map services read it, and closed', () => {
    // the example of the format's own description, with the way back to its start
    const ring = [
      [-120.2, 38.5],
      [-120.95, 40.7],
      [-126.453, 43.252],
    ]
    // Rings have longitude first, while the encoded text starts with the latitude, 38.5. The
    // pattern is tied to the beginning only, leaving room for the closing side after it.
    expect(createEncodings(ring)).toMatch(/^_p~iF~ps\|U_ulLnnqC_mqNvxq`@/)
  })

  test('land of several parts has an outline for each, and a hole one of its own', () => {
    const coordinates = [[square(0, 0, 1)], [square(5, 5, 3), square(6, 6, 1)]]
    expect(new OrStaticMap([{ coordinates }]).paths.match(/&path=/g)).toHaveLength(1 + 3)
  })

  // Up to 2000 corners go unchanged. With 2001, taking every second one, from 0 to 2000, leaves
  // 1001, and both ends are kept.
  test.each([
    [2000, 2000],
    [2001, 1001],
  ])('%d corners are sent as %d', (given, sent) => {
    const ring = Array.from({ length: given }, (_, i): Position => [i / 1e4, 0])
    expect(new OrStaticMap([{ coordinates: [ring] }]).polygons[0]!.coordinates[0]).toHaveLength(sent)
  })
})

test('a line that is being drawn may begin on the line of a strip', () => {
  const [map, passed] = [{} as google.maps.Map, vi.fn()]
  // Reports whether the map wants the clicks for itself, and records those handed on to it.
  const owner = { registerMapObject() {}, removeObjects() {}, takesClicks: false, passClick: passed }
  setOwner(map, owner as never)
  const path = new MVCArray([new LatLng(49, 15), new LatLng(49.001, 15.001)])
  // The strip manager needs a line with a path and the usual setters; being a Shape, it can also
  // receive events.
  const line = Object.assign(new Shape({}), { getPath: () => path, setOptions() {}, setMap() {} })
  const pressed = vi.fn()
  const strips = new BufferMapManager(map, { type: 'Polygon', coordinates: [square(15, 49, 0.01)] }, pressed)
  strips.createNewBufferFromPolyline(line as never)
  event.trigger(line, 'click', {})
  // While the map takes no clicks, a press on the line goes to the strip's own handler, with 'new'
  // for a strip just made.
  expect([pressed.mock.calls, passed.mock.calls]).toEqual([[['new']], []])
  // Changed after the listener was added, so the second click shows that the flag is read anew
  // each time: the handler's count stays at 1 and the map gets the click.
  owner.takesClicks = true
  event.trigger(line, 'click', {})
  expect([pressed.mock.calls.length, passed.mock.calls.length]).toEqual([1, 1])
})
