// @vitest-environment jsdom
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { Map as EngineMap } from './map.ts'
import type { Marker } from './markers.ts'
import type { Polygon } from './shapes.ts'

let map: EngineMap
let field: Polygon
let classes: { Marker: typeof Marker; Polygon: typeof Polygon; ImageMapType: typeof import('./tiles.ts').ImageMapType }

beforeAll(async () => {
  // what a browser has and the imitation lacks: a size, a pen, and fingers
  const pen: object = new Proxy({}, { get: () => () => pen, set: () => true })
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
    },
  )
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  // jsdom lays nothing out and would report a size of zero.
  Object.defineProperties(HTMLElement.prototype, {
    clientWidth: { value: 800 },
    clientHeight: { value: 600 },
    setPointerCapture: { value: () => {} },
  })
  HTMLCanvasElement.prototype.getContext = () => pen as never
  const [{ Map }, { Marker }, { Polygon }, { ImageMapType }] = await Promise.all([
    import('./map.ts'),
    import('./markers.ts'),
    import('./shapes.ts'),
    import('./tiles.ts'),
  ])
  classes = { Marker, Polygon, ImageMapType }
  // One map serves all tests, so each must take away what it has put on it.
  map = new Map(document.body, { center: { lat: 49, lng: 15 }, zoom: 15 })
})

const [south, north, west, east] = [48.999, 49.001, 14.998, 15.002]
const ring = [
  { lat: south, lng: west },
  { lat: north, lng: west },
  { lat: north, lng: east },
  { lat: south, lng: east },
]

beforeEach(() => {
  // Only these two timers are imitated, enough to run a long press at once; all other clocks stay
  // real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // The ring is closed by repeating its first corner, so the path has five corners for four
  // places.
  field = new classes.Polygon({ map: map as never, paths: [...ring, ring[0]!], editable: true })
})
afterEach(() => {
  field.setMap(null)
  vi.useRealTimers()
})

const grips = () => [...document.querySelectorAll('.orv-grip:not(.orv-grip-edge)')]
/**
 * Reads the outline on the screen, which can run ahead of the path during a drag; `corners` reads
 * the path itself.
 */
const drawn = () => {
  const { layer } = field as unknown as { layer: { getLatLngs(): google.maps.LatLngLiteral[][] } }
  return layer.getLatLngs()[0]!.map(({ lat, lng }) => [lat, lng])
}
const corners = () => field.getPath().getArray()

/** A finger on the first corner, 50 pixels to the left and farther; the second one lies beside it. */
function touch(...names: string[]) {
  const { x, y } = map.leaflet.latLngToContainerPoint([south, west])
  // Looked up once, so that all events of a gesture reach the same element.
  const grip = grips()[0]!
  for (const name of names) {
    // At zoom 15 a pixel is about 0.000043 degrees of longitude, so 50 pixels move the corner some
    // 0.0021 degrees west.
    const at = { clientX: name === 'pointerdown' ? x : x - 50, clientY: y, button: 0, bubbles: true }
    grip.dispatchEvent(Object.assign(new MouseEvent(name, at), { pointerType: 'touch', pointerId: 1, isPrimary: true }))
  }
}
function secondFinger() {
  const down = new MouseEvent('pointerdown', { clientX: 10, clientY: 10, button: 0, bubbles: true })
  grips()[1]!.dispatchEvent(Object.assign(down, { pointerType: 'touch', pointerId: 2, isPrimary: false }))
}

test('the first corner of a ring that repeats it moves with its double', () => {
  expect(grips()).toHaveLength(4)
  touch('pointerdown', 'pointermove', 'pointerup')
  expect(corners()[0]!.lng()).toBeLessThan(west)
  expect(corners()).toHaveLength(5)
  expect(corners()[4]!.equals(corners()[0])).toBe(true)
})

test('corners that lie on one another have one grip until the map comes closer', () => {
  const close = 0.000001
  // The copies lie at most 0.000003 degrees away, less than a tenth of a pixel at this zoom.
  const more = ring.flatMap(({ lat, lng }) => [1, 2, 3].map(i => ({ lat: lat + i * close, lng: lng + i * close })))
  field.setPaths([ring.flatMap((corner, i) => [corner, ...more.slice(3 * i, 3 * i + 3)])])
  expect(grips()).toHaveLength(4)
  touch('pointerdown', 'pointermove', 'pointerup')
  // Four places with four corners each: dragging a shared grip may neither merge nor drop any.
  expect(corners()).toHaveLength(16)
})

test('a corner that the phone takes from the finger lies where it was', () => {
  const before = drawn()
  touch('pointerdown', 'pointermove')
  // Proves that the drag had begun; otherwise the comparison after the cancel would hold even if
  // nothing was ever undone.
  expect(drawn()).not.toEqual(before)
  touch('pointercancel')
  expect(drawn()).toEqual(before)
  expect(corners()[0]!.lng()).toBe(west)
})

test('two fingers on the border mean the map: no corner moves, and the first finger has let go', () => {
  const before = drawn()
  touch('pointerdown', 'pointermove')
  secondFinger()
  expect(drawn()).toEqual(before)
  // The first finger is still down here, and its further moves must not take the drag up again.
  touch('pointermove', 'pointerup')
  expect(drawn()).toEqual(before)
  expect(corners()[0]!.lng()).toBe(west)
})

// The function runs between the press and the end of its timer; with the shape off the map by
// then, nothing may be told.
test.each([
  ['stays', 1, () => {}],
  ['is gone meanwhile', 0, () => field.setMap(null)],
])('a long press means the right button if the shape %s', (_, told, meanwhile) => {
  const heard = vi.fn()
  field.addListener('rightclick', heard)
  touch('pointerdown')
  meanwhile()
  vi.runAllTimers()
  expect(heard).toHaveBeenCalledTimes(told)
})

test('a pin with a name is pressed by keys too', () => {
  const pin = new classes.Marker({ map: map as never, position: ring[0]!, title: 'Zetor' })
  const heard = vi.fn()
  pin.addListener('click', heard)
  // Three keys but two clicks: Enter and space press the pin, a letter doesn't.
  for (const key of ['Enter', ' ', 'a'])
    document.querySelector('[title=Zetor]')!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  expect(heard).toHaveBeenCalledTimes(2)
  pin.setMap(null)
})

test('pictures over the map follow their list and their opacity', () => {
  const [low, middle, high] = ['a', 'b', 'c'].map(name => new classes.ImageMapType({ name, opacity: 0.5 }))
  const list = map.overlayMapTypes
  const shown = () => {
    const layers: { getPane?(): unknown; options: { opacity?: number; zIndex?: number } }[] = []
    map.leaflet.eachLayer(layer => 'getTileUrl' in layer && layers.push(layer as never))
    // Keeps only layers with a `zIndex` above zero, which leaves the base map out.
    return layers.filter(({ options }) => options.zIndex).map(({ options }) => options.opacity)
  }
  for (const type of [low!, middle!, high!]) list.push(type)
  // The differing opacity marks the middle picture, so the lists below show which one was removed
  // and that the order held.
  middle!.setOpacity(0.8)
  expect(shown()).toEqual([0.5, 0.8, 0.5])
  list.removeAt(0)
  expect(shown()).toEqual([0.8, 0.5])
  list.pop()
  expect(shown()).toEqual([0.8])
  list.clear()
  expect(shown()).toEqual([])
})
