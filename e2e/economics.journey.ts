/*
 * Checks the economics of a farm in the browser, comparing figures on the page with each other
 * instead of with fixed sums. The first test reads the wheat row, adds up the details behind it
 * and finds the same numbers in the exported CSV. The second makes a cost without a price in the
 * stores and fills the price in from the economics. Both use one farm, started once.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { findSerious } from './help/widgets.ts'

const farm = await startFarm()
const WHEAT = 'Pšenice ozimá'
/**
 * Keeps digits, commas and hyphens: "1 234,5 Kč" becomes 1234.5. A missing or empty text gives 0.
 */
const readNumber = (text = '') => Number(text.replace(/[^\d,-]/g, '').replace(',', '.'))

test('a farmer sees what wheat has earned, what lies behind it, and takes the figures along', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/ekonomika-podniku/' })
  const amounts = async (name: string) =>
    (await page.getByRole('row', { name }).first().getByRole('cell').allInnerTexts()).slice(1).map(readNumber)
  // last year has its whole harvest, on whatever day this runs
  const year = new Date().getFullYear() - 1
  const wheat = page.getByRole('button', { name: WHEAT })
  for (const [end, day] of [
    ['Od', `01.01.${year}`],
    ['Do', `31.12.${year}`],
  ] as const) {
    // The old costs are remembered so that the wait below can tell when the row has been counted
    // anew; each date must therefore change them.
    const shown = await page.getByRole('row', { name: WHEAT }).getByRole('cell').nth(1).innerText()
    await page.getByRole('textbox', { name: end }).fill(day)
    await page.getByRole('row', { name: WHEAT }).filter({ hasNotText: shown }).waitFor()
  }
  expect(await findSerious(page)).toEqual([])

  const [costs = 0, revenues = 0, profit = 0] = await amounts(WHEAT)
  expect(costs).toBeGreaterThan(0)
  // One decimal place allows a difference below 0.05, enough for figures rounded for display.
  expect(profit).toBeCloseTo(revenues - costs, 1)

  await wheat.click()
  const dialog = page.getByRole('dialog', { name: WHEAT })
  const sold = await dialog.getByRole('row', { name: /^Prodej/ }).allInnerTexts()
  // The text of a table row has tabs between its cells, and the price is in the last.
  const prices = sold.map(row => readNumber(row.split('\t').at(-1)))
  expect(prices.reduce((sum, price) => sum + price, 0)).toBeCloseTo(revenues, 1)
  const kinds = (await dialog.getByRole('definition').allInnerTexts()).map(readNumber)
  // The last definition is left out of the sum; the others together make the costs.
  expect(kinds.slice(0, -1).reduce((sum, price) => sum + price, 0)).toBeCloseTo(costs, 1)
  const works = dialog.getByRole('cell').filter({ has: page.getByRole('link', { name: 'Hnojení' }) })
  // with the field below it
  await works
    .filter({ hasText: /Hnojení\s*\S/ })
    .first()
    .waitFor()
  await dialog.getByRole('button', { name: 'Zavřít' }).click()

  await page.getByRole('button', { name: 'Exportovat' }).click()
  // Waiting begins before the click, or the download could start unnoticed.
  const saving = page.waitForEvent('download')
  await page.getByText('CSV', { exact: true }).click()
  const sheet = await readFile(await (await saving).path(), 'utf8')
  // Figures go into the file quoted and with a decimal comma: 1234.5 is sought as "1234,5".
  const figures = [costs, revenues, profit].map(figure => `"${String(figure).replace('.', ',')}"`)
  expect(sheet).toContain([`"${WHEAT}"`, ...figures].join(';'))
})

test('a price that is missing is added where the economics miss it, and diesel filled by hand is a cost', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/sklady/' })
  const dialog = page.getByRole('dialog')
  await page.getByText(/nafta/i).first().click()
  await page.getByRole('button', { name: 'Příjem', exact: true }).click()
  await dialog.getByLabel('Množství').fill('100000')
  await dialog.getByRole('button', { name: 'Vytvořit' }).click()
  // The next dialog has a field of the same label, so this one must be gone first.
  await dialog.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Výdej', exact: true }).click()
  await dialog.getByLabel('Množství').fill('90000')
  await dialog.getByRole('button', { name: 'Natankovat' }).click()
  await dialog.waitFor({ state: 'hidden' })

  await page.getByRole('link', { name: 'Ekonomika' }).click()
  await page.getByRole('button', { name: 'Doplnit cenu: Nafta' }).waitFor()
  await page.setViewportSize({ width: 390, height: 800 })
  await page.getByRole('button', { name: 'Doplnit cenu: Nafta' }).click()
  await dialog.waitFor()
  await dialog.getByLabel(/^Cena/).fill('28')
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  // 90 000 at a price of 28 is 2 520 000. The pattern takes anything from 2 500 000 to 2 599 999,
  // which leaves room for other fuel without an activity.
  await page
    .getByRole('row', { name: /^Tankování bez aktivity/ })
    .filter({ hasText: /-2\s?5\d\d\s\d{3}/ })
    .waitFor()
  await page.getByRole('button', { name: 'Doplnit cenu: Nafta' }).waitFor({ state: 'hidden' })
  await page.getByRole('row', { name: /^Tankování bez aktivity/ }).scrollIntoViewIfNeeded()
})
