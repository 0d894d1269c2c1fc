import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'

const farm = await startFarm()
const phone = 390
/** The one that is out at any hour, with the driver in it. */
const TRACTOR = 'Zetor Forterra 135'

/** The map follows the tractor from now on. */
async function follow(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Stroje', exact: true }).click()
  await page.getByRole('searchbox', { name: 'Hledat stroj' }).fill('forterra')
  const tractor = page.getByRole('article').filter({ hasText: TRACTOR })
  await tractor.getByText(/^\s*online/).waitFor()
  await tractor.getByRole('button', { name: TRACTOR }).click()
}
/** Where the tractor is on this screen: the way there leads to its place. */
const placeOf = (page: Page) => page.getByRole('link', { name: /Navigovat/ }).getAttribute('href')

test('the farmer and the driver follow the same tractor, each in a browser of his own', async () => {
  const farmer = await openPage(farm, { as: 'farmer', path: '/mapa' })
  const driver = await openPage(farm, { as: 'driver', path: '/mapa', width: phone })
  await Promise.all([follow(farmer), follow(driver)])
  // it may be standing for a while, as its driver has his lunch too
  await expect
    .poll(async () => (await placeOf(farmer)) === (await placeOf(driver)), { timeout: 30_000, interval: 200 })
    .toBe(true)
  // to him the others' machines have no place
  // on a phone the list makes room for the graph of the drive, which may come late
  await driver.getByRole('searchbox', { name: 'Hledat stroj' }).waitFor({ state: 'hidden' })
  await driver.getByRole('button', { name: 'Stroje', exact: true }).click()
  await driver.getByRole('searchbox', { name: 'Hledat stroj' }).fill('crystal')
  await driver.getByText('poloha zatím není známá').waitFor()
})

test('a threshold that was set on a bad line holds for the machine, and the driver is out of its reach', async () => {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/stroje/', width: phone })
  await page.getByRole('searchbox', { name: 'Hledat stroj' }).fill('2j1 5520')
  // its works of yesterday bear its name, too
  await page.locator('a[href^="/stroje/uprava/"]', { hasText: TRACTOR }).click()
  await page.getByText('Tomáš Dvořák', { exact: true }).first().waitFor()
  const open = () => page.getByRole('button', { name: 'Nastavení Bluetooth' }).click()
  const dialog = page.getByRole('dialog', { name: 'Nastavení Bluetooth' })
  const fob = dialog.getByRole('slider', { name: 'Tomáš Dvořák' })

  await open()
  await dialog.getByText('v dosahu').waitFor()
  await fob.press('Home')
  await dialog.getByText('mimo dosah').waitFor()
  const lost = line.loseAnswer('Orvana_Machines_SaveBTESettings')
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  await lost
  expect(await dialog.isVisible()).toBe(true)
  line.mend()
  await dialog.waitFor({ state: 'detached' })

  await page.reload()
  await open()
  expect(await fob.getAttribute('aria-valuenow')).toBe('0')
  await dialog.getByRole('slider', { name: 'Citlivost pro všechny řidiče' }).press('ArrowLeft')
  await expect.poll(() => fob.getAttribute('aria-valuenow')).toBe('19')
})

test('a farm without machines gets its first one', async () => {
  const page = await openPage(farm, { as: 'neighbour', path: '/stroje/', width: phone })
  await page.getByRole('link', { name: 'Zetor 7745' }).click()
  await page.getByRole('button', { name: 'Upravit', exact: true }).click()
  await page.getByRole('button', { name: 'Smazat', exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Smazat stroj' }).click()
  await page.getByRole('button', { name: 'Přidat první traktor' }).click()
  await page.getByLabel('Název').fill('Zetor 25')
  await page.getByRole('button', { name: 'Uložit stroj' }).click()
  await page.getByRole('heading', { name: 'Zetor 25' }).waitFor({ state: 'attached' })
  await page.getByRole('button', { name: 'Upravit', exact: true }).click()
  await page.getByLabel('SPZ').fill('1J3 0025')
  await page.getByRole('button', { name: 'Uložit stroj' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.goto('/stroje/')
  await page.getByRole('listitem').filter({ hasText: 'Zetor 25' }).getByText('1J3 0025').waitFor()
})
