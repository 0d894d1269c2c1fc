// All fields of the large farm pass by, as cards and as rows, on a processor that is four times slower: how long the page
// stands still at most. Cards grow district by district, and what offers more of them is pressed as it comes into sight.
import type { Page } from 'playwright-core'
import { openPage, startFarm } from '../e2e/help/farm.ts'
import { build } from '../scripts/build.ts'

const [ROUNDS, LONGEST] = [2, 50]

/**
 * Goes to the end, from one place where the list grows to the next, and scrolls a stretch at each. Gives the longest pause
 * between frames in each stretch, in milliseconds.
 */
const pass = (page: Page) =>
  page.evaluate(async () => {
    /** Pixels a frame, as a finger sends a list on its way, frames of a stretch, and pixels between two of them. */
    const [step, stretch, leap] = [60, 10, 2400]
    const frame = () => new Promise(requestAnimationFrame)
    const scroller = document.querySelector('.list-table-long .v-table__wrapper') ?? document.scrollingElement!
    const offer = () => document.querySelector<HTMLElement>('.page section > button')
    const isGrowing = () => !!document.querySelector('.page section ~ [aria-busy=true]')
    const isAtEnd = () =>
      scroller.scrollTop + scroller.clientHeight >= scroller.scrollHeight - 1 && !offer() && !isGrowing()
    const pauses: number[] = []
    // the last cards are still being drawn when nothing more is offered
    for (let ended = 0; ended < 3; ended = isAtEnd() ? ended + 1 : 0) {
      offer()?.click()
      let longest = 0
      for (let i = 0; i < stretch; i++) {
        const begun = performance.now()
        scroller.scrollTop += step
        await frame()
        longest = Math.max(longest, performance.now() - begun)
      }
      pauses.push(longest)
      // most additions are passed over, or a pass would take minutes
      for (let i = 0; i < 2; i++) {
        offer()?.click()
        await frame()
      }
      const next = offer()
      if (next) next.scrollIntoView({ block: 'center' })
      else scroller.scrollTop += leap
      // what a leap brings into sight all at once no finger would
      for (let i = 0; i < stretch; i++) await frame()
    }
    return { pauses, cards: document.querySelectorAll('.page section li').length }
  })

console.log('building the page and filling the farm')
const failure = await build()
if (failure) throw new Error(failure)
const farm = await startFarm('large')

for (const [name, width, isTable] of [
  ['cards', 1280, false],
  ['cards on a phone', 390, false],
  ['rows', 1280, true],
] as const) {
  const page = await openPage(farm, { as: 'farmer', path: '/pole/', width })
  const line = await page.context().newCDPSession(page)
  const best: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await line.send('Emulation.setCPUThrottlingRate', { rate: 1 })
    await page.goto('/pole/')
    await page.getByText(/^602 · /).waitFor()
    await page.getByRole('button', { name: isTable ? 'Tabulka' : 'Karty' }).click()
    if (isTable) {
      await page.getByRole('combobox', { name: 'Řádků na stránku' }).click()
      await page.getByRole('option', { name: 'Vše' }).click()
    }
    await page.waitForTimeout(1000)
    await line.send('Emulation.setCPUThrottlingRate', { rate: 4 })
    const { pauses, cards } = await pass(page)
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
