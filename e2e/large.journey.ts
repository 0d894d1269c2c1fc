// A farm of 600 fields and ten seasons: what every area must bear.
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { editOutline, withoutPictures } from './help/map.ts'

const farm = await startFarm('large')

const TRACTOR = 'Zetor Crystal 170 č. 21'

const dialog = (page: Page) => page.getByRole('dialog')

test('a field is found among six hundred, and its page has what was done there', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/pole/', width: 390 })
  await page.getByText(/^602 polí · /).waitFor()
  await page.getByPlaceholder(/^Například U lesa/).fill('U lesa 15')
  await page.getByText(/^1 pole · /).waitFor()
  await page.getByRole('link', { name: 'U lesa 15' }).click()
  await page.getByRole('heading', { name: 'U lesa 15' }).waitFor()
  // what grows there now may have been sown yesterday
  await page
    .getByRole('button', { name: / \d{4}$/ })
    .first()
    .click()
  await page
    .getByRole('listitem')
    .getByRole('link', { name: /^\d\d\.\d\d\.\d{4}/ })
    .first()
    .waitFor()
})

test('the map shows them all, and one is opened for a change', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/pole/' })
  await withoutPictures(page, farm)
  await page.goto('/mapa')
  await editOutline(page, 'U lesa 15')
  await page.getByRole('region', { name: 'Úprava hranice pole' }).waitFor()
})

test('the crop plan is put on paper whole', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/plodiny/' })
  await page.getByRole('rowheader', { name: /ha/ }).first().waitFor()
  await page.emulateMedia({ media: 'print' })
  const printed = await page.locator('.grid').evaluate(grid => {
    dispatchEvent(new Event('beforeprint'))
    return [grid.querySelectorAll('th[scope=row]').length, grid.scrollHeight - grid.clientHeight]
  })
  expect(printed).toEqual([602, 0])
})

test('work on twenty fields at once is saved, and the store gives what it took', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/nova/' })
  await page.getByRole('button', { name: '23 - Postřikování', exact: true }).click()
  const free = page.getByRole('listitem').locator('[aria-pressed=false]')
  for (let i = 0; i < 20; i++) await free.first().click()
  await page.getByRole('button', { name: /^Pokračovat \d/ }).click()
  await page.getByRole('textbox', { name: 'Přípravek' }).click()
  await dialog(page).getByRole('listitem').getByRole('button').first().click()
  await page.getByLabel('Dávka').fill('0,1')
  await page.getByRole('button', { name: 'Uložit aktivitu' }).click()
  await page.getByText('Aktivita je uložená.').waitFor()

  await page.goto('/sklady/')
  await page.getByRole('region', { name: 'Sklad přípravků', exact: true }).getByRole('listitem').first().waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
})

test('one of forty-six machines is found on the map and in the list, and yesterday for all of them', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/mapa' })
  await page.getByRole('button', { name: 'Stroje', exact: true }).click()
  await page.getByRole('searchbox', { name: 'Hledat stroj' }).fill('č. 21')
  await page.getByRole('article').getByRole('button', { name: TRACTOR }).click()
  await page.getByRole('link', { name: /Navigovat/ }).waitFor()

  await page.getByRole('button', { name: 'Jízdy', exact: true }).click()
  await page.getByRole('combobox', { name: 'Období' }).click()
  await page.getByRole('option', { name: 'Včera' }).click()
  await page.getByLabel('Zobrazit trasy v mapě').check()
  await page.getByRole('button', { name: 'Hledat', exact: true }).click()
  // of so many only those in sight are drawn
  const work = page.locator('.tracks > tbody').filter({ has: page.locator('.type-label') })
  await work.first().getByRole('button').first().click()
  await page.getByRole('tab', { name: 'Souhrn' }).click()
  await page.getByText('Obdělaná plocha').first().waitFor()

  await page.goto('/stroje/')
  await page.getByRole('searchbox', { name: 'Hledat stroj' }).fill('č. 21')
  // its rides may wait above the table
  await page.getByRole('table').getByRole('link', { name: TRACTOR }).click()
  await page.getByRole('heading', { name: TRACTOR }).waitFor({ state: 'attached' })
})
