/*
 * Walks a farmer through the animal pages in a real browser and then asks the server what was
 * stored. The forms are filled and saved through the page, while written() fetches the newest
 * activity of a type over a separate connection, so that display and storage are checked apart.
 * One farm is started for the whole file and the tests share it, so what one test saves is still
 * there for the next.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, picture, startFarm } from './help/farm.ts'

/**
 * Holds just the properties that the assertions touch. The dates are typed by getTime alone, which
 * is enough to compare them as numbers through the unary plus.
 */
interface SentActivity {
  from_date: { getTime(): number }
  to_date: { getTime(): number }
  inputs: { livestock: { feeding_category_id: string; number: number; number_unit: string; stalling_type: number } }[]
  land_areas?: { covered_area: number }[]
}

const farm = await startFarm()
/**
 * Gives a minute of slack: an end time stored slightly before the moment of saving still counts as
 * later than this.
 */
const begun = new Date(Date.now() - 60_000)

/**
 * Call it after saved(), or the activity may not have reached the server yet. With a limit of 1
 * the tests count on the timeline giving the latest one first. An empty answer makes the
 * destructured value undefined, and the next property access then fails the test.
 */
async function written(activityType: string): Promise<SentActivity[]> {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const works = await client.call<SentActivity[]>('Kelmora_Activities_GetTimeline', { activityType, limit: 1 })
  client.close()
  return works
}

/**
 * The text filter also matches a row that merely encloses the herd's own row. Of nested matches
 * the innermost comes last in the document, hence last().
 */
const herd = (page: Page, name: string) => page.locator('li, tr').filter({ hasText: name }).last()
const save = (page: Page) => page.getByRole('button', { name: 'Uložit aktivitu' })
const saved = (page: Page) => page.getByText('Aktivita je uložená.').waitFor()

test.each([390, 1280])('a herd becomes a stalling, and the same herd goes to pasture, at %d pixels', async width => {
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/', width })
  // At 390 pixels the links are reached through the menu, at 1280 directly.
  if (width < 600) await page.getByRole('button', { name: 'Menu' }).first().click()
  await page.getByRole('link', { name: 'Zvířata' }).click()
  await herd(page, 'Dojnice').waitFor()
  await page.getByText('ukázka', { exact: true }).waitFor()
  await picture(page, `animals-${width}`)
  await herd(page, 'Dojnice').getByRole('link', { name: 'Ustájení' }).click()
  // the registry has counted them
  await page.waitForFunction(() => [...document.querySelectorAll('input')].some(input => input.value === '118,4'))
  await save(page).click()
  await saved(page)
  // The form shows 118,4 and the list the same count with two decimals. By the second width the
  // farm may hold such an entry already, so first() keeps the locator to one element.
  await page.getByRole('listitem').filter({ hasText: '118,40 ks Dojnice' }).first().waitFor()

  const [stalling] = await written('stalling')
  // toMatchObject ignores further properties but compares the length of the array, so exactly one
  // herd must have been sent.
  expect(stalling!.inputs).toMatchObject([
    { livestock: { feeding_category_id: expect.stringMatching(/\/1-9$/) as string, number: 118.4, stalling_type: 1 } },
  ])
  // setHours returns milliseconds, so this is local midnight as a number. The stalling has to
  // start exactly there and to end about now.
  const today = new Date().setHours(0, 0, 0, 0)
  expect(+stalling!.from_date).toBe(today)
  expect(+stalling!.to_date).toBeGreaterThan(+begun)

  await page.getByRole('tab', { name: 'Zvířata' }).click()
  await herd(page, 'Dojnice').getByRole('link', { name: 'Pastva' }).click()
  // Picks a field that isn't chosen yet, since a click on a pressed one would take it out.
  await page.getByRole('listitem').locator('[aria-pressed=false]').first().click()
  // The name must go on with a digit, so the click waits until the button counts the chosen field.
  await page.getByRole('button', { name: /^Pokračovat \d/ }).click()
  await page.waitForFunction(() => [...document.querySelectorAll('input')].some(input => input.value === '118,4'))
  await save(page).click()
  await saved(page)
  const [grazing] = await written('pasturing')
  expect(grazing!.inputs).toMatchObject([{ livestock: { number: 118.4 } }])
  expect(grazing!.land_areas).toMatchObject([{ covered_area: expect.any(Number) as number }])
})

test('records of animals are opened, archived and taken back, and many are chosen at once', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/zvirata/' })
  await page.getByRole('tab', { name: 'Ustájení a pastva' }).click()
  const first = page.locator('[data-id]').first()
  // Pins the record by its id. The locator "first" is evaluated anew at each use and would mean
  // another card as soon as this one leaves the list.
  const id = await first.getAttribute('data-id')
  const card = page.locator(`[data-id="${id}"]`)
  await first.getByRole('link').first().click()
  await page.getByRole('dialog').getByLabel('Poznámka').fill('nové telení')
  await save(page).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  // Serves both directions: archiving takes the card out of the current list, and restoring takes
  // it out of the archive. Waiting for it to go proves that the action was carried out before the
  // view is switched.
  const fromMenu = async (action: string) => {
    await card.getByRole('button', { name: 'Co s aktivitou' }).click()
    await page.locator('.v-menu').getByText(action, { exact: true }).click()
    await card.waitFor({ state: 'detached' })
  }
  const archive = page.getByRole('button', { name: 'Archiv', exact: true })
  await fromMenu('Archivovat')
  await archive.click()
  await fromMenu('Obnovit z archivu')
  // The same button leads into the archive and back out, so this second click returns to the
  // current records.
  await archive.click()
  await card.waitFor()

  await page.getByRole('button', { name: 'Vybrat', exact: true }).click()
  for (const place of [0, 1]) await page.locator('[data-id]').nth(place).getByRole('checkbox').check()
  await page.getByRole('button', { name: 'Upravit hromadně' }).click()
  await page.getByRole('dialog').waitFor()
})

test('a herd without a stalling yet is asked how it is kept, which its manure is counted by', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/zvirata/' })
  await herd(page, 'Telata do 6 měsíců').getByRole('link', { name: 'Ustájení' }).click()
  // Waits for a count without fixing which: "7" or "118,4" would pass, an empty input wouldn't.
  await page.waitForFunction(() =>
    [...document.querySelectorAll('input')].some(input => /^\d+(,\d+)?$/.test(input.value)),
  )
  // This first attempt is meant to be refused, with a message at the missing kind of stalling. The
  // second save goes through once an option is chosen.
  await save(page).click()
  const kind = page.locator('.v-select').filter({ hasText: 'Typ ustájení' })
  await kind.locator('.v-messages__message').waitFor()
  await kind.click()
  await page.getByRole('option', { name: 'Hluboká podestýlka' }).click()
  await save(page).click()
  await saved(page)
  const [stalling] = await written('stalling')
  // Type 2 tells this stalling from the one of type 1 that the first test saved.
  expect(stalling!.inputs).toMatchObject([{ livestock: { stalling_type: 2 } }])
})
