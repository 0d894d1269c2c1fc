// @vitest-environment jsdom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { session } from '../../platform/browser.ts'
import { type DrawingEvent, DrawingManager, type DrawnKind } from './drawingManager.ts'
import { maps, useMaps } from './maps.ts'

let map: google.maps.Map
let pencil: DrawingManager
let drawn: [DrawnKind, number][]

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
  Object.defineProperties(HTMLElement.prototype, { clientWidth: { value: 800 }, clientHeight: { value: 600 } })
  HTMLCanvasElement.prototype.getContext = () => pen as never
  const { loadMaps } = await import('../engine/index.ts')
  useMaps(await loadMaps({}))
  map = new maps.Map(document.body, { center: { lat: 49, lng: 15 }, zoom: 15 })
})

beforeEach(() => {
  pencil?.setMap(null)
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
  pencil.addListener('overlaycomplete', ({ type, overlay }: DrawingEvent) =>
    drawn.push([type, 'getPath' in overlay ? overlay.getPath().getLength() : 1]),
  )
  pencil.setMap(map)
})

const corners = [
  [49, 15],
  [49.001, 15],
  [49.001, 15.001],
  [49, 15.001],
]
function click(...which: number[]) {
  for (const i of which) maps.event.trigger(map, 'click', { latLng: new maps.LatLng(corners[i]![0]!, corners[i]![1]) })
}
const tool = (name: string) => document.querySelector<HTMLElement>(`[title="map.draw.${name}"]`)

test('a shape waits while the map is moved, and is drawn on from where it was', () => {
  click(0, 1)
  tool('move')!.click()
  click(3)
  tool('polygon')!.click()
  click(2)
  tool('done')!.click()
  expect(drawn).toEqual([['polygon', 3]])
})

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
