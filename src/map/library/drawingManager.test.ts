// @vitest-environment jsdom
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { type Land, outlineFault, oturf, type Place, TurfHelpers } from '../../core/data/geometry/index.ts'
import { session } from '../../platform/browser.ts'
import { publicSettings } from '../../platform/data.ts'
import { type DrawingEvent, DrawingManager, type DrawnKind } from './drawingManager.ts'
import type { Map as EngineMap } from '../engine/map.ts'
import { orv_getGeoJson } from './extensions.ts'
import type { ExtGoogleMap } from './extGoogleMap.ts'
import { maps, useMaps } from './maps.ts'
import { cornerHistory } from '../store/cornerHistory.ts'
import { removeCorners } from './vertices.ts'

/**
 * The map is built once and outlives each test, so whatever a test changes on it has to be put
 * back by beforeEach or by the test itself. The pencil and the list of finished shapes are new for
 * each test.
 */
let fam: ExtGoogleMap
let map: google.maps.Map
let pencil: DrawingManager
let drawn: [DrawnKind, number][]

// The order matters: the stubs and settings stand before the engine and the map class are imported
// here, and useMaps runs before the map is built. Above, both modules are imported as types only,
// which loads nothing.
beforeAll(async () => {
  // what a browser has and the imitation lacks: a size and a pen
  const pen: object = new Proxy({}, { get: () => () => pen, set: () => true })
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
    },
  )
  // Later tests pass whether a mouse is used as the value of matches, so true makes the mouse the
  // default here. A test that plays a finger sets false and has to put true back.
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  // jsdom lays nothing out and reports a size of zero. The 800 by 600 given here is the same size
  // that the tests with pointer moves return from getBoundingClientRect.
  Object.defineProperties(HTMLElement.prototype, {
    clientWidth: { value: 800 },
    clientHeight: { value: 600 },
    setPointerCapture: { value: () => {} },
  })
  // Whatever is read from this pen is a function that returns the pen again, and whatever is
  // assigned is accepted, so any chain of canvas calls runs without drawing anything.
  HTMLCanvasElement.prototype.getContext = () => pen as never
  publicSettings.ui = { showFixedButtonItemsMaxCount: 0, areaStoreDigits: 4 }
  const [{ loadMaps }, { ExtGoogleMap }] = await Promise.all([
    import('../engine/index.ts'),
    import('./extGoogleMap.ts'),
  ])
  useMaps(await loadMaps({}))
  fam = new ExtGoogleMap(document.body)
  map = fam.map
})

beforeEach(() => {
  // The pencil of the test before would go on hearing the clicks on the shared map. There is none
  // yet before the first test, hence the question mark.
  pencil?.setMap(null)
  fam.removeAllMapObjects()
  fam.setCenter({ lat: 49, lng: 15 })
  // Some tests zoom in, one of them as far as 20, while the distances in metres and pixels below
  // are worked out for 15.
  fam.setZoom(15)
  session.set('snackbartext', '')
  drawn = []
  pencil = new DrawingManager({
    drawingMode: 'polygon',
    drawingControl: true,
    drawingControlOptions: {
      position: maps.ControlPosition.TOP_CENTER,
      drawingModes: ['marker', 'polygon', 'polyline'],
    },
  })
  // Notes the kind and the number of corners of each finished shape. A marker has no path and
  // counts as 1, so a triangle and then a marker give polygon 3 and marker 1.
  pencil.addListener('overlaycomplete', ({ type, overlay }: DrawingEvent) =>
    drawn.push([type, 'getPath' in overlay ? overlay.getPath().getLength() : 1]),
  )
  pencil.setMap(map)
})

/**
 * Latitude first, then longitude: a rectangle of about 111 m northward and 73 m eastward. The
 * tests pick its corners by index, so their order is part of what is expected below.
 */
const corners = [
  [49, 15],
  [49.001, 15],
  [49.001, 15.001],
  [49, 15.001],
]
/**
 * Triggers the event on the map itself and goes through no element of the page, so neither pixels
 * nor the size of the map play a part.
 */
function click(...which: number[]) {
  for (const i of which) maps.event.trigger(map, 'click', { latLng: new maps.LatLng(corners[i]![0]!, corners[i]![1]) })
}
const tool = (name: string) => document.querySelector<HTMLElement>(`[title="map.draw.${name}"]`)

// Clicks 0 and 1 count, click 3 falls while the move tool is chosen, and click 2 adds the third
// corner. Had click 3 counted there would be four, and had the change of tool dropped the shape,
// only one.
test('a shape waits while the map is moved, and is drawn on from where it was', () => {
  click(0, 1)
  tool('move')!.click()
  click(3)
  tool('polygon')!.click()
  click(2)
  tool('done')!.click()
  expect(drawn).toEqual([['polygon', 3]])
})

// With three corners the polygon is closed and click 3 sets a marker. With two, the marker tool is
// refused with a message, the polygon stays open, and click 3 becomes its third corner.
test.each([
  [
    'ends a shape that is one',
    [0, 1, 2],
    [
      ['polygon', 3],
      ['marker', 1],
    ],
    '',
  ],
  ['waits for one that has too few corners', [0, 1], [['polygon', 3]], 'map.draw.unfinished'],
])('another tool %s', (_, clicked, expected, told) => {
  click(...clicked)
  tool('marker')!.click()
  expect(session.get('snackbartext')).toBe(told)
  click(3)
  pencil.complete()
  expect(drawn).toEqual(expected)
})

const at = ([lat = 0, lng = 0]: number[]) => new maps.LatLng(lat, lng)

/**
 * A press without a move in between, so it is a click and not a drag. The pointer's fields are
 * laid on a mouse event, and pointerType is what the drawing control reads to tell a finger from a
 * mouse.
 */
function press(element: Element, pointerType = 'mouse') {
  const pointer = { pointerId: 1, isPrimary: true, pointerType }
  for (const name of ['pointerdown', 'pointerup'])
    element.dispatchEvent(Object.assign(new MouseEvent(name, { bubbles: true }), pointer))
}

test('a field that is drawn after its neighbour begins and ends at the same corner', () => {
  // Takes the pencil of beforeEach off the map, or it would draw along with the control's own
  // drawing manager on the same clicks.
  pencil.setMap(null)
  const control = fam.getDrawingControl()
  control.enableDrawing(['polygon'], 'polygon', undefined, { polygonOptions: { editable: true } })
  click(0, 1, 2)
  control.complete()
  const grip = document.querySelector('.orv-grip:not(.orv-grip-edge)')!
  press(grip)
  // The first press on the grip has already set corner one at longitude 15, and these two clicks
  // follow west of it. The second press closes the shape and adds no fourth corner, so three
  // longitudes are expected.
  for (const place of [[49, 14.999], [49.001, 14.999]]) maps.event.trigger(map, 'click', { latLng: at(place) }) // prettier-ignore
  press(grip)
  const [first, second] = control.getDrawnObjects().map(({ overlay }) => (overlay as google.maps.Polygon).getPath())
  expect(second?.getArray().map(place => place.lng())).toEqual([15, 14.999, 14.999])
  expect(first!.getArray().some(corner => corner.equals(second!.getAt(0)))).toBe(true)
})

// The last number counts the corners of the open shape. A finger on a grip is ignored while a
// shape may still begin, as it may be about to pull the corner. With one corner set, the same
// press adds the second.
test.each([
  ['begins the next shape for a mouse', 'mouse', [], 1],
  ['is only held by a finger', 'touch', [], 0],
  ['is the next corner of what a finger draws', 'touch', [[49, 14.999]], 2],
])('a corner of a finished shape %s', (_, pointerType, begun, drawnSince) => {
  pencil.setMap(null)
  const control = fam.getDrawingControl()
  control.enableDrawing(['polygon'], 'polygon', undefined, { polygonOptions: { editable: true } })
  click(0, 1, 2)
  control.complete()
  for (const place of begun) maps.event.trigger(map, 'click', { latLng: at(place) })
  press(document.querySelector('.orv-grip:not(.orv-grip-edge)')!, pointerType)
  expect(control.corners).toHaveLength(drawnSince)
})

// The change listeners have to hang on each ring. If they hung on the outline alone, moving a
// corner of ring 1 would neither report a change nor renew the points to snap to.
test('a corner of a hole that is moved counts as the outline does', () => {
  const ring = (from: number, to: number) =>
    [[from, from], [from, to], [to, to], [to, from]].map(([lat = 0, lng = 0]) => ({ lat: 49 + lat, lng: 15 + lng })) // prettier-ignore
  const control = fam.getDrawingControl()
  const changed = vi.fn()
  control.renderPolygon([ring(0, 0.01), ring(0.004, 0.006)], changed)
  fam.setSnapListeners(control.polygon!)
  const hole = control.polygon!.getPaths().getAt(1)
  hole.setAt(0, at([49.003, 15.003]))
  expect(changed).toHaveBeenCalledWith(control.polygon)
  expect(fam.snapablePoints.map(place => place.lat())).toContain(49.003)
})

const inside = [49.0005, 15.0005]
/**
 * The point lies in the middle of the rectangle of corners, so a press on its pin is also a click
 * inside a field with that outline. The marker returned is the first that the control holds.
 */
function putSoilPoint(): google.maps.Marker {
  const [lat = 0, lng = 0] = inside
  const AZPBOD = { geometry: { lat, lng }, MERENI: {} }
  fam.getAzzpPointsControl().addAzzpPoints({ item: { ZAVAZEK: { PUDNIBLOK: { AZPBOD } } } })
  return fam.getAzzpPointsControl().points[0]!
}
const pressPin = (pin: google.maps.Marker) => maps.event.trigger(pin, 'click', { latLng: pin.getPosition() })
const windows = () => document.querySelectorAll('.orv-window').length

// The columns after the name say whether the pencil draws, what isDrawnOn answers, how many
// windows open and how many corners are begun. In the second case the press becomes the first
// corner and no window opens.
test.each([
  ['opens its window', false, false, 1, 0],
  ['is no more than a place for whoever draws', true, true, 0, 1],
  ['stays shut beside an outline that is being changed', false, true, 0, 0],
])('a point where soil was tested %s', (_, draws, isDrawnOn, opened, begun) => {
  pencil.setDrawingMode(draws ? 'polygon' : null)
  fam.isDrawnOn = () => isDrawnOn
  pressPin(putSoilPoint())
  expect([windows(), pencil.corners.length]).toEqual([opened, begun])
  // The function was replaced on the map that all tests share, so it must answer false again for
  // those that follow.
  fam.isDrawnOn = () => false
})

test('a hole is cut around what has a pin there, and the map comes close enough to hold its corners', () => {
  pencil.setDrawingMode(null)
  const editor = fam.getFieldEditControl()
  editor.editField([corners.map(([lat = 0, lng = 0]) => ({ lat, lng }))])
  editor.setInsertHoleMode()
  // The field ends at latitude 49.001, so this click misses it and cuts nothing. The mode stays on
  // after a miss: the press on the pin cuts the hole without setting it again.
  maps.event.trigger(map, 'click', { latLng: at([49.002, 15]) })
  expect(editor.getPaths()).toHaveLength(1)
  pressPin(putSoilPoint())
  expect([editor.getPaths().length, windows()]).toEqual([2, 0])
  expect(fam.getZoom()).toBe(20)
})

describe('what is cut out of a field is taken away', () => {
  /** Metres to the east and the north of a corner. */
  const place = ([x = 0, y = 0]: number[]) => ({ lat: 49 + y / 111_210, lng: 15 + x / 73_170 })
  // The first corner is repeated at the end, as GeoJSON wants its rings closed.
  const ring = (west: number, south: number, side: number) =>
    [[0, 0], [side, 0], [side, side], [0, side], [0, 0]].map(([x = 0, y = 0]) => place([west + x, south + y])) // prettier-ignore
  function edit(...parts: ReturnType<typeof ring>[][]) {
    const editor = fam.getFieldEditControl()
    // The flat list of paths no longer tells which part a ring belongs to. The MultiPolygon keeps
    // that, which is what tells a hole of the first part from an island that is a part of its own.
    const coordinates = parts.map(rings => rings.map(one => one.map(({ lat, lng }) => [lng, lat])))
    editor.editField(parts.flat(), [], undefined, { type: 'MultiPolygon', coordinates })
    const cutAt = (x: number, y: number) => {
      editor.setInsertHoleMode()
      maps.event.trigger(map, 'click', { latLng: new maps.LatLng(place([x, y])) })
    }
    return { editor, cutAt, squareMetres: () => oturf.area(editor.getEditedPolygon()) }
  }
  // a new hole has some 7.3 x 11.1 m
  const hole = 7.317 * 11.121

  // A hole is centred on the click, so one metre from the border half its width and one metre more
  // lie inside: 0.5 + 1 / 7.317 is 0.64, or about 52 of its 81 square metres. In the corner the
  // same holds for both directions, which leaves about 31. The comparison allows 5 square metres.
  test.each([
    ['in the middle', [50, 50], 10_000 - hole],
    ['a metre from the border', [1, 50], 10_000 - hole * (0.5 + 1 / 7.317)],
    ['in a corner', [1, 1], 10_000 - hole * (0.5 + 1 / 7.317) * (0.5 + 1 / 11.121)],
  ])('%s', (_, [x = 0, y = 0], left) => {
    const { cutAt, squareMetres, editor } = edit([ring(0, 0, 100)])
    cutAt(x, y)
    expect(squareMetres()).toBeCloseTo(left, -1)
    expect(outlineFault(editor.getEditedPolygon())).toBeUndefined()
  })

  test('also where a stored hole is moved over the border, and from the part around it alone', () => {
    // an island in the hole of the first part
    const { editor, cutAt, squareMetres } = edit([ring(0, 0, 100), ring(20, 20, 60)], [ring(30, 30, 40)])
    expect(squareMetres()).toBeCloseTo(10_000 - 3600 + 1600, -1)
    // One metre inside the western border of the island, which begins at 30. The rest of the new
    // hole falls into the stored hole, where there is nothing left to take, so only about 52
    // square metres go.
    cutAt(31, 50)
    expect(squareMetres()).toBeCloseTo(10_000 - 3600 + 1600 - hole * (0.5 + 1 / 7.317), -1)
    const corners = editor.polysnapper!.polygon()!.getPaths().getAt(1)
    // Corners 0 and 3 are the western ones of the stored hole, and both go from 20 to 80 m west of
    // the field. Inside the field the hole now reaches from 0 to 80 and is 60 high, hence 4800
    // instead of 3600.
    for (const [i, x] of [[0, -80], [3, -80]] as const) corners.setAt(i, new maps.LatLng(place([x, i ? 80 : 20]))) // prettier-ignore
    expect(squareMetres()).toBeCloseTo(10_000 - 4800 + 1600 - hole * (0.5 + 1 / 7.317), -1)
  })

  test('until it has only two corners', () => {
    const { editor, cutAt } = edit([ring(0, 0, 100)])
    cutAt(50, 50)
    const polygon = editor.polysnapper!.polygon()!
    // Two corners are taken from the hole. What is left encloses no area, so the ring must be
    // missing from the result and only the outline remains.
    for (const _ of 'ab') maps.event.trigger(polygon, 'rightclick', { path: 1, vertex: 1 })
    expect(editor.getEditedPolygon()!.coordinates).toHaveLength(1)
  })
})

describe('what looks like one corner of a field is one for whoever', () => {
  /** Rings in metres from a corner of the land; 100 of them are 32 pixels. */
  const place = ([x = 0, y = 0]: readonly number[]) => ({ lat: 49 + y / 111_210, lng: 15 + x / 73_170 })
  /** A square, in place of whose last corner but one others may stand. */
  const square = (...corners: number[][]): number[][] => [[0, 0], [100, 0], ...corners, [0, 100]]
  // A second part 20 cm east of the first, as a cut leaves it. At this zoom that is less than a
  // tenth of a pixel, so the two corners at the north look like one.
  const besideCut = [[100.2, 0], [200, 0], [200, 100], [100.2, 100]] // prettier-ignore
  type Case = [name: string, rings: number[][][], pulled: number, left: number]
  // The corner at 100, 100 is pulled to 200, 200, which makes 20,000 square metres of the square,
  // and without it a triangle of 5000 is left. A corner ten metres away is 3 pixels off and stays,
  // hence 15,500 and 9500. Across the cut both parts change, and their areas add up.
  const cases: Case[] = [
    ['alone', [square([100, 100])], 20_000, 5000],
    ['measured a second time', [square([100, 100], [99.999, 100])], 20_000, 5000],
    ['left by an arc', [square([100, 99], [99.9, 99.6], [99.6, 99.9], [99, 100])], 20_000, 5000],
    ['ten metres from another one', [square([100, 90], [100, 100])], 15_500, 9500],
    ['across the cut from another part', [square([100, 100]), besideCut], 30_000, 10_000],
  ]
  /** Square metres; what two parts have in common counts once. */
  const covered = (land: Land | null) => oturf.area(oturf.union(land, null))
  /** A field with its grip for the corner, which is told of a press, moves and a release there. */
  async function hold(rings: Case[1]) {
    const editor = fam.getFieldEditControl()
    const changed = vi.fn()
    const coordinates = rings.map(ring => [ring.map(place).map(({ lat, lng }) => [lng, lat])])
    const paths = rings.map(ring => ring.map(place))
    editor.editField(paths, [], changed, { type: 'MultiPolygon', coordinates })
    await Promise.resolve() // its grips are drawn once for all changes in a row
    // With the map at the origin of the page, clientX and clientY equal the container's pixels
    // computed below.
    vi.spyOn(map.getDiv(), 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 800, 600))
    const { leaflet } = map as unknown as EngineMap
    const { x, y } = leaflet.latLngToContainerPoint(place([100, 100]))
    const grip = [...document.querySelectorAll('.orv-grip')].at(-1)!
    // Pixels count downward, so by is subtracted from y and the hand moves to the north-east: 32
    // pixels are 100 m to the east and 100 m to the north.
    const hand = (name: string, by = 0) => {
      const at = { clientX: x + by, clientY: y - by, button: 0, bubbles: true }
      grip.dispatchEvent(Object.assign(new MouseEvent(name, at), { pointerId: 1, isPrimary: true }))
    }
    return { hand, changed, squareMetres: () => covered(editor.getEditedPolygon()) }
  }

  test.each(cases)('pulls it: %s', async (_, rings, pulled) => {
    const { hand, changed, squareMetres } = await hold(rings)
    hand('pointerdown')
    hand('pointermove', 32)
    // The area as it is displayed during the pull. Letting go must yield the same, and as one
    // single change, so the calls made by the moves are cleared first.
    const shown = covered(orv_getGeoJson(changed.mock.lastCall![0] as google.maps.Polygon))
    changed.mockClear()
    hand('pointerup', 32)
    expect(squareMetres()).toBeCloseTo(shown)
    expect(Math.abs(shown - pulled)).toBeLessThan(0.03 * pulled)
    // and it can be taken back at once
    expect(changed).toHaveBeenCalledTimes(1)
  })

  test('pulls it by less than a finger covers, though a neighbour has it too, a hair apart', async () => {
    vi.stubGlobal('matchMedia', () => ({ matches: false }))
    // The neighbour keeps its corners where the pull starts. If the pulled corner snapped to them
    // it would jump back to its old place, and the area would stay at 10,000.
    fam.addPolygon({ paths: [[100, 100], [99.9995, 100], [100, 900], [900, 900]].map(place), snapable: true }) // prettier-ignore
    const { hand, squareMetres } = await hold([square([100, 100], [99.9995, 100])])
    fam.updateSnapablePoints()
    // 12 pixels are 37.5 m, so the corner ends at 137.5, 137.5 and the field has 13,750 square
    // metres.
    for (const [name, by] of [['pointerdown', 0], ['pointermove', 12], ['pointerup', 12]] as const) hand(name, by) // prettier-ignore
    expect(Math.abs(squareMetres() - 13_750)).toBeLessThan(300)
    vi.stubGlobal('matchMedia', () => ({ matches: true }))
  })

  test.each(cases)('takes it away: %s', async (_, rings, _pulled, left) => {
    const { hand, squareMetres } = await hold(rings)
    hand('contextmenu')
    expect(Math.abs(squareMetres() - left)).toBeLessThan(0.03 * left)
  })
})

test('the corners of a field hold still while it is cut by a line', async () => {
  const grips = () => document.querySelectorAll('.orv-grip').length
  // Counts the grips already on the page, so that the test speaks only of those the field adds.
  const others = grips()
  const editor = fam.getFieldEditControl()
  editor.editField([corners.map(([lat = 0, lng = 0]) => ({ lat, lng }))])
  await Promise.resolve() // they are drawn once for all changes in a row
  expect(grips()).toBeGreaterThan(others)
  editor.setFieldCutMode()
  expect(grips()).toBe(others)
  editor.unsetFieldCutMode()
  expect(grips()).toBeGreaterThan(others)
})

// The line starts one metre west of the field, some 3 m or one pixel from the neighbour's corner.
// Were it caught by a corner 2 m inside, it would start within the field and no longer cross it,
// and one part would come out instead of two.
test.each([
  ['a neighbour that reaches over the border', 2, 2],
  ['a neighbour that ends on the border', 0, 2],
  ['a neighbour beside it', -2, 2],
])('a line that ends beside a field divides it, though there is a corner of %s', (_, over, parts) => {
  /** Metres to the east and the north of the field's corner. */
  const place = ([x = 0, y = 0]: number[]) => ({ lat: 49 + y / 111_210, lng: 15 + x / 73_170 })
  const square = (west: number, east: number, south = 0) =>
    [[west, south], [east, south], [east, 100], [west, 100]].map(place) // prettier-ignore
  fam.addPolygon({ paths: square(-100, over, 50), snapable: true })
  fam.updateSnapablePoints()
  const editor = fam.getFieldEditControl()
  editor.editField([square(0, 100)])
  editor.setFieldCutMode()
  for (const end of [[-1, 51], [110, 60]]) maps.event.trigger(map, 'click', { latLng: new maps.LatLng(place(end)) }) // prettier-ignore
  expect(editor.getNewPolygons()).toHaveLength(parts)
  editor.unsetFieldCutMode()
})

// The reach is measured on the screen. At zoom 15 a pixel is about 3.1 m: the mouse catches at 4 m
// and misses at 6, the finger catches at 50 m (16 pixels) and misses at 70 (22). At zoom 20 a
// pixel is 32 times smaller, so 3 m are some 31 pixels and too far for both.
test.each([
  ['a mouse that points beside it', 15, true, 6, false],
  ['a mouse that points at it', 15, true, 4, true],
  ['a finger that covers it', 15, false, 50, true],
  ['a finger beside it', 15, false, 70, false],
  ['a finger beside it, as the map is close', 20, false, 3, false],
  ['a mouse beside it, as the map is close', 20, true, 3, false],
])('a corner of a neighbour catches %s', (_, zoom, isMouse, metres, isCaught) => {
  vi.stubGlobal('matchMedia', () => ({ matches: isMouse }))
  fam.setZoom(zoom)
  const neighbour = { lat: 49, lng: 15 }
  fam.addPolygon({ paths: [neighbour, { lat: 48.99, lng: 15 }, { lat: 48.99, lng: 14.99 }], snapable: true })
  fam.updateSnapablePoints()
  pencil.setMap(map)
  maps.event.trigger(map, 'click', { latLng: new maps.LatLng({ lat: 49 + metres / 111_210, lng: 15 }) })
  // Being near is not enough: a caught corner takes over the neighbour's latitude exactly.
  expect(pencil.corners[0]!.lat === neighbour.lat).toBe(isCaught)
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
})

// Four ways by which a shape comes onto the map. Each has to join its corners to those around it,
// so one and the same pull is tried on all of them.
test.each<[string, (paths: Place[]) => void]>([
  ['a stored outline', paths => fam.getFieldEditControl().editField([paths])],
  [
    'a shape that is just closed',
    paths => {
      pencil.setMap(null)
      const control = fam.getDrawingControl()
      control.enableDrawing(['polygon'], 'polygon', undefined, { polygonOptions: { editable: true } })
      // The control hands these on to its drawing manager and drops them if there is none, so
      // drawing has to be enabled first.
      control.corners = paths
      control.complete()
    },
  ],
  ['a drawing that is taken up again', paths => void fam.getDrawingControl().putPolygon([paths])],
  ['a field worked out from tracks', paths => fam.getDrawingControl().renderPolygon([paths])],
])('a corner of %s that is moved beside that of a neighbour takes its place', async (_, show) => {
  const neighbour = { lat: 49.001, lng: 15.002 }
  fam.addPolygon({ paths: [neighbour, { lat: 49.002, lng: 15.002 }, { lat: 49.002, lng: 15.003 }], snapable: true })
  fam.updateSnapablePoints()
  // The four ways return different things or nothing, so the new shape is found afterwards as the
  // object with paths that was not there before.
  const before = new Set(fam.mapObjects)
  show(corners.map(([lat = 0, lng = 0]) => ({ lat, lng })))
  await Promise.resolve() // its grips are drawn once for all changes in a row
  vi.spyOn(map.getDiv(), 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 800, 600))
  const pixel = (place: Place) => (map as unknown as EngineMap).leaflet.latLngToContainerPoint(place)
  const [from, to] = [pixel({ lat: 49.001, lng: 15.001 }), pixel(neighbour)]
  const grip = [...document.querySelectorAll('.orv-grip:not(.orv-grip-edge)')].at(-1)!
  for (const [name, { x, y }] of [
    ['pointerdown', from],
    ['pointermove', to.add([1, 0])],
    ['pointerup', to.add([1, 0])],
  ] as const) {
    const at = { clientX: x, clientY: y, button: 0, bubbles: true }
    grip.dispatchEvent(Object.assign(new MouseEvent(name, at), { pointerId: 1, isPrimary: true }))
  }
  const shown = fam.mapObjects.find(object => !before.has(object) && 'getPaths' in object) as google.maps.Polygon
  const places = shown.getPath().getArray()
  expect(places.map(place => place.toJSON())).toContainEqual(neighbour)
})

// The move is step 1 and the first removal step 2. The second right click would leave two corners
// and is refused, so it is no step either. The first undo brings back the removed corner and keeps
// the moved one at 49.005, the second restores the start.
test('a corner of a closed shape that was moved or removed can be had back, and three stay', () => {
  const paths = [[49, 15], [49, 15.01], [49.01, 15.01], [49.01, 15]].map(([lat = 0, lng = 0]) => ({ lat, lng })) // prettier-ignore
  const shape = fam.addPolygon({ paths })
  const corners = () => shape.getPath().getArray().map(place => place.toJSON()) // prettier-ignore
  const state = { creationFieldSteps: 0, isCornerRemoved: false }
  const history = cornerHistory({ state, library: { removeCorners } as never }, () => {})
  history.follow(shape)
  shape.getPath().setAt(1, new maps.LatLng(49.005, 15.01))
  for (const vertex of [2, 2]) maps.event.trigger(shape, 'rightclick', { vertex })
  expect([corners().length, state]).toEqual([3, { creationFieldSteps: 2, isCornerRemoved: true }])
  history.undo()
  expect([corners().length, corners()[1]!.lat]).toEqual([4, 49.005])
  history.undo()
  expect([corners(), state.creationFieldSteps]).toEqual([paths, 0])
})

test('a few square metres that a strip cuts off stay with what they touch', () => {
  const editor = fam.getFieldEditControl()
  // metres: behind a neck that is all strip lies a yard of which 5 x 5 m are left
  const outline = [[0, 0], [0, 100], [100, 100], [100, 20], [140, 20], [140, 29], [169, 29], [169, 0]] // prettier-ignore
  editor.editField([outline.map(([x = 0, y = 0]) => ({ lat: 49 + y / 111_210, lng: 15 + x / 73_170 }))])
  editor.setFieldCutShapeMode()
  editor.changeFieldShapeCutWidth(12)
  const parts = editor.getNewPolygons()!.map(part => TurfHelpers.area(part))
  expect(parts).toHaveLength(2)
  // The areas are in hectares, and three digits allow a difference of 5 square metres. The 25 of
  // the yard would be missed if they belonged to neither part.
  expect(parts[0]! + parts[1]!).toBeCloseTo(TurfHelpers.area(editor.getEditedPolygon()), 3)
})

describe('a line that cuts a field', () => {
  /** Metres to the east and the north. */
  const place = ([x = 0, y = 0]: number[]) => ({ lat: 49 + y / 111_210, lng: 15 + x / 73_170 })
  const part = (west: number, east: number) => [[west, 0], [east, 0], [east, 100], [west, 100]].map(place) // prettier-ignore
  /** Northward, with a bend of six metres. */
  const along = (x: number) => [[x, -9], [x, 20], [x + 6, 50], [x, 80], [x, 109]] // prettier-ignore

  test.each<[string, Place[][], number[][], number[]]>([
    ['on a road and strays beside it', [part(0, 100), part(104, 204)], along(102), [1, 1]],
    ['along the border and strays over it', [part(0, 100)], along(-2), [1]],
    ['across it', [part(0, 100)], along(50), [0.52, 0.48]],
  ])('leaves no piece that is too small to be worked: %s', (_, parts, line, hectares) => {
    const editor = fam.getFieldEditControl()
    const rings = parts.map(ring => [ring.map(({ lat, lng }) => [lng, lat])])
    editor.editField(parts, [], undefined, { type: 'MultiPolygon', coordinates: rings })
    editor.setFieldCutMode()
    for (const corner of line) maps.event.trigger(map, 'click', { latLng: new maps.LatLng(place(corner)) })
    const pieces = editor.getNewPolygons()!.map(piece => Math.round(TurfHelpers.area(piece) * 100) / 100)
    expect(pieces).toEqual(hectares)
    // The editor belongs to the shared map, so a cut mode left on would reach into the next case.
    editor.unsetFieldCutMode()
  })
})
