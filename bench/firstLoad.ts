// What somebody waits for who opens the program for the first time, over a weak signal and on a slow phone. Bytes are
// those of the line: headers and fonts too, but not what the worker fetches once the page is idle.
import { chromium, type Page } from 'playwright-core'
import { browserOptions, findChromium } from '../e2e/help/chromium.ts'
import { signIn, startFarm } from '../e2e/help/farm.ts'
import { build } from '../scripts/build.ts'

const failure = await build()
if (failure) throw new Error(failure)
const farm = await startFarm()

type Stored = Awaited<ReturnType<ReturnType<Page['context']>['storageState']>>
const launch = () => chromium.launch({ executablePath: findChromium()!, args: browserOptions() })

/** Opens the program in a browser that has never seen it. */
async function firstVisit(stored: Stored | undefined, stands: (page: Page) => Promise<unknown>, weak: boolean) {
  // contexts of one browser share what it has read of fonts
  const browser = await launch()
  const context = await browser.newContext({
    baseURL: farm.url,
    serviceWorkers: 'block',
    viewport: { width: 390, height: 844 },
    ...(stored && { storageState: stored }),
  })
  const page = await context.newPage()
  const line = await context.newCDPSession(page)
  await line.send('Network.enable')
  if (weak) {
    const speed = 1_600_000 / 8
    const throughput = { downloadThroughput: speed, uploadThroughput: speed }
    await line.send('Network.emulateNetworkConditions', { offline: false, latency: 150, ...throughput })
    await line.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  }
  const files = new Map<string, string>()
  const sizes: [file: string, bytes: number][] = []
  line.on('Network.requestWillBeSent', ({ requestId, request }) => files.set(requestId, request.url))
  line.on('Network.loadingFinished', ({ requestId, encodedDataLength }) => {
    const file = files.get(requestId)
    if (file?.startsWith('http')) sizes.push([file.slice(farm.url.length), encodedDataLength])
  })
  const begun = performance.now()
  await page.goto('/')
  await stands(page)
  const seconds = (performance.now() - begun) / 1000
  if (!weak) await page.waitForLoadState('networkidle')
  await browser.close()
  return { seconds, sizes, kilobytes: sizes.reduce((sum, [, bytes]) => sum + bytes, 0) / 1024 }
}

async function signedIn(): Promise<Stored> {
  const browser = await launch()
  const page = await browser.newPage({ baseURL: farm.url })
  await signIn(page, farm, 'farmer')
  await page.getByRole('heading', { name: 'Aktivity' }).waitFor()
  const stored = await page.context().storageState()
  await browser.close()
  return stored
}

// asked at each frame within the page: a locator looks only twice a second, and takes the slow processor for itself meanwhile
const visits = [
  {
    name: 'sign-in',
    stored: undefined,
    stands: (page: Page) => page.waitForFunction(() => !!document.querySelector('input[type=password]')),
    kilobytes: 250,
    seconds: 3,
  },
  {
    name: 'first page',
    stored: await signedIn(),
    // the list itself, not only its frame
    stands: (page: Page) => page.waitForFunction(() => document.querySelector('main')?.textContent.includes('Klínek')),
    kilobytes: 450,
    seconds: 5,
  },
]
for (const { name, stored, stands, ...asked } of visits) {
  const { kilobytes, sizes } = await firstVisit(stored, stands, false)
  console.log(`${name}: ${kilobytes.toFixed()} KB in ${sizes.length} answers (at most ${asked.kilobytes} KB)`)
  if (process.argv.includes('--files'))
    for (const [file, bytes] of sizes.toSorted(([, a], [, b]) => b - a))
      console.log(`  ${(bytes / 1024).toFixed(1)} ${file}`)
  // the quickest of three: whatever else the machine does only adds to it
  const times: number[] = []
  for (let i = 0; i < 3; i++) times.push((await firstVisit(stored, stands, true)).seconds)
  const seconds = Math.min(...times)
  console.log(
    `${name} at 1.6 Mbit/s, a fourfold slower processor: ${seconds.toFixed(1)} s (at most ${asked.seconds} s)`,
  )
  if (kilobytes > asked.kilobytes || seconds > asked.seconds) process.exitCode = 1
}
await farm.close()
