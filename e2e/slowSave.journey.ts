/*
 * Saves an activity on a screen as narrow as a phone and checks that the list of activities is
 * what remains, however slow the answer or hasty the finger. Both tests fill in the same form; the
 * first goes through a line that can hold an answer back, the second straight to the farm.
 */
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'

const farm = await startFarm()

test('whoever opens the menu while a work is being saved finds no blank form behind it', async () => {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/aktivity/', width: 390 })
  await page.getByRole('button', { name: 'Nová aktivita' }).click()
  await page.waitForURL(/nova/)
  await page.getByRole('button', { name: '20 - Obdělávání', exact: true }).click()
  await page.getByText('Pokračovat bez pole').click()
  await page.getByLabel('Poznámka').fill('než se načte menu')
  // Set just before saving, so that the menu is opened while the answer is still on its way.
  line.delayAnswer('Kelmora_Activities_SubmitActivity', 2500)
  await page.getByRole('button', { name: 'Uložit aktivitu' }).click()
  await page.getByRole('button', { name: 'Otevřít menu' }).click()
  await page.getByText('Aktivita je uložená').waitFor()
  await page.getByLabel('Poznámka').waitFor({ state: 'detached' })
  expect(new URL(page.url()).pathname).toBe('/aktivity/')
})

test('a second tap on the button that saves begins no new work', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/', width: 390 })
  await page.getByRole('button', { name: 'Nová aktivita' }).click()
  await page.waitForURL(/nova/)
  await page.getByRole('button', { name: '20 - Obdělávání', exact: true }).click()
  await page.getByText('Pokračovat bez pole').click()
  await page.getByLabel('Poznámka').fill('dvakrát ťuknuto')
  await page.getByRole('button', { name: 'Uložit aktivitu' }).dblclick()
  await page.getByLabel('Poznámka').waitFor({ state: 'detached' })
  // The address of the form contains "nova", so a new one begun by the second tap would show here.
  expect(new URL(page.url()).pathname).toBe('/aktivity/')
  expect(await page.getByText('Zahodit změny').count()).toBe(0)
})
