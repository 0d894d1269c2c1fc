/*
 * Plans a job on the farmer's page and finishes it on the driver's, both open at once on the same
 * farm. The driver's list is loaded before the plan is saved, so that the job reaches him as a new
 * entry. Its id, read from the driver's card, then leads both pages to the same activity after it
 * has changed hands.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, picture, startFarm } from './help/farm.ts'

const farm = await startFarm()

/**
 * Takes a page or a part of it, so a search can be kept to one card or dialog. The exact match
 * matters for strings: "Uložit" doesn't find "Uložit aktivitu".
 */
const button = (page: Page | Locator, name: string | RegExp) => page.getByRole('button', { name, exact: true })
const dialog = (page: Page) => page.getByRole('dialog')
/**
 * A string matches part of an option's name, and a pattern such as /Forterra/ finds the machine
 * without its full label.
 */
async function choose(page: Page, field: string, option: string | RegExp) {
  await page.getByRole('combobox', { name: field }).click()
  await page.getByRole('option', { name: option }).click()
}

test('a driver finds the work that was planned for him, with its tractor, and finishes it on his phone', async () => {
  const driver = await openPage(farm, { as: 'driver', path: '/aktivity/', width: 390 })
  // The list must be there before the farmer saves, or the job would come with the first load and
  // not be announced as new.
  await driver.getByRole('listitem').first().waitFor()

  const farmer = await openPage(farm, { as: 'farmer', path: '/aktivity/nova/tilling?view=form' })
  await button(farmer, 'Přidat pole').click()
  await dialog(farmer).getByRole('listitem').getByRole('button', { pressed: false }).first().click()
  await dialog(farmer)
    .getByRole('button', { name: /^Použít \d/ })
    .click()
  await choose(farmer, 'Stroj', /Forterra/)
  await farmer.getByLabel('Poznámka').fill('Nejdřív souvrať')
  await farmer.getByLabel('Teprve se bude dělat').check()
  // who is to drive has the work in his list, and whoever planned it doesn't
  const assigned = farmer.locator('.v-autocomplete').filter({ hasText: 'Komu je práce přidělená' })
  expect(await assigned.innerText()).toMatch(/Jana Novotná/)
  await choose(farmer, 'Řidič', 'Tomáš Dvořák')
  // Waits for the new name first, because innerText() is read a single time and could still return
  // the old one.
  await assigned.getByText('Tomáš Dvořák').waitFor()
  expect(await assigned.innerText()).not.toMatch(/Jana Novotná/)
  // it stands in the lists on the day that it is due
  await farmer.getByLabel('Termín').fill('24.12.2040')
  // Leaving the field makes the form take over the typed date, which the start then has to follow.
  await farmer.keyboard.press('Tab')
  expect(await farmer.getByLabel('Začátek', { exact: true }).inputValue()).toMatch(/^24\. 12\. 2040/)
  await button(farmer, 'Uložit aktivitu').click()
  await farmer.getByText('Aktivita je uložená.').waitFor()

  // Nothing is looked up yet: the locator is evaluated at each use, so it can be defined before
  // the card exists.
  const plan = driver
    .locator('[data-id]')
    .filter({ has: driver.getByLabel(/přiřazeno: Tomáš Dvořák/) })
    .filter({ hasText: 'Forterra' })
    .first()
  // nothing moves under his thumb until he asks for it
  await button(driver, 'zobrazit 1 novou').tap()
  await plan.waitFor()
  // After a reload the job comes from the server and not from what the open page had received.
  await driver.reload()
  await plan.waitFor()
  await picture(driver, 'assigned-work')
  // Read while the card still matches: once the job is done the label of the assignment is gone,
  // and "plan" would no longer find it.
  const id = await plan.getAttribute('data-id')

  expect(await plan.innerText()).toMatch(/Naplánováno/)
  await button(plan, 'Hotovo').tap()
  await button(dialog(driver), 'Doplním později').tap()
  await driver.getByText('Práce je hotová: ').waitFor()
  // it is his own work from now on
  await driver.reload()
  const done = driver.locator(`[data-id="${id}"]`)
  await done.getByText('Tomáš Dvořák').waitFor()
  expect(await done.getByLabel(/přiřazeno/).count()).toBe(0)

  // pay and the diesel diary want what he has left for later
  await done.getByRole('button', { name: 'chybí čas, chybí nafta' }).tap()
  await dialog(driver)
    .getByLabel(/^Doba práce/)
    .fill('2:30')
  await dialog(driver).getByLabel('Spotřeba nafty').fill('9')
  await button(dialog(driver), 'Uložit').tap()
  await done.getByText('9,0').waitFor()
  // Checked after 9,0 has appeared, so the card is already redrawn with the added figures.
  expect(await done.innerText()).not.toMatch(/chybí/)
  await farmer.goto(`/aktivity/uprava/${id}`)
  // Polls, since the form may still be filling. The 2:30 typed on the phone reads 02:30 here.
  await expect.poll(() => farmer.getByLabel(/^Doba práce/).inputValue()).toBe('02:30')
  // it lies behind him, and not ahead
  const [day, month, year, hour, minute] = (await farmer.getByLabel('Konec', { exact: true }).inputValue()).match(
    /\d+/g,
  )!
  // The job was due in December 2040, so finishing it must have moved its end to now or earlier.
  expect(new Date(`${year}-${month}-${day}T${hour}:${minute}`).getTime()).toBeLessThanOrEqual(Date.now())
})
