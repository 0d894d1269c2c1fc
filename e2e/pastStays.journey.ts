/*
 * Checks that deleting things of the present leaves other years as they were. One test compares
 * last year's revenue before and after a store is deleted, the other counts the meadows of a
 * future season while crops are cleared, removed and brought back. Both read their numbers from
 * the tables on the page and work on the same farm.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * Drops spaces and currency and turns the decimal comma into a point: "1 234,50 Kč" gives 1234.5.
 * A text without digits gives 0, not NaN.
 */
const readNumber = (text: string) => Number(text.replace(/[^\d,-]/g, '').replace(',', '.'))

async function earnedLastYear(page: Page) {
  const year = new Date().getFullYear() - 1
  const sum = page.getByRole('row', { name: /^Celkem/ }).getByRole('cell')
  for (const [end, day] of [
    ['Od', `01.01.${year}`],
    ['Do', `31.12.${year}`],
  ] as const) {
    // The total is read before the date is filled, as the wait below ends once that text is gone.
    // So each of the two dates has to change the last total, or the wait times out.
    const shown = await sum.last().innerText()
    await page.getByRole('textbox', { name: end }).fill(day)
    await sum.last().filter({ hasNotText: shown }).waitFor()
  }
  return (await sum.allInnerTexts()).map(readNumber)
}

test('the old granary is given up, and the years in which grain was sold from it keep their revenue', async () => {
  const before = await earnedLastYear(await openPage(farm, { as: 'farmer', path: '/ekonomika-podniku/' }))
  // Without real revenue the comparison at the end would hold for a table of zeros too.
  expect(Math.max(...before)).toBeGreaterThan(1_000_000)

  const page = await openPage(farm, { as: 'farmer', path: '/sklady/' })
  await button(page, 'Nabídka skladu Sýpka').click()
  await page.getByText('Smazat', { exact: true }).click()
  const question = page.getByRole('dialog')
  await question.getByText(/zboží \(počet: \d+\) a pohyby \(\d+\).*Ještě na skladě: .*\st/).waitFor()
  await button(page, 'Smazat sklad').click()
  await page.getByText('Sklad byl smazán.').waitFor()
  expect(await earnedLastYear(await openPage(farm, { as: 'farmer', path: '/ekonomika-podniku/' }))).toEqual(before)
})

test('a season is cleared, and its meadows stay; a meadow that was removed by mistake comes back', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/plodiny/' })
  const season = String(new Date().getFullYear() + 3)
  await button(page, season).click()
  const grass = page.getByRole('complementary', { name: 'Přehledy' }).getByRole('row').filter({ hasText: /Trávy/ })
  // A function and not a value, so that the polls below read the cell again until the table has
  // caught up.
  const fields = async () => readNumber(await grass.first().getByRole('cell').nth(0).innerText())
  await grass.first().waitFor()
  const before = await fields()
  // One meadow is removed below, and the row must still have another to count.
  expect(before).toBeGreaterThan(1)

  await button(page, 'Upravit hromadně').click()
  await page.getByRole('checkbox', { name: season, exact: true }).check()
  await button(page, 'Smazat').click()
  await page.getByText(/rostou i v jiných letech/).waitFor()
  await button(page, 'Upravit hromadně').click()

  await grass.first().getByRole('button').nth(1).click()
  await page
    .locator('.grid')
    .getByRole('button', { name: /^Trávy/ })
    .first()
    .click()
  await page.getByRole('dialog').getByRole('button', { name: 'Smazat' }).click()
  await expect.poll(fields).toBe(before - 1)
  // Undoing must bring back the very count from before the clearing, not just add a row.
  await button(page, 'Vrátit zpět').click()
  await page.getByText('Plodiny jsou zpět.').waitFor()
  await expect.poll(fields).toBe(before)
})
