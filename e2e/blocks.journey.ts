import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'

const farm = await startFarm()

/** Renames a field in the list of its soil block; the answer to that comes late. */
async function renameLate(name: string): Promise<{ page: Page; answered: Promise<unknown> }> {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/parcely/8120507' })
  await page.getByLabel('Název pole').first().fill(name)
  line.delayAnswer('Orvana_EagriLandAreas_UpdateFieldsByList', 5000)
  await page.getByRole('button', { name: 'Uložit' }).click()
  return { page, answered: page.getByText(/Uloženo v pořádku|zůstala uložená/).waitFor() }
}

test('a late answer takes nobody away from what he writes elsewhere, and he learns that the change is stored', async () => {
  const { page, answered } = await renameLate('U Kříže')
  await page.getByRole('button', { name: 'Zpět' }).last().click()
  await page.getByRole('button', { name: 'Zahodit změny' }).click()
  await page.getByRole('tab', { name: 'Areály' }).waitFor()
  await page.getByRole('button', { name: 'Přidat pole' }).click()
  const name = page.getByRole('dialog').getByLabel('Název')
  await name.fill('Rozepsané')
  await answered
  expect(await name.inputValue()).toBe('Rozepsané')
})

test('whoever goes on by a link while a change is being saved stays there', async () => {
  const { page, answered } = await renameLate('Za křížem')
  await page.getByRole('link', { name: 'Sklady' }).click()
  await answered
  await page.getByRole('heading', { name: 'Sklady' }).waitFor()
})
