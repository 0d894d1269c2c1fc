// All fields of the large farm pass by, as cards and as rows, on a processor that is four times slower: how long the page
// stands still at most. Cards grow district by district, and what offers more of them is pressed as it comes into sight.
// Four times slower is the same everywhere: a fixed list is drawn first and says how much this processor has to be slowed
// down. It took REFERENCE milliseconds on the processor on which the rows, four times slower, had a pause of 43 ms. It only
// means something while the machine has nothing else to do.
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { Page } from 'playwright-core'
import { filledFarm, openPage, startFarm } from '../e2e/help/farm.ts'
import { build } from '../scripts/build.ts'

const [ROUNDS, LONGEST, SLOWER, REFERENCE] = [2, 50, 4, 0.9]

/** The large farm without its ten seasons of work: the list shows none of it, and it takes most of the time to fill. */
async function startFields() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const store = new DatabaseSync(join(folder, 'orvana.db'))
  store.exec('CREATE TABLE "SampleFarm" (place INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, doc TEXT NOT NULL)')
  const isThere = store.prepare('INSERT INTO "SampleFarm" (id, doc) VALUES (?, ?)')
  const doc = JSON.stringify({ filled: { $date: Date.now() } })
  for (const area of ['activities', 'drives', 'feeding', 'trade']) isThere.run(area, doc)
  store.close()
  // a server that finds a store wants the key to its secrets
  writeFileSync(join(folder, 'secret.key'), randomBytes(32).toString('base64'))
  process.env[filledFarm.large] = folder
  try {
    return await startFarm('large')
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Milliseconds that making, styling and laying out a plain list takes this processor. */
async function drawFixedList(): Promise<number> {
  const page = await (await farm.browser()).newPage()
  const times = await page.evaluate(() =>
    Array.from({ length: 1000 }, (_, round) => {
      const begun = performance.now()
      const list = document.createElement('ul')
      list.style.cssText = 'display: grid; grid-template-columns: repeat(4, 1fr)'
      for (let i = 0; i < 40; i++) {
        const item = document.createElement('li')
        item.innerHTML = `<b>Pole ${i}</b> <span>${i * round} ha</span> <small>pšenice ozimá</small>`
        list.append(item)
      }
      document.body.append(list)
      void list.offsetHeight
      list.remove()
      return performance.now() - begun
    }),
  )
  await page.close()
  // the calmest rounds are the processor's own: so short a piece of work is done before others get their turn
  const calmest = times.toSorted((a, b) => a - b).slice(0, 100)
  return calmest.reduce((sum, time) => sum + time) / calmest.length
}

/** Scrolls a stretch and gives the longest pause between two frames, in milliseconds. */
const scroll = (page: Page) =>
  page.evaluate(async () => {
    /** Pixels a frame, as a finger sends a list on its way, and frames. */
    const [step, stretch] = [60, 10]
    const scroller = document.querySelector('.list-table-long .v-table__wrapper') ?? document.scrollingElement!
    document.querySelector<HTMLElement>('.page section > button')?.click()
    let longest = 0
    for (let i = 0; i < stretch; i++) {
      const begun = performance.now()
      scroller.scrollTop += step
      await new Promise(requestAnimationFrame)
      longest = Math.max(longest, performance.now() - begun)
    }
    return longest
  })

/** Goes on to the next place where the list grows; false at its end. */
const leap = (page: Page) =>
  page.evaluate(async () => {
    const [far, calm] = [2400, 10]
    const frame = () => new Promise(requestAnimationFrame)
    const scroller = document.querySelector('.list-table-long .v-table__wrapper') ?? document.scrollingElement!
    const offer = () => document.querySelector<HTMLElement>('.page section > button')
    const isGrowing = () => !!document.querySelector('.page section ~ [aria-busy=true]')
    // most additions are passed over, or a pass would take minutes
    for (let i = 0; i < 2; i++) {
      offer()?.click()
      await frame()
    }
    const next = offer()
    if (next) next.scrollIntoView({ block: 'center' })
    else scroller.scrollTop += far
    // what a leap brings into sight all at once no finger would
    for (let i = 0; i < calm; i++) await frame()
    const isAtEnd = scroller.scrollTop + scroller.clientHeight >= scroller.scrollHeight - 1
    return !isAtEnd || !!offer() || isGrowing()
  })

console.log('building the page and filling the farm')
const failure = await build()
if (failure) throw new Error(failure)
const farm = await startFields()
const fixed = await drawFixedList()
const rate = (SLOWER * REFERENCE) / fixed
console.log(`a fixed list takes ${fixed.toFixed(2)} ms, so the processor is slowed down ${rate.toFixed(1)} times`)

for (const [name, width, isTable] of [
  ['cards', 1280, false],
  ['cards on a phone', 390, false],
  ['rows', 1280, true],
] as const) {
  const page = await openPage(farm, { as: 'farmer', path: '/pole/', width })
  const line = await page.context().newCDPSession(page)
  const slowDown = (rate: number) => line.send('Emulation.setCPUThrottlingRate', { rate })
  const best: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await page.goto('/pole/')
    await page.getByText(/^602 polí · /).waitFor()
    await page.getByRole('button', { name: isTable ? 'Tabulka' : 'Karty' }).click()
    if (isTable) {
      await page.getByRole('combobox', { name: 'Řádků na stránku' }).click()
      await page.getByRole('option', { name: 'Vše' }).click()
    }
    // a browser lights no row under the pointer while somebody scrolls, but does when a script scrolls
    await page.mouse.move(0, 0)
    await page.waitForTimeout(1000)
    const pauses: number[] = []
    // the last cards are still being drawn when nothing more is offered
    for (let ended = 0; ended < 3; ended = (await leap(page)) ? 0 : ended + 1) {
      await slowDown(rate)
      pauses.push(await scroll(page))
      await slowDown(1)
    }
    const cards = await page.locator('.page section li').count()
    if (!isTable && cards < 600) throw new Error(`Only ${cards} fields came by`)
    // of each stretch the calmest round: the rest is other work's
    pauses.forEach((pause, place) => (best[place] = Math.min(best[place] ?? Infinity, pause)))
    console.log(`${name}, round ${round + 1} of ${ROUNDS}: a pause of ${Math.max(...pauses).toFixed()} ms`)
  }
  await page.context().close()
  const longest = Math.max(...best)
  console.log(`600 fields as ${name}: a pause of ${longest.toFixed()} ms (at most ${LONGEST})`)
  if (longest > LONGEST) process.exitCode = 1
}
await farm.close()
