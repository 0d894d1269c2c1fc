/*
 * Enters a spraying at phone width with a product that the search doesn't find. The product is
 * added from the search dialog under the searched name, and the form behind must then have it
 * selected and ask for its purpose.
 */
import { expect, test } from 'vitest'
import { openPage, picture, startFarm } from './help/farm.ts'

const farm = await startFarm()

test('what no register lists is added amid the work, chosen at once, and its purpose is asked for', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/nova/spraying', width: 390 })
  await page.getByText('Pokračovat bez pole').click()
  await page.getByLabel('Poznámka').fill('od souseda')
  await page.getByRole('textbox', { name: 'Přípravek', exact: true }).click()
  const search = page.getByRole('dialog', { name: 'Vyberte přípravek' })
  await search.getByRole('textbox').first().fill('Kopřivová jícha')
  // The picture below has to show the empty result, so this waits until the search has answered.
  await search.getByText('Pod tímto názvem tu nic není').waitFor()
  await picture(page, 'own-product')
  await search.getByRole('button', { name: 'Přidat vlastní přípravek' }).click()
  await page.getByRole('dialog', { name: 'Nový vlastní přípravek' }).getByRole('button', { name: 'Uložit' }).click()
  await search.waitFor({ state: 'hidden' })
  await page.getByText('Registr účel neuvádí').waitFor()
  // The note was typed before both dialogs opened, so it proves that adding a product didn't reset
  // the form.
  expect(await page.getByLabel('Poznámka').inputValue()).toBe('od souseda')
  await page.getByRole('tab', { name: 'Kopřivová jícha' }).waitFor()
})
