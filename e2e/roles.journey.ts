import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()

/** What a colleague may do, on his own page. */
async function openRights(page: Page, name: string): Promise<void> {
  await page.goto('/lide/')
  await page.getByRole('link', { name }).first().click()
  await page.getByRole('tab', { name: 'Oprávnění' }).click()
  await right(page, 'Pole: Nahlížet').waitFor()
}
const right = (page: Page, name: string) => page.getByRole('checkbox', { name, exact: true })
const menu = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Hlavní menu' }).getByRole('link', { name })

async function chooseRole(page: Page, name: string): Promise<void> {
  await page.getByRole('combobox', { name: 'Role' }).click()
  await page.getByRole('option', { name, exact: true }).click()
}

test('a worker loses a right while he watches, and one role gives him all that he needs', async () => {
  const driver = await openPage(farm, { as: 'driver', path: '/pole/' })
  const farmer = await openPage(farm, { as: 'farmer' })
  await openRights(farmer, 'Tomáš Dvořák')
  await right(farmer, 'Pole: Nahlížet').uncheck()
  await driver.waitForURL('/mapa')
  await menu(driver, 'Pole').waitFor({ state: 'detached' })
  await farmer.getByText('Oprávnění se od této role liší.').waitFor()

  await chooseRole(farmer, 'Agronom')
  await menu(driver, 'Sklady').waitFor()
  expect(await right(farmer, 'Sklady: Nahlížet').isChecked()).toBe(true)
  expect(await right(farmer, 'Pouze vlastní aktivity: Nahlížet').isChecked()).toBe(false)
})

test('a switch that the server refuses goes back and says why', async () => {
  const farmer = await openPage(farm, { as: 'farmer' })
  await openRights(farmer, 'Petr Skála')
  for (const name of ['Stroje: Nahlížet', 'Role uživatelů: Upravovat']) await right(farmer, name).check()
  const storekeeper = await openPage(farm, { as: 'storekeeper' })
  await openRights(storekeeper, 'Tomáš Dvořák')

  // meanwhile he becomes an administrator, whose rights nobody else touches
  await openRights(farmer, 'Tomáš Dvořák')
  await right(farmer, 'Smí všechno a určuje, co smějí ostatní').check()
  await right(farmer, 'Pole: Nahlížet').and(farmer.locator(':disabled')).waitFor()
  await right(storekeeper, 'Mapa: Nahlížet').click()
  await storekeeper.getByText('K této akci nemáte oprávnění').waitFor()
  await right(storekeeper, 'Mapa: Nahlížet').and(storekeeper.locator(':checked')).waitFor()
})

test('a role made from the rights of a person keeps those for which its editor has no switch', async () => {
  const farmer = await openPage(farm, { as: 'farmer', width: 390 })
  await openRights(farmer, 'Petr Skála')
  const machines = farmer.getByRole('tab', { name: 'Stroje' })
  await machines.click()
  await right(farmer, 'Bez stroje: Přiřadit').check()
  await chooseRole(farmer, 'Nová role')
  await farmer.getByRole('textbox', { name: 'Role' }).fill('Brigádník')
  await farmer.getByRole('button', { name: 'Uložit roli' }).click()
  await farmer.getByRole('button', { name: 'Použít znovu' }).waitFor()

  await farmer.goto('/muj-ucet/nastaveni/role')
  await farmer.getByRole('link', { name: 'Brigádník' }).click()
  await right(farmer, 'Poznámky: Nahlížet').check()
  await farmer.getByRole('button', { name: 'Uložit', exact: true }).click()
  await farmer.waitForURL('/muj-ucet/nastaveni/role')

  await openRights(farmer, 'Petr Skála')
  await farmer.getByText('Oprávnění se od této role liší.').waitFor()
  await farmer.getByRole('button', { name: 'Použít znovu' }).click()
  await right(farmer, 'Poznámky: Nahlížet').and(farmer.locator(':checked')).waitFor()
  await machines.click()
  expect(await right(farmer, 'Bez stroje: Přiřadit').isChecked()).toBe(true)

  const overflow = () => document.documentElement.scrollWidth - document.documentElement.clientWidth
  expect(await farmer.evaluate(overflow)).toBe(0)
})
