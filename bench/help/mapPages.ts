// Pages that hold the program's map and the bare map library, for comparing the two.
import vue from '@vitejs/plugin-vue'
import type * as Leaflet from 'leaflet'
import { chromium, type Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { browserOptions, findChromium } from '../../e2e/help/chromium.ts'

/** What each page finds in its window. */
export interface Loaded<FarmMap> {
  leaflet: typeof Leaflet
  library: { FAM: { instance(): FarmMap } }
}

/**
 * Ends in a slash, which the paths put together below rely on.
 */
const root = new URL('../..', import.meta.url).pathname

/** `more` names what else the pages need, with the files of the program that give it. */
export async function mapPages(more: Record<string, string> = {}) {
  const names = Object.keys(more)
  // The source of the pages' only script. Its order counts: the maps are loaded and handed over
  // before anything is put on the window, so whoever sees library there finds all of it ready.
  const entry = `
import * as leaflet from 'leaflet'
import * as library from '/src/map/library/index.ts'
import { loadMaps } from '/src/map/engine/index.ts'
import { useMaps } from '/src/map/library/maps.ts'
import { startMirror } from '/src/platform/browser.ts'
${names.map(name => `import { ${name} } from '${more[name]}'`).join('\n')}
startMirror()
useMaps(await loadMaps({}))
Object.assign(window, { ${['leaflet', 'library', ...names].join(', ')} })`

  const { output } = (await build({
    root,
    configFile: false,
    logLevel: 'error',
    plugins: [
      vue(),
      {
        name: 'entry',
        // The entry exists only as text: one hook gives it a path within the root, the other
        // returns the source for that path. Null leaves every other module to Vite.
        resolveId: id => (id === 'bench-page' ? `${root}bench/page.js` : null),
        load: id => (id === `${root}bench/page.js` ? entry : null),
      },
    ],
    build: {
      write: false,
      target: 'es2022',
      rolldownOptions: { input: 'bench-page', output: { codeSplitting: false } },
    },
  })) as Rolldown.RolldownOutput
  // Nothing is written to disk, so code and styles are picked out of the result in memory.
  const script = output.flatMap(file => (file.type === 'chunk' ? file.code : [])).join('\n')
  const styles = output.flatMap(file => (file.type === 'asset' && file.fileName.endsWith('.css') ? file.source : []))
  const look = `${styles.join('')} body { margin: 0 } #map { position: relative; height: 800px !important }`

  const browser = await chromium.launch({
    executablePath: findChromium()!,
    // frames come as fast as they are done, not as a screen takes them
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync', ...browserOptions()],
  })
  const pixel = Buffer.from('R0lGODlhAQABAAD/ACwAAAAAAQABAAACADs=', 'base64')

  async function open(): Promise<Page> {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
    page.on('pageerror', error => console.error(error))
    // Playwright asks the route added last first. This one for everything must therefore come
    // before the page's own, or the page would be answered with the image too. Map tiles get the
    // image as well, so the network has no part in the times.
    await page.route('**/*', route => route.fulfill({ body: pixel, contentType: 'image/gif' }))
    await page.route('http://bench.localhost/', route =>
      route.fulfill({ contentType: 'text/html', body: `<style>${look}</style><div id="map"></div>` }),
    )
    await page.goto('http://bench.localhost/')
    await page.addScriptTag({ type: 'module', content: script })
    // Adding a module doesn't wait for the maps it loads, but its last statement sets library, so
    // that is the sign to go on.
    await page.waitForFunction(() => 'library' in window)
    return page
  }
  // Both pages run the same script in the same browser, each with its own window, so a map in one
  // can't disturb the other.
  return { ours: await open(), bare: await open(), close: () => browser.close() }
}

/** Milliseconds a frame of each drag to and fro. The page holds its map in `map`. */
export const panning = (page: Page, center: [number, number], zoom: number): Promise<number[]> =>
  page.evaluate(
    async ({ center, zoom }) => {
      const { map } = window as unknown as { map: Leaflet.Map }
      const frame = () => new Promise(requestAnimationFrame)
      // With inertia a map glides on after the button is let go, and would run into the next drag.
      map.options.inertia = false
      const box = map.getContainer()
      // The events have to bubble, as Leaflet follows a drag on the document and not on the map's
      // own element.
      const mouse = (name: string, clientX: number, clientY: number) =>
        box.dispatchEvent(new MouseEvent(name, { bubbles: true, clientX, clientY, buttons: 1 }))

      // Jumps without animation and lets five frames pass, so that the first drawing isn't counted
      // as dragging.
      map.setView(center, zoom, { animate: false })
      for (let i = 0; i < 5; i++) await frame()
      const times: number[] = []
      // Right, back, left, back: each drag moves the map by 375 by 150 pixels, and after the
      // fourth it stands where it began, so repeated calls see the same stretch.
      for (const way of [1, -1, -1, 1]) {
        const begun = performance.now()
        mouse('mousedown', 640, 400)
        for (let step = 1; step <= 15; step++) {
          mouse('mousemove', 640 + way * step * 25, 400 + way * step * 10)
          await frame()
        }
        mouse('mouseup', 640 + way * 375, 400 + way * 150)
        await frame()
        // Fifteen moves and the letting go each wait for a frame, which makes 16: a drag of 160 ms
        // counts as 10 ms a frame.
        times.push((performance.now() - begun) / 16)
      }
      return times
    },
    { center, zoom },
  )

const MOST = 1.3

/** Tells how much longer ours takes, and lets the run fail when that is too much. */
export function tell(what: string, ours: number, bare: number, unit = 'ms'): void {
  const ratio = ours / bare
  const times = `${ours.toFixed(1)} ${unit}, bare ${bare.toFixed(1)} ms`
  console.log(`${what}: ${times}, ratio ${ratio.toFixed(2)} (at most ${MOST})`)
  // Put as a negation so that a ratio that is no number fails as well: 0 / 0 gives NaN, and NaN >
  // 1.3 would be false.
  if (!(ratio <= MOST)) process.exitCode = 1
}
