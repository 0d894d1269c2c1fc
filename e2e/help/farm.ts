// What journeys share: a running farm of their own and browsers that look at it.
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { Client } from '../../src/platform/testing/server/client.ts'
import { browserOptions, findBareChromium } from './chromium.ts'
import { fillOnce } from './filling.ts'
import { complainOfRestlessness } from './rest.ts'
import { startServer } from './server.ts'

const root = join(import.meta.dirname, '..', '..')

/** The people of the sample farm and their neighbour. */
export const people = {
  farmer: 'farmar@orvana.example',
  storekeeper: 'skladnik@orvana.example',
  driver: 'ridic@orvana.example',
  neighbour: 'soused@orvana.example',
}
export type Person = keyof typeof people

export interface Farm {
  url: string
  /** Data folder: stored documents, and the mails that were sent. */
  folder: string
  /** One for all people of the sample farm. */
  password: string
  /** What pages complained of; a journey that expects a complaint empties the list. */
  complaints: string[]
  /**
   * Browsers keep the program for days without a network. Each new one then copies the whole build, which costs more than
   * all else that a page does, so only journeys that open it without one have it.
   */
  opensOffline?: boolean
  browser(): Promise<Browser>
  /** Ends the server as a crash would, and starts it on the same data and port. */
  restart(signal?: NodeJS.Signals): Promise<void>
  close(): Promise<void>
}

/** Filling a farm takes a while, so the journeys of one run copy the same ones, from the folders named here. */
export const filledFarm = { village: 'ORVANA_FILLED_FARM', large: 'ORVANA_FILLED_LARGE_FARM' }
export type FarmSize = keyof typeof filledFarm

/**
 * A sample farm on a free port with data of its own. In a journey it goes by itself when the file's tests are done,
 * and the journey fails if a page complained. Settings that are given hold for its server.
 */
export async function startFarm(size: FarmSize = 'village', given: NodeJS.ProcessEnv = {}): Promise<Farm> {
  const folder = mkdtempSync(join(tmpdir(), 'orvana-farm-'))
  const env = { SAMPLE_FARM: size, ...given }
  const filled = process.env[filledFarm[size]]
  if (filled) {
    await fillOnce(filled, size)
    cpSync(filled, folder, { recursive: true })
  }
  let server = await startServer(folder, undefined, env)
  let browser: Promise<Browser> | undefined

  const farm: Farm = {
    url: `http://localhost:${server.port}`,
    folder,
    password: server.password,
    complaints: [],
    browser: () => (browser ??= startBrowser()),
    async restart(signal) {
      await server.end(signal)
      server = await startServer(folder, server.port, env)
    },
    async close() {
      await (await browser)?.close()
      await server.end()
      rmSync(folder, { recursive: true, force: true })
    },
  }
  if (process.env.VITEST) {
    const { afterAll, expect } = await import('vitest')
    afterAll(async () => {
      await farm.close()
      expect(farm.complaints).toEqual([])
    })
  }
  return farm
}

function startBrowser(): Promise<Browser> {
  const executablePath = findBareChromium()
  if (!executablePath) throw new Error('No Chromium is installed. Install one, or name it in CHROMIUM.')
  // a journey ends before it pays to make its code quicker, which takes a sixth of all that the journey costs
  return chromium.launch({ executablePath, args: [...browserOptions(), '--js-flags=--no-opt --no-maglev'] })
}

export interface View {
  width?: number
  height?: number
  /** Signed in as this person before the page is handed over. */
  as?: Person
  /** Where to begin. */
  path?: string
}

/** A page in a browser of its own: nothing that another page stored is there. */
export async function openPage(farm: Farm, { as, path = '/', ...size }: View = {}) {
  const page = await emptyPage(farm, size)
  if (!as) await page.goto(path)
  else if (signedIn.has(as)) await comeBack(page, farm, as, path)
  else await signIn(page, farm, as, path)
  return page
}

/** One that has gone nowhere yet. */
export async function emptyPage(
  farm: Farm,
  { width = 1280, height = width < 600 ? 844 : 800 }: Pick<View, 'width' | 'height'> = {},
) {
  const context = await (
    await farm.browser()
  ).newContext({
    baseURL: farm.url,
    viewport: { width, height },
    hasTouch: width < 1000,
    locale: 'cs-CZ',
    timezoneId: 'Europe/Prague',
    serviceWorkers: farm.opensOffline ? 'allow' : 'block',
  })
  context.setDefaultTimeout(30_000)
  if (process.env.VITEST) {
    const { onTestFinished, TestRunner } = await import('vitest')
    // whatever turns on a page that nobody looks at any more slows the next ones down; one opened ahead of all tests stays
    if (TestRunner.getCurrentTest()) onTestFinished(() => context.close())
  }
  await watch(context, farm.complaints)
  return context.newPage()
}

/** Another tab of the same browser: what one of them stores, the other finds. */
export async function openTab(farm: Farm, beside: Page, path = '/'): Promise<Page> {
  const page = await beside.context().newPage()
  await page.goto(farm.url + path)
  return page
}

/** Hears what each page complains of that is opened there from now on, and whether it falls quiet. */
export async function watch(context: BrowserContext, complaints: string[]): Promise<void> {
  await context.addInitScript(complainOfRestlessness)
  context.on('page', page => {
    goDespiteStepBack(page)
    page.on('pageerror', error => complaints.push(`${page.url()}: ${error.stack ?? error.message}`))
    page.on('console', message => {
      // a lost link is the program's to bear, not a fault of the page
      if (message.type() !== 'error' || /WebSocket connection|net::ERR_/.test(message.text())) return
      complaints.push(`${page.url()}: ${message.text()}`)
    })
  })
}

/**
 * The page takes a step back of its own a moment after its window has closed, and that calls off an address which the browser
 * is just fetching. No person is so quick; a journey enters the address once more.
 */
function goDespiteStepBack(page: Page): void {
  const go = page.goto.bind(page)
  page.goto = (...where) =>
    go(...where).catch((error: Error) => {
      if (!error.message.includes('net::ERR_ABORTED')) throw error
      return go(...where)
    })
}

/** Who has gone through the form in this file. His next pages open as on a device that knows him, at a sixth less cost. */
const signedIn = new Set<Person>()

export async function signIn(page: Page, farm: Farm, person: Person, path = '/'): Promise<void> {
  await page.goto(`/prihlaseni?back=${encodeURIComponent(path)}`)
  await page.locator('input[name=email]').fill(people[person])
  await page.locator('input[type=password]').fill(farm.password)
  await page.keyboard.press('Enter')
  await page.waitForURL(url => url.pathname !== '/prihlaseni')
  signedIn.add(person)
}

/** On a device where he has signed in some other day. */
async function comeBack(page: Page, { url, password }: Farm, person: Person, path: string): Promise<void> {
  const client = await Client.connect(Number(new URL(url).port))
  await client.signIn(people[person], password)
  client.close()
  const token = client.token!
  await page.context().addCookies([{ name: 'orvana_token', value: token, url, sameSite: 'Strict' }])
  const remembered = await page.addInitScript(token => localStorage.setItem('orvana.token', token), token)
  await page.goto(path)
  await remembered.dispose()
  await page.waitForFunction(() => localStorage.getItem('orvana.user'))
}

/** Keeps a picture of the page where nothing is committed from; answers with its place. */
export async function picture(page: Page, name: string): Promise<string> {
  const folder = join(root, 'node_modules', '.cache', 'pictures')
  mkdirSync(folder, { recursive: true })
  const file = join(folder, `${name}.png`)
  await page.screenshot({ path: file, animations: 'disabled' })
  return file
}
