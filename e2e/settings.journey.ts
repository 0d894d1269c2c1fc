/*
 * Walks through two parts of the farm's settings, each seen by more than one page at a time. The
 * first test switches connections to fuel systems on and off and checks what can still be read
 * after a reload and by a driver. The second adds a kind of work, uses it on a phone and deletes
 * it, then compares the list of work done with the choice for new work. Both use one farm.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()

/**
 * Exact names matter here: Uložit must not also match Uložit aktivitu.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const system = (page: Page, name: string) => page.getByRole('checkbox', { name, exact: true })
const key = (page: Page) => page.getByRole('textbox', { name: 'Zkopírovat' })

test('an administrator connects the fuel stations, and nobody reads their secrets afterwards', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/muj-ucet/nastaveni/integrace', width: 390 })
  await system(page, 'EvoTech').check()
  await page.getByLabel('Heslo', { exact: true }).waitFor()
  // Pressed with the form still empty, to see that the password is demanded.
  await press(page, 'Zapnout')
  await page.getByText('Heslo je povinný údaj').waitFor()
  for (const [name, value] of Object.entries({
    'Číslo pobočky': '12',
    'Přihlašovací jméno': 'farma',
    Heslo: 'nafta',
    'Číslo čerpací stanice': '3',
  }))
    await page.getByLabel(name, { exact: true }).fill(value)
  // what is typed for one system outlives the saving of another
  await system(page, 'MyOcto').check()
  // The key can be read only now; after the reload the page merely says that it was issued.
  const told = await key(page).inputValue()
  expect(told.length).toBeGreaterThan(30)
  await press(page, 'Zapnout')
  await page.getByText('Propojení bylo zapnuto.').waitFor()

  await page.reload()
  await page.getByText('Klíč je vydaný').waitFor()
  expect(await key(page).count()).toBe(0)
  expect(await page.getByLabel('Heslo', { exact: true }).inputValue()).not.toContain('nafta')

  const driver = await openPage(farm, { as: 'driver', path: '/muj-ucet/nastaveni/integrace' })
  // Both states must hold on one element: the driver sees that the system is on but cannot change
  // it.
  await system(driver, 'EvoTech').and(driver.locator(':checked:disabled')).waitFor()
  expect(await driver.getByText('Číslo pobočky').count()).toBe(0)
  // what it was told is gone then, so one tap is not enough
  await system(page, 'EvoTech').click()
  await press(page, 'Zrušit')
  // Cancelling has to leave the system switched on.
  await system(page, 'EvoTech').and(page.locator(':checked')).waitFor()
  await system(page, 'EvoTech').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Vypnout' }).click()
  await page.getByText('Propojení bylo vypnuto.').waitFor()
})

test("a farm's own kind of work is offered beside the others, and work of it keeps its name once it is given up", async () => {
  const farmer = await openPage(farm, { as: 'farmer', path: '/muj-ucet/nastaveni/uzivatelske-aktivity' })
  await farmer.getByRole('link', { name: 'Přidat typ aktivity' }).click()
  await farmer.getByLabel('Název').fill('Mulčování sadu')
  await press(farmer, 'Uložit')
  await farmer.getByRole('link', { name: 'Mulčování sadu' }).waitFor()

  const phone = await openPage(farm, { as: 'farmer', path: '/aktivity/nova', width: 390 })
  await press(phone, 'Mulčování sadu')
  await press(phone, 'Uložit aktivitu')
  // The lookahead turns down /aktivity/nova, where the phone already is, so this waits for the
  // list that follows saving.
  await phone.waitForURL(/\/aktivity(?!\/nova)/)

  // Searched without accents or the capital letter.
  await farmer.getByRole('searchbox').fill('mulcovani')
  await press(farmer, 'Smazat Mulčování sadu')
  await farmer.getByRole('dialog').getByRole('button', { name: 'Smazat' }).click()
  await farmer.getByText('Typ aktivity byl smazán.').waitFor()
  await farmer.goto('/aktivity/')
  await farmer.getByText('Mulčování sadu').first().waitFor()
  await farmer.goto('/aktivity/nova')
  // Another kind is awaited first; a count of 0 on a page not yet drawn would prove nothing.
  await farmer.getByRole('button', { name: 'Úklid dvora', exact: true }).waitFor()
  expect(await farmer.getByRole('button', { name: 'Mulčování sadu' }).count()).toBe(0)
})
