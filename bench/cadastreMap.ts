// 1,000 hatched parcels on the map: panning against the same outlines in plain colours on the bare map library.
import type { Polygon } from 'geojson'
import type * as Leaflet from 'leaflet'
import type { Page } from 'playwright-core'
import { type Loaded, mapPages, panning, tell } from './help/mapPages.ts'

/** Wider than the view, so that some come into sight at each drag. */
const plats = Array.from({ length: 1000 }, (_, i) => {
  const [east, north] = [15 + (i % 40) * 0.0006, 49 + Math.floor(i / 40) * 0.0004]
  const ring = Array.from({ length: 12 }, (_, c) => {
    const angle = (c / 12) * 2 * Math.PI
    return [east + 0.0003 * Math.cos(angle), north + 0.0002 * Math.sin(angle)]
  })
  const polygon: Polygon = { type: 'Polygon', coordinates: [[...ring, ring[0]!]] }
  return { _id: String(i), plat_code: String(i), cadastral_area_code: '643205', polygon }
})

interface OnPage extends Loaded<FarmMap> {
  map: Leaflet.Map
}
interface FarmMap {
  map: { leaflet: Leaflet.Map; setMapTypeId(id: string): void }
  getPlatsControl(): { addPlat(plat: object, rentals: object[], realEstates: object[], state: null): void }
}

const { ours, bare, close } = await mapPages()
await ours.evaluate(plats => {
  const page = window as unknown as OnPage
  const farm = page.library.FAM.instance()
  farm.map.setMapTypeId('OSM')
  for (const plat of plats) farm.getPlatsControl().addPlat(plat, [], [], null)
  page.map = farm.map.leaflet
}, plats)
await bare.evaluate(plats => {
  const page = window as unknown as OnPage
  const { leaflet } = page
  page.map = leaflet.map('map', { preferCanvas: true, center: [49, 15], zoom: 12 })
  leaflet.tileLayer('https://tile.openstreetmap.org/{z}/{x}/{y}.png').addTo(page.map)
  for (const { polygon } of plats) {
    const ring = polygon.coordinates[0]!.map(([lng = 0, lat = 0]) => ({ lat, lng }))
    leaflet.polygon(ring, { color: '#dddddd', weight: 3, fillOpacity: 0.6 }).addTo(page.map)
  }
}, plats)

/** The fastest run of each drag, taken in turns: the others were compiled on the way, or disturbed. */
const best: Record<'ours' | 'bare', number[]> = { ours: [], bare: [] }
for (let round = 0; round < 8; round++)
  for (const [who, page] of Object.entries({ ours, bare }) as ['ours' | 'bare', Page][]) {
    await page.bringToFront()
    const times = await panning(page, [49.005, 15.012], 17)
    best[who] = times.map((time, i) => Math.min(time, best[who][i] ?? Infinity))
  }
if (process.argv[2]) await ours.screenshot({ path: `${process.argv[2]}/parcels.png` })
await close()

const mean = (steps: number[]) => steps.reduce((sum, time) => sum + time, 0) / steps.length
tell('panning over 1,000 parcels', mean(best.ours), mean(best.bare), 'ms a frame')
