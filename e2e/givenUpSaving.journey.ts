/*
 * Two journeys give up something whose message is already held on a stalled line, then let it
 * through and look for the page's word that it was stored. Both share one farm, but each opens its
 * own line, so a stall in one never holds up the other.
 */
import { expect, test } from 'vitest'
import { openPage, picture, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'
import { fieldsOf } from './help/map.ts'

const farm = await startFarm()

test('whoever gives up a work that was sent already learns that it is written down', async () => {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/aktivity/nova/tilling?view=form' })
  await page.getByLabel('Poznámka').last().fill('Za stojící linkou')
  // Only now, since loading the page and signing in pass through the same line and would hang.
  line.stall()
  await page.getByRole('button', { name: 'Uložit aktivitu' }).click()
  await page.getByText('1 práce čeká na signál').waitFor()
  await page.getByRole('button', { name: 'Zrušit', exact: true }).click()
  await page.getByRole('button', { name: 'Zahodit změny' }).click()
  // The page has let go of the work, while the line still holds its message; flowing now delivers
  // it too late to call off.
  await page.getByText('1 práce čeká na signál').waitFor({ state: 'detached' })
  line.flow()
  await page.getByText('Změnu jste zrušili až po odeslání').waitFor()
  await picture(page, 'link-too-late')
})

test('whoever gives up a field that was sent already is told by its name that it is stored', async () => {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/pole/' })
  await page.getByRole('button', { name: 'Přidat pole' }).click()
  await page.getByLabel('Název').fill('Za humny u linky')
  await page.getByLabel('Výměra').fill('2')
  line.stall()
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').getByText('Čeká v tomto zařízení na signál').waitFor()
  await page.getByRole('button', { name: 'Zrušit', exact: true }).click()
  await page.getByRole('button', { name: 'Zahodit změny' }).click()
  line.flow()
  await page.getByText(/Za humny u linky.*takže platí/).waitFor()
  // Asks the farm directly, past the line and the page.
  expect((await fieldsOf(farm, 'farmer')).map(({ name }) => name)).toContain('Za humny u linky')
})
