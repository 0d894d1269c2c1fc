// A day of a machine that reports every few seconds, drawn on the map with its arrows and speeds: against the same lines
// drawn by the bare map library.
import type * as Leaflet from 'leaflet'
import { chromium, type Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { findChromium } from '../e2e/help/chromium.ts'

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

interface Loaded {
  leaflet: typeof Leaflet
  colorTracksBySpeed: typeof import('../src/core/data/tracks/index.ts').colorTracksBySpeed
  library: { FAM: { instance(): { map: { setMapTypeId(id: string): void }; getMachinesControl(): MachinesControl } } }
}
interface MachinesControl {
  running: Map<string, unknown>
  renderTrackSingleColor(id: string, track: readonly unknown[]): void
  renderTrackMultiColorRecursive(id: string, track: readonly unknown[]): void
  removeAllTracks(): void
}

const entry = `
import * as leaflet from 'leaflet'
import * as library from '/src/map/library/index.ts'
import { colorTracksBySpeed } from '/src/core/data/tracks/index.ts'
import { loadMaps } from '/src/map/engine/index.ts'
import { useMaps } from '/src/map/library/maps.ts'
import { startMirror } from '/src/platform/browser.ts'
startMirror()
useMaps(await loadMaps({}))
Object.assign(window, { leaflet, library, colorTracksBySpeed })`

const root = new URL('..', import.meta.url).pathname
const { output } = (await build({
  ...{ root, configFile: false, logLevel: 'error' },
  plugins: [
    {
      name: 'entry',
      resolveId: id => (id === 'bench-tracks' ? `${root}bench/page.js` : null),
      load: id => (id === `${root}bench/page.js` ? entry : null),
    },
  ],
  build: {
    write: false,
    target: 'es2022',
    rolldownOptions: { input: 'bench-tracks', output: { codeSplitting: false } },
  },
})) as Rolldown.RolldownOutput
const script = output.flatMap(file => (file.type === 'chunk' ? file.code : [])).join('\n')
const styles = output.flatMap(file => (file.type === 'asset' && file.fileName.endsWith('.css') ? file.source : []))

const browser = await chromium.launch({
  executablePath: findChromium()!,
  args: ['--disable-frame-rate-limit', '--disable-gpu-vsync', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
})
const pixel = Buffer.from('R0lGODlhAQABAAD/ACwAAAAAAQABAAACADs=', 'base64')

async function open(): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  page.on('pageerror', error => console.error(error))
  await page.route('**/*', route => route.fulfill({ body: pixel, contentType: 'image/gif' }))
  await page.route('http://bench.localhost/', route =>
    route.fulfill({
      contentType: 'text/html',
      body: `<style>${styles.join('')} body { margin: 0 } #map { position: relative; height: 800px !important }</style><div id="map"></div>`,
    }),
  )
  await page.goto('http://bench.localhost/')
  await page.addScriptTag({ type: 'module', content: script })
  await page.waitForFunction(() => 'library' in window)
  return page
}

/** Milliseconds of work until the day is drawn, in one colour and in those of its speeds, without waiting for the screen. */
const draw = {
  ours: (page: Page) =>
    page.evaluate(
      async ([day, speeds]) => {
        const { library, colorTracksBySpeed } = window as unknown as Loaded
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
        const { leaflet, colorTracksBySpeed } = window as unknown as Loaded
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

const pages = { ours: await open(), bare: await open() }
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
await browser.close()

for (const [name, { ours, bare }] of Object.entries(best)) {
  const ratio = ours / bare
  console.log(
    `${POSITIONS} positions ${name}: ${ours.toFixed(1)} ms, bare ${bare.toFixed(1)} ms, ratio ${ratio.toFixed(2)} (at most 1.3)`,
  )
  if (!(ratio <= 1.3)) process.exitCode = 1
}
