import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, people, startFarm } from './help/farm.ts'
import { allFields } from './help/fields.ts'
import { mailedLink } from './help/mail.ts'
import { startWidgets } from './help/widgets.ts'

const farm = await startFarm()
const { openWidgets } = await startWidgets(farm)

const account = (page: Page, name: string) => page.getByRole('button', { name: `Účet: ${name}` })
const menu = (page: Page) => page.getByRole('navigation', { name: 'Hlavní menu' })

test('a right that an administrator takes is gone from the open browser of his colleague', async () => {
  const driver = await allFields(await openPage(farm, { as: 'driver', path: '/pole/' }))
  await driver.getByRole('row').nth(1).waitFor()
  const farmer = await openWidgets('RoleSwitch', { as: 'farmer' })
  const fields = farmer.getByRole('group', { name: 'Tomáš Dvořák' }).getByRole('checkbox', { name: 'Pole' })

  await fields.uncheck()
  await driver.waitForURL('/mapa')
  const link = menu(driver).getByRole('link', { name: 'Pole' })
  await link.waitFor({ state: 'detached' })
  await fields.check()
  await link.click()
  await driver.getByRole('row').nth(1).waitFor()
})

test('an administrator works in the account of a colleague and comes back to his own', async () => {
  const page = await allFields(await openPage(farm, { as: 'farmer', path: '/pole/' }))
  await account(page, 'Jana Novotná').click()
  await page.getByRole('list', { name: 'Kolegové' }).getByText('Tomáš Dvořák').click()
  await page.getByRole('button', { name: 'Přepnout účet' }).click()
  await account(page, 'Tomáš Dvořák').click()
  await page.getByRole('row').nth(1).waitFor()
  expect(await page.getByRole('button', { name: 'Přidat pole' }).count()).toBe(0)
  await page.getByText('Zpět do účtu Jana Novotná').click()
  await account(page, 'Jana Novotná').waitFor()
  await page.getByRole('button', { name: 'Přidat pole' }).waitFor()
})

test('a forgotten password is replaced through the link in the mail, and other devices must sign in again', async () => {
  const lost = await allFields(await openPage(farm, { as: 'driver', path: '/pole/' }))
  await account(lost, 'Tomáš Dvořák').waitFor()
  const page = await openPage(farm, { path: '/prihlaseni' })
  await page.getByRole('link', { name: 'Zapomněli jste heslo?' }).click()
  const send = page.getByRole('button', { name: 'Poslat odkaz' })
  // the page before it asks for an address, too
  await send.waitFor()
  await page.getByLabel('E-mail').fill(people.driver)
  await send.click()
  const link = await mailedLink(farm, people.driver)
  await page.goto(link)
  await page.getByLabel('Nové heslo').fill('nove-heslo-ridice')
  await page.getByRole('button', { name: 'Nastavit heslo' }).click()
  await account(page, 'Tomáš Dvořák').waitFor()
  await lost.waitForURL(/\/prihlaseni/)

  const other = await openPage(farm, { path: '/prihlaseni' })
  await other.getByLabel('E-mail').fill(people.driver)
  await other.locator('input[type=password]').fill(farm.password)
  await other.keyboard.press('Enter')
  await other.getByRole('alert').waitFor()
})
