/*
 * Covers how people get into the farm and what they may do there. The first test takes an
 * invitation from the mail to a new password and the newcomer's own pages. The second changes a
 * role, looks for the effect on a person who has it, and then tries to take the rights from the
 * last administrator. Checkbox states are awaited rather than read once, because they change only
 * after the server or a dialog has answered.
 */
import type { Page } from 'playwright-core'
import { test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { mailedLink } from './help/mail.ts'

const farm = await startFarm()

const dialog = (page: Page) => page.getByRole('dialog')
const right = (page: Page, name: string | RegExp) => page.getByRole('checkbox', { name, exact: true })
/**
 * Loads the list anew each time, so the rights shown aren't left over from the screen before.
 */
async function openPerson(page: Page, name: string, tab: string): Promise<void> {
  await page.goto('/lide/')
  await page.getByRole('link', { name }).first().click()
  await page.getByRole('tab', { name: tab }).click()
}

test('an invitation opened where somebody else is signed in leads its owner in, who learns why he sees nothing yet', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/lide/' })
  await page.getByRole('button', { name: 'Přidat zaměstnance' }).click()
  await dialog(page).getByLabel('Jméno a příjmení').fill('Eva Malá')
  await dialog(page).getByLabel('E-mail', { exact: true }).fill('eva@farma.cz')
  await dialog(page).getByRole('button', { name: 'Pozvat' }).click()
  await page.getByRole('heading', { name: 'Eva Malá' }).waitFor()
  const link = await mailedLink(farm, 'eva@farma.cz')
  // Opened in the page where the farmer is still signed in. Only the path of the link is used, so
  // it resolves against the address that this page already works with.
  await page.goto(new URL(link).pathname)
  await page.getByLabel('Nové heslo').fill('jaro-na-poli')
  await page.getByRole('button', { name: 'Nastavit heslo' }).click()
  await page.getByText('Zatím tu máte jen svůj účet.').waitFor()
  // The account button bears the newcomer's name, which proves that the farmer's session was
  // replaced.
  await page.getByRole('button', { name: 'Účet: Eva Malá' }).click()
  await page.getByText('Moje docházka').click()
  await page.getByRole('heading', { name: 'Moje docházka' }).waitFor()
})

test('a changed role reaches who has it, and the last administrator stays one', async () => {
  const page = await openPage(farm, { as: 'farmer', width: 390, path: '/muj-ucet/nastaveni/role' })
  await page.getByRole('link', { name: 'Řidič' }).click()
  // whoever may edit also sees
  await right(page, 'Kalendář: Upravovat').check()
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await dialog(page).getByRole('button', { name: 'Dát nová oprávnění' }).click()
  await dialog(page).waitFor({ state: 'detached' })
  await openPerson(page, 'Tomáš Dvořák', 'Oprávnění')
  // Only editing was ticked in the role, so a ticked viewing right shows both that the one brings
  // the other and that the change reached this person.
  await right(page, 'Kalendář: Nahlížet').and(page.locator(':checked')).waitFor()

  await openPerson(page, 'Jana Novotná', 'Oprávnění')
  const rules = right(page, 'Smí všechno a určuje, co smějí ostatní')
  // First the way back: after cancelling, the box must be ticked again, although the click had
  // asked to clear it.
  await rules.click()
  await dialog(page).getByRole('button', { name: 'Zrušit' }).click()
  await rules.and(page.locator(':checked')).waitFor()
  await rules.click()
  await dialog(page).getByRole('button', { name: 'Přestat být správcem' }).click()
  await page.getByText('Firmě musí zůstat správce').waitFor()
  // The refusal alone isn't enough; the box must also return to what still holds.
  await rules.and(page.locator(':checked')).waitFor()
})
