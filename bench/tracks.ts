// A day of a machine that reports every few seconds, drawn on the map with its arrows and speeds: against the same lines
// drawn by the bare map library.
import type * as Leaflet from 'leaflet'
import type { Page } from 'playwright-core'
import { type Loaded, mapPages, tell } from './help/mapPages.ts'

const POSITIONS = 15_000
/** Up and down over a field, slower where it turns. */
const day = Array.from({ length: POSITIONS }, (_, i) => {
  const [pass, along] = [Math.floor(i / 150), i % 150]
  const share = (pass % 2 ? 149 - along : along) / 149
  const speed = along < 8 || along > 141 ? 4 : 9 + (i % 7) / 8
  return { lat: 49 + share * 0.009 + Math.sin(i / 40) * 0.00002, lng: 15 + pass * 0.00016, speed }
})
const speeds = [
  { speed: 0, color: '#1565c0' },
  { speed: 6, color: '#2e7d32' },
  { speed: 10, color: '#ef6c00' },
]

interface OnPage extends Loaded<{
  map: { setMapTypeId(id: string): void }
  getMachinesControl(): MachinesControl
}> {
  colorTracksBySpeed: typeof import('../src/core/data/tracks/index.ts').colorTracksBySpeed
}
interface MachinesControl {
  running: Map<string, unknown>
  renderTrackSingleColor(id: string, track: readonly unknown[]): void
  renderTrackMultiColorRecursive(id: string, track: readonly unknown[]): void
  removeAllTracks(): void
}

/** Milliseconds of work until the day is drawn, in one colour and in those of its speeds, without waiting for the screen. */
const draw = {
  ours: (page: Page) =>
    page.evaluate(
      async ([day, speeds]) => {
        const { library, colorTracksBySpeed } = window as unknown as OnPage
        const farm = library.FAM.instance()
        farm.map.setMapTypeId('OSM')
        const lines = farm.getMachinesControl()
        const frame = () => new Promise(requestAnimationFrame)
        const coloured = colorTracksBySpeed([day], speeds)

        async function time(start: () => void): Promise<number> {
          // the map draws between these two
          const before = frame().then(() => performance.now())
          const begun = performance.now()
          start()
          const prepared = performance.now() - begun
          const after = frame().then(() => performance.now())
          const took = prepared + (await after) - (await before)
          // a disturbed run makes a pause for others, and doesn't count
          const isWhole = !lines.running.size
          lines.removeAllTracks()
          await frame()
          return isWhole ? took : Infinity
        }
        return {
          'in one colour': await time(() => lines.renderTrackSingleColor('day', [day])),
          'by its speeds': await time(() => lines.renderTrackMultiColorRecursive('day', coloured)),
        }
      },
      [day, speeds] as const,
    ),
  bare: (page: Page) =>
    page.evaluate(
      async ([day, speeds]) => {
        const { leaflet, colorTracksBySpeed } = window as unknown as OnPage
        const kept = window as { drawnOn?: Leaflet.Map }
        if (!kept.drawnOn) {
          kept.drawnOn = leaflet.map('map', { preferCanvas: true, center: [49, 15], zoom: 8 })
          leaflet.tileLayer('https://tile.openstreetmap.org/{z}/{x}/{y}.png').addTo(kept.drawnOn)
        }
        const map = kept.drawnOn
        const frame = () => new Promise(requestAnimationFrame)
        const icon = leaflet.divIcon({ html: 'A' })

        async function time(track: readonly (readonly { lat: number; lng: number; color?: string }[])[]) {
          const before = frame().then(() => performance.now())
          const begun = performance.now()
          map.fitBounds(leaflet.latLngBounds(track.flat() as Leaflet.LatLngLiteral[]), { animate: false })
          const lines = track.map(line =>
            leaflet
              .polyline(line as Leaflet.LatLngLiteral[], { color: line[0]?.color ?? '#ffffff', weight: 4 })
              .on('click', () => map.closePopup())
              .addTo(map),
          )
          const ends = [track[0]![0]!, track.at(-1)!.at(-1)!].map(place => leaflet.marker(place, { icon }).addTo(map))
          const prepared = performance.now() - begun
          const after = frame().then(() => performance.now())
          const took = prepared + (await after) - (await before)
          for (const layer of [...lines, ...ends]) layer.remove()
          await frame()
          return took
        }
        return { 'in one colour': await time([day]), 'by its speeds': await time(colorTracksBySpeed([day], speeds)) }
      },
      [day, speeds] as const,
    ),
}

const pages = await mapPages({ colorTracksBySpeed: '/src/core/data/tracks/index.ts' })
/** The fastest of several, taken in turns: the others were compiled on the way, or disturbed. */
const best: Record<string, Record<'ours' | 'bare', number>> = {}
for (let round = 0; round < 30; round++)
  for (const who of ['ours', 'bare'] as const) {
    await pages[who].bringToFront()
    for (const [name, took] of Object.entries(await draw[who](pages[who]))) {
      best[name] ??= { ours: Infinity, bare: Infinity }
      best[name][who] = Math.min(best[name][who], took)
    }
  }
await pages.close()

for (const [name, { ours, bare }] of Object.entries(best)) tell(`${POSITIONS} positions ${name}`, ours, bare)
