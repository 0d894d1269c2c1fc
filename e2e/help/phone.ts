/*
 * Runs a browser as a separate process on a profile folder that survives it, so a journey can kill
 * it and start again with whatever reached the disk. Starting spawns the process, reads its
 * debugging address from stderr and attaches to it. It has to be opened inside a running test,
 * whose end kills the browser, removes the folder and checks the complaints.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { browserOptions, findChromium } from './chromium.ts'
import { watch } from './farm.ts'

export interface Phone {
  /** Starts the browser with all that it has on the disk. */
  start(url: string): Promise<Page>
  /** Ends the whole browser as a phone does that needs its memory: nothing in it is asked or told. */
  kill(): Promise<void>
}

/** A browser with a disk of its own, which outlives it. */
export async function openPhone(): Promise<Phone> {
  const folder = mkdtempSync(join(tmpdir(), 'orvana-phone-'))
  // Each start replaces this, so it reaches only the latest browser: kill one before starting the
  // next on the same folder.
  let kill = () => Promise.resolve()
  const complaints: string[] = []
  const { expect, onTestFinished } = await import('vitest')
  onTestFinished(async () => {
    await kill()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    expect(complaints).toEqual([])
  })
  return {
    // Looks the variable up at each call; handing over its present value would keep the one that
    // does nothing.
    kill: () => kill(),
    async start(url) {
      const options = ['--headless=new', '--remote-debugging-port=0', `--user-data-dir=${folder}`, '--no-first-run']
      const browser = spawn(findChromium()!, [...options, ...browserOptions(), 'about:blank'], {
        stdio: ['ignore', 'ignore', 'pipe'],
      })
      const ended = new Promise<void>(resolve => browser.on('exit', () => resolve()))
      kill = () => {
        browser.kill('SIGKILL')
        return ended
      }
      let said = ''
      const address = await new Promise<string>((resolve, reject) => {
        browser.stderr.on('data', (chunk: Buffer) => {
          said += chunk.toString()
          const found = /listening on (ws:\S+)/.exec(said)
          if (found) resolve(found[1]!)
        })
        // Once the address was found, this rejection has no effect.
        void ended.then(() => reject(new Error(`The browser did not start:\n${said}`)))
      })
      // The browser's default context is the one kept in the folder; a new one would store nothing
      // there.
      const [context] = (await chromium.connectOverCDP(address)).contexts()
      context!.setDefaultTimeout(30_000)
      // Must come before the page is opened, as it hears only of later ones.
      await watch(context!, complaints)
      const page = await context!.newPage()
      await page.setViewportSize({ width: 390, height: 844 })
      await page.goto(url)
      return page
    },
  }
}

/** All screens, and what the forms ask, are on the device. */
export const isReady = (page: Page) =>
  page.evaluate(async () => {
    await navigator.serviceWorker.ready
    const worker = await (await fetch('/worker.js')).text()
    const files = Array.from(worker.matchAll(/"(\/assets\/[^"]+)"/g), ([, file]) => file!)
    const pause = () => new Promise(resolve => setTimeout(resolve, 100))
    for (const file of files) while (!(await caches.match(file))) await pause()
    const count = () =>
      new Promise<number>(done => {
        const opening = indexedDB.open('orvana')
        opening.onsuccess = () => {
          const { result: base } = opening
          if (!base.objectStoreNames.contains('MEMORY')) return (base.close(), done(0))
          // Counts the records under the key 'all', so 0 means keep waiting and 1 means ready.
          const counting = base.transaction('MEMORY').objectStore('MEMORY').count('all')
          counting.onsuccess = () => (base.close(), done(counting.result))
        }
      })
    while (!(await count())) await pause()
  })
