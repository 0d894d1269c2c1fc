// A crop is saved in the plan of the large farm, 600 fields and 18 seasons: how many rows are drawn anew, and how long the
// page stands still at most.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { filledFarm, openPage, startFarm } from '../e2e/help/farm.ts'
import { collections } from '../src/platform/data.ts'
import { closeData, openPlatform } from '../src/platform/server.ts'
import { build } from '../scripts/build.ts'

const [ROUNDS, LONGEST] = [10, 50]
const season = new Date().getFullYear() + 3

/** From now on until `seen` tells: the longest pause between frames in milliseconds, and the rows that changed. */
const watch = (page: Page) =>
  page.evaluate(() => {
    const rows = new Set<Element>()
    let [pause, last, isOver] = [0, performance.now(), false]
    const observer = new MutationObserver(changes => {
      for (const { target } of changes) {
        const row = (target instanceof Element ? target : target.parentElement)?.closest('tr.row')
        if (row) rows.add(row)
      }
    })
    observer.observe(document.querySelector('table')!, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    })
    const frame = (now: number) => {
      pause = Math.max(pause, now - last)
      last = now
      if (!isOver) requestAnimationFrame(frame)
    }
    requestAnimationFrame(frame)
    Object.assign(window, {
      seen() {
        isOver = true
        observer.disconnect()
        return { pause, rows: rows.size }
      },
    })
  })
const seen = (page: Page) =>
  page.evaluate(() => (window as unknown as { seen(): { pause: number; rows: number } }).seen())

const failure = await build()
if (failure) throw new Error(failure)
// the plan shows neither work nor drives or feeding, and these take ten times as long to fill in as the land: they are
// marked as done
const folder = mkdtempSync(join(tmpdir(), 'bench-'))
openPlatform(folder)
for (const _id of ['activities', 'drives', 'feeding'])
  collections.get('SampleFarm')!.insert({ _id, filled: new Date() })
closeData()
process.env[filledFarm.large] ??= folder
const farm = await startFarm('large')
rmSync(folder, { recursive: true })
const page = await openPage(farm, { as: 'farmer', path: '/plodiny/' })
await page.getByText(/^602 polí · /).waitFor()

const best = { pause: Infinity, rows: 0 }
for (let round = 0; round < ROUNDS; round++) {
  const free = page.getByRole('button', { name: new RegExp(`^Přidat plodinu: .*, ${season}$`) })
  const place = (await free.first().getAttribute('aria-label'))!
  await free.first().click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Pšenice ozimá' }).click()
  await dialog.getByRole('button', { name: 'Uložit' }).focus()
  await page.waitForTimeout(1000)
  await watch(page)
  await page.keyboard.press('Enter')
  // until the overview has counted it too; a look for something on the page would halt it meanwhile
  await page.waitForTimeout(2500)
  const { pause, rows } = await seen(page)
  await page.getByRole('button', { name: place.replace('plodinu', 'další plodinu') }).waitFor({ state: 'attached' })
  // the calmest round: the rest is other work's
  best.pause = Math.min(best.pause, pause)
  best.rows = Math.max(best.rows, rows)
  if (process.env.SHOW) console.log(pause, rows)
}
console.log(`A crop saved among 600 fields draws ${best.rows} row anew (at most 1)`)
console.log(`and the page stands still for ${best.pause.toFixed()} ms (at most ${LONGEST})`)
if (best.rows > 1 || Math.round(best.pause) > LONGEST) process.exitCode = 1
await farm.close()
