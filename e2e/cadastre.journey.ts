/*
 * Takes a farmer through the land registry pages: buying the details of a parcel, having it
 * watched for changes, and listing the parcels worked without a lease. The purchase asks him to
 * copy a code, and the watching asks for his consent once the form is valid.
 */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()

/**
 * Dialogs can lie on top of each other, and the one opened last comes last in the document.
 */
const dialog = (page: Page) => page.getByRole('dialog').last()

test('a parcel under a field is bought from the office, and tells whose it is', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/cuzk/parcely' })
  await page.getByRole('link', { name: '6/2', exact: true }).click()
  await page.getByRole('heading', { name: 'Parcela 6/2' }).waitFor()
  await page.getByRole('button', { name: 'Koupit detail parcely' }).click()
  await page.getByRole('button', { name: 'Schválit' }).click({ timeout: 20_000 })
  const code = await dialog(page).locator('strong').innerText()
  // A digit too many makes the code wrong on purpose, so the purchase must be refused.
  await dialog(page).getByRole('textbox').fill(`${code}0`)
  await dialog(page).getByRole('button', { name: 'Schválit' }).click()
  await page.getByText('Opsali jste špatně text').waitFor()
  // The button of the page has the same name as the one in the dialog, so the dialog has to be
  // gone before the next click.
  await dialog(page).waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Schválit' }).click()
  await dialog(page).getByRole('textbox').fill(code)
  await dialog(page).getByRole('button', { name: 'Schválit' }).click()
  // The ownership appears once the office has answered, hence the longer limit.
  await page.getByText('Vlastnické právo').first().waitFor({ timeout: 20_000 })

  await page.getByLabel('Kontrolovat změnu údajů parcely 6/2').check()
  // nobody agrees to what can't be saved yet
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await page
    .getByText(/povinný údaj/)
    .first()
    .waitFor()
  await page.getByLabel('Datum kontroly').fill('01.01.2030')
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  // With the date filled in, the same button now leads to the consent, and the settings are stored
  // after it.
  await dialog(page).getByText('souhlas s automatickým stahováním').waitFor()
  await dialog(page).getByRole('button', { name: 'Uložit', exact: true }).click()
  await page.getByText('Nastavení parcely bylo uloženo').waitFor()
})

test('what the farm works without a lease is told with its owners, also as a file', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/cuzk/parcely' })
  await page.getByRole('button', { name: 'Přehledy' }).click()
  await dialog(page).getByRole('combobox').first().click()
  await page.getByRole('option', { name: 'Parcely bez pachtovní smlouvy' }).click()
  // Polls because the rows arrive after the option is chosen.
  await expect.poll(() => dialog(page).locator('tbody tr').count()).toBe(10)
  const saved = page.waitForEvent('download')
  await dialog(page).getByRole('button', { name: 'Stáhnout CSV' }).click()
  // path() waits until the download is complete.
  const lines = readFileSync(await (await saved).path(), 'utf8')
    .trim()
    .split('\n')
  expect(lines[0]).toContain('"Číslo parcely";"KÚ";"Kód KÚ";"Vlastníci";"Vlastní nemovitost"')
  // The table shows ten rows, while the file has more than twenty lines with its header, so it
  // isn't cut to the rows on view.
  expect(lines.length).toBeGreaterThan(20)
})
