// 5,000 fields with their labels on the map: panning and zooming against the same shapes drawn by the bare map library.
import type { Polygon } from 'geojson'
import type * as Leaflet from 'leaflet'
import type { Page } from 'playwright-core'
import { type Loaded, mapPages, panning, tell } from './help/mapPages.ts'

const corners = 60
function outline(i: number): Polygon {
  const [east, north] = [15 + (i % 71) * 0.004, 49 + Math.floor(i / 71) * 0.003]
  const ring = Array.from({ length: corners }, (_, c) => {
    const angle = (c / corners) * 2 * Math.PI
    return [east + 0.0015 * Math.cos(angle), north + 0.001 * Math.sin(angle)]
  })
  return { type: 'Polygon', coordinates: [[...ring, ring[0]!]] }
}
const fields = Array.from({ length: 5000 }, (_, i) => ({
  fieldId: String(i),
  fieldName: `Lán ${i}`,
  fieldSize: 0.5 + (i % 4000) / 100,
  cropId: String(i % 30),
  cropName: `Plodina ${i % 30}`,
  geoJson: outline(i),
}))

interface OnPage extends Loaded<FarmMap> {
  map: Leaflet.Map
}
interface FarmMap {
  map: { leaflet: Leaflet.Map; setMapTypeId(id: string): void }
  getFieldsControl(): {
    renderFieldPolygonCropColored(field: object): void
    createFieldLabelMarker(fieldId: string, texts: object, geoJson: Polygon): void
  }
}

const { ours, bare, close } = await mapPages()
await ours.evaluate(fields => {
  const page = window as unknown as OnPage
  const farm = page.library.FAM.instance()
  farm.map.setMapTypeId('OSM')
  for (const field of fields) {
    farm.getFieldsControl().renderFieldPolygonCropColored(field)
    farm.getFieldsControl().createFieldLabelMarker(field.fieldId, field, field.geoJson)
  }
  page.map = farm.map.leaflet
}, fields)

await bare.evaluate(fields => {
  const page = window as unknown as OnPage
  const { leaflet } = page
  page.map = leaflet.map('map', { preferCanvas: true, center: [49, 15], zoom: 12 })
  leaflet.tileLayer('https://tile.openstreetmap.org/{z}/{x}/{y}.png').addTo(page.map)
  const look = { color: '#8a8a8a', weight: 2, opacity: 0.8, fillOpacity: 0.5 }
  for (const { geoJson } of fields) {
    const ring = geoJson.coordinates[0]!.map(([lng = 0, lat = 0]) => ({ lat, lng }))
    leaflet.polygon(ring, look).addTo(page.map)
  }
}, fields)

/** Milliseconds a frame of each step nearer and farther. */
const zooming = (page: Page) =>
  page.evaluate(async () => {
    const { map } = window as unknown as OnPage
    const frame = () => new Promise(requestAnimationFrame)
    const times: number[] = []
    for (const zoom of [14, 13, 12, 13, 14, 15, 16, 15]) {
      const begun = performance.now()
      map.setZoom(zoom, { animate: false })
      // labels come one frame later
      await frame()
      await frame()
      times.push((performance.now() - begun) / 2)
    }
    return times
  })
const measure = async (page: Page) => ({
  'panning the whole farm': await panning(page, [49.1, 15.14], 12),
  'panning some fields': await panning(page, [49.1, 15.14], 15),
  zooming: await zooming(page),
})

/** The fastest run of each step, taken in turns: the others were compiled on the way, or disturbed. */
const times: Record<string, { ours: number[]; bare: number[] }> = {}
for (let round = 0; round < 8; round++) {
  for (const [who, page] of Object.entries({ ours, bare }) as ['ours' | 'bare', Page][]) {
    await page.bringToFront()
    for (const [name, steps] of Object.entries(await measure(page))) {
      const best = (times[name] ??= { ours: [], bare: [] })
      best[who] = steps.map((time, i) => Math.min(time, best[who][i] ?? Infinity))
    }
  }
}
const labels = await ours.locator('.orv-pin').count()
if (process.argv[2]) await ours.screenshot({ path: `${process.argv[2]}/ours.png` })
if (process.argv[2]) await bare.screenshot({ path: `${process.argv[2]}/bare.png` })
await close()

const mean = (steps: number[]) => steps.reduce((sum, time) => sum + time, 0) / steps.length
for (const [name, steps] of Object.entries(times)) tell(name, mean(steps.ours), mean(steps.bare), 'ms a frame')
if (!labels) throw new Error('The fields have no labels')
