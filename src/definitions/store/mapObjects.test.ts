// @vitest-environment jsdom
import { flushPromises } from '@vue/test-utils'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { OpenMap } from '../../map/offers.ts'
import { Failure } from '../../platform/data.ts'
import { type CustomObject, CustomObjectsApi } from '../data/customObjects.ts'
import type { ObjectPanel } from './mapObjects.ts'

vi.mock('../../accounts/data/users.ts', async load => ({ ...(await load<object>()), storeLayerVisibility() {} }))
vi.mock('../../platform/data.ts', async load => ({
  ...(await load<object>()),
  // With this right granted, objects are put on the map with their handlers for changing and
  // removing, which the last test needs.
  userIsInRoleOrIsCompanyAdmin: () => true,
}))

type Left = Parameters<OpenMap['offerAgain']>[0]
/**
 * Shared by the tests and emptied in place before each of them.
 */
const offered: Left[] = []
let map: OpenMap
let panel: () => ObjectPanel
let stored: CustomObject[]
const create = vi.spyOn(CustomObjectsApi.create, 'call')

beforeAll(async () => {
  // what a browser has and the imitation lacks: a size and a pen
  const pen: object = new Proxy({}, { get: () => () => pen, set: () => true })
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
    },
  )
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  // jsdom does no layout and would report a size of zero for the map's element.
  Object.defineProperties(HTMLElement.prototype, { clientWidth: { value: 800 }, clientHeight: { value: 600 } })
  HTMLCanvasElement.prototype.getContext = () => pen as never
})

beforeEach(async () => {
  // Loaded here, these modules first run when the stubs above are in place.
  const [{ loadMap }, { objectPanel, showObjects }] = await Promise.all([
    import('../../map/offers.ts'),
    import('./mapObjects.ts'),
  ])
  const library = await loadMap()
  const fam = library.FAM.instance()
  fam.removeAllMapObjects()
  fam.setCenter({ lat: 49, lng: 15 })
  fam.setZoom(15)
  const state = { objectDrawing: false, activePanel: '' }
  const openPanel = (name: string) => void (state.activePanel = name)
  const screen = { fam, library, state, openPanel, isOpen: () => true, onLeave() {} }
  // A new map object for each test also means new drawing state, since that is kept in a WeakMap
  // by map.
  map = { screen, offerAgain: (left: Left) => void offered.push(left) } as never
  // Asked for anew at each use: edited and shape are copied when the panel is made and would go
  // stale in a kept one.
  panel = () => objectPanel(map)
  offered.splice(0)
  stored = []
  // Reads the list at the time of the call, so a test may replace it; the clone keeps the map from
  // changing what is stored.
  vi.spyOn(CustomObjectsApi.getAll, 'call').mockImplementation(async () => structuredClone(stored))
  create.mockReset().mockImplementation(async given => {
    stored.push({ ...given, _id: `o${stored.length}` } as CustomObject)
    return structuredClone(stored.at(-1)!)
  })
  await showObjects(map, true)
})

/**
 * Longitude first, as in GeoJSON; LatLng takes them the other way round.
 */
const places = [
  [15, 49],
  [15.001, 49.001],
  [15.002, 49],
]
/**
 * Clicks the first places in turn. With 'marker' each click leaves a shape of its own, while the
 * other tools join the clicks into one.
 */
function draw(tool: 'marker' | 'polyline' | 'polygon', count = 3) {
  const { fam, library } = map.screen
  const pencil = fam.getDrawingControl()
  pencil.drawingManager!.setDrawingMode(tool)
  for (const [lng = 0, lat = 0] of places.slice(0, count))
    library.maps.event.trigger(fam.map, 'click', { latLng: new library.maps.LatLng(lat, lng) })
  pencil.complete()
}
const none = { changes: {}, before: {} }
/**
 * Refused calls count too, for the spy records a call before its outcome is known.
 */
const shapes = () => create.mock.calls.map(([{ polygon }]) => polygon)

test.each([
  ['marker', 1, { type: 'Point', coordinates: places[0] }],
  ['polyline', 2, { type: 'LineString', coordinates: places.slice(0, 2) }],
  ['polygon', 3, { type: 'Polygon', coordinates: [[...places, places[0]]] }],
] as const)('a drawn %s is stored as what it is', async (tool, count, shape) => {
  panel().begin()
  draw(tool, count)
  await panel().store({ name: 'Hráz' }, none)
  expect(shapes()).toEqual([shape])
})

test('a shape is there to be lost from its first corner on', () => {
  panel().begin()
  expect(panel().isDrawn()).toBe(false)
  draw('polygon', 1)
  expect(panel().isDrawn()).toBe(true)
})

test('of several shapes the refused one stays drawn, and those that are stored stay on the map', async () => {
  panel().begin()
  draw('marker', 2)
  // Only the first call fails; the second marker goes through the usual imitation and is stored.
  create.mockRejectedValueOnce(new Failure(400, 'Ne.'))
  await expect(panel().store({ name: 'Studna' }, none)).rejects.toThrow('Ne.')
  const { fam } = map.screen
  expect([fam.getCustomObjectsControl().customObjects.length, fam.getDrawingControl().drawnObjects.length]).toEqual([
    1, 1,
  ])
  await panel().store({ name: 'Studna' }, none)
  // The first attempt sent both places and the second just the refused one, hence three calls.
  expect(shapes().map(shape => shape?.coordinates)).toEqual([places[0], places[1], places[0]])
})

test('a shape that is on its way is neither offered again nor joined by another', async () => {
  panel().begin()
  draw('marker', 1)
  // Not awaited: up to its first answer the store runs at once, so the pencil is already put away
  // on the next line.
  const saving = panel().store({ name: 'Studna' }, none)
  expect(map.screen.fam.getDrawingControl().drawingManager).toBeNull()
  panel().leave()
  await saving
  expect([create.mock.calls.length, offered.length]).toEqual([1, 0])
})

test.each([
  ['left before it was saved', false],
  ['refused after it was left', true],
])('a new object that was %s is offered again with its name', async (_, isSent) => {
  panel().begin()
  panel().rename({ name: 'Stoh' })
  draw('polyline', 2)
  // Leaving raises the run counter, so the late refusal finds another run and offers the drawing
  // instead of keeping it on the map.
  if (isSent) create.mockRejectedValueOnce(new Failure(400, 'Ne.'))
  const saving = isSent ? panel().store({ name: 'Stoh' }, none) : undefined
  panel().leave()
  // The store still throws after it has made the offer.
  await saving?.catch(() => {})
  expect(offered).toMatchObject([{ name: 'Stoh' }])

  await offered[0]!.resume(map)
  // Resuming a new drawing just keeps the draft and opens the panel; it is this call that draws it
  // again and gives back the name.
  expect(panel().begin()).toEqual({ name: 'Stoh' })
  create.mockClear()
  await panel().store({ name: 'Stoh' }, none)
  expect(shapes()).toEqual([{ type: 'LineString', coordinates: places.slice(0, 2) }])
})

test('an object that was renamed and moved is offered again as it was left', async () => {
  const moved = { type: 'Point', coordinates: places[1]! } as const
  stored = [{ _id: 'studna', name: 'Studna', polygon: { type: 'Point', coordinates: places[0]! } } as CustomObject]
  const left = { _id: 'studna', name: 'Studna u lesa' }
  // The layer was loaded while the list was empty, so it has to be shown again to get the marker.
  await import('./mapObjects.ts').then(({ showObjects }) => showObjects(map, true))
  const { fam } = map.screen
  const control = fam.getCustomObjectsControl()

  const [marker] = control.customObjects as google.maps.Marker[]
  map.screen.library.maps.event.trigger(marker!, 'click', { latLng: marker!.getPosition() })
  const window = [...document.querySelectorAll<HTMLElement>('.orv-map-action')]
  window.find(({ textContent }) => textContent === 'Upravit vlastní objekt')!.click()
  expect(panel().begin()).toBeUndefined()
  panel().rename({ name: left.name })
  marker!.setPosition({ lat: moved.coordinates[1]!, lng: moved.coordinates[0]! })
  // Moving the marker by code does not fire the event that ends a drag, so it is triggered by hand
  // for the new shape to be noticed.
  map.screen.library.maps.event.trigger(marker!, 'dragend')
  panel().leave()
  // Leaving reloads the layer without waiting for it; the single marker below is the stored one,
  // back in its place.
  await flushPromises()
  expect(offered).toMatchObject([{ name: left.name }])
  expect(control.customObjects).toHaveLength(1)

  await offered[0]!.resume(map)
  // The edited object keeps its stored name, and the new one comes back through begin.
  expect(panel()).toMatchObject({ edited: { name: 'Studna' }, shape: moved })
  expect(panel().begin()).toEqual({ name: left.name })
})
