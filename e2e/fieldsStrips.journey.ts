import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { withoutPictures } from './help/map.ts'

const farm = await startFarm()

/** Hectares that the strips leave for work, and those of the whole field. */
async function land(page: Page): Promise<{ rest: number; whole: number }> {
  const text = (await page.getByText(/zbývá .* ha$/).textContent()) ?? ''
  const [rest = NaN, whole = NaN] = [...text.matchAll(/\d+,\d+/g)].map(([found]) => Number(found.replace(',', '.')))
  return { rest, whole }
}

test('strips are left out of a field, along its edge and along a line that is drawn, until they are switched off', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/pole/' })
  await withoutPictures(page, farm)
  await page.getByRole('link', { name: 'Na Pískách' }).click()
  await page.getByText('Ochranná pásma').click()
  const { whole } = await land(page)
  const isLeft = (check: (rest: number) => boolean) =>
    expect.poll(async () => check((await land(page)).rest)).toBe(true)
  const save = async (name: string) => {
    await page.getByLabel('Název pásma').fill(name)
    await page.getByRole('button', { name: 'Uložit pásmo' }).click()
    await page.getByRole('button', { name, exact: true }).waitFor()
  }

  await page.getByRole('button', { name: 'Po obvodu pole' }).click()
  await page.getByLabel('Šířka').fill('10')
  await save('Okraj')
  await isLeft(rest => rest < whole - 1)
  const { rest: inside } = await land(page)

  await page.getByRole('button', { name: 'Podél čáry' }).click()
  const { x, y, width, height } = (await page.locator('#map').boundingBox())!
  await page.mouse.click(x + width / 2, y + height * 0.4)
  await page.mouse.click(x + width / 2, y + height * 0.6)
  await page.getByRole('button', { name: 'Dokončit' }).click()
  await save('Strouha')
  await isLeft(rest => rest < inside)

  // a colleague sees them too, and what one of them switches off counts again for both
  const colleague = await openPage(farm, { as: 'farmer', path: new URL(page.url()).pathname })
  await colleague.getByRole('checkbox', { name: 'Počítat s pásmem Strouha' }).click()
  await isLeft(rest => rest === inside)

  await page.getByRole('button', { name: 'Okraj', exact: true }).click()
  await page.getByRole('button', { name: 'Smazat', exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Smazat' }).click()
  await isLeft(rest => rest === whole)
})
