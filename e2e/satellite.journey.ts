import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { readShapefile } from '../src/fields/server/shapefile.ts'
import { openPage, startFarm } from './help/farm.ts'
import { fieldsOf, withoutPictures } from './help/map.ts'

const farm = await startFarm()

const numberIn = (text: string) => Number(/-?[\d\s]+(,\d+)?/.exec(text)![0].replace(/\s/g, '').replace(',', '.'))
const pictureOnMap = (page: Page) => page.locator('#map img[src^="/druzice/"]')

test('from the pictures of a field to a map by which a spreader doses', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/pole/' })
  await withoutPictures(page, farm)
  await page.getByRole('link', { name: 'Na Pískách' }).click()
  await page.getByText('Satelitní snímky').click()

  const pictures = page.getByRole('dialog', { name: 'Satelitní snímky' })
  const day = pictures.locator('.day')
  await day.waitFor()
  await pictureOnMap(page).waitFor()
  await page.locator('#vultusLegend').waitFor()
  const latest = await day.innerText()
  const dayOf = (text: string) => text.split('.').reverse().join()
  await page.keyboard.press('ArrowLeft')
  await expect.poll(async () => dayOf(await day.innerText()) < dayOf(latest)).toBe(true)
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => day.innerText()).toBe(latest)
  expect(await pictures.getByRole('button', { name: 'Další snímek' }).isDisabled()).toBe(true)
  await pictures.getByRole('button', { name: 'Teď ne' }).click()
  await pictures.getByRole('button', { name: 'Zavřít' }).click()
  await pictureOnMap(page).waitFor({ state: 'detached' })
  expect(await page.locator('#vultusLegend').count()).toBe(0)
  await expect.poll(() => page.url()).not.toContain('snimky')

  await page.goBack()
  await page.getByText('Zóny a aplikační mapa').click()
  await page.getByRole('button', { name: 'Nová mapa zón' }).click()
  const creating = page.getByRole('dialog', { name: 'Nová mapa zón' })
  await creating.getByLabel('Počet zón').click()
  await page.getByRole('option', { name: '3' }).click()
  await creating.getByRole('button', { name: 'Vytvořit' }).click()
  await pictureOnMap(page).waitFor()
  await page.getByRole('button', { name: 'Aplikační mapa' }).click()

  const map = page.getByRole('dialog', { name: 'Aplikační mapa' })
  await map.getByPlaceholder('Vyberte hnojivo').click()
  await page.getByRole('dialog', { name: 'Vyberte hnojivo' }).getByText('Močovina 46').click()
  for (const wrong of ['-50', '1e5']) {
    await map.getByLabel('Dávka v zóně 2').fill(wrong)
    await map.getByRole('button', { name: 'SHP' }).click()
    await map.locator('.v-input--error').waitFor()
  }
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Zůstat' }).click()
  await map.getByLabel('Dávka v zóně 2').fill('200')
  await map.getByLabel('Rozdíl v zóně 1').fill('20')
  await map.getByLabel('Rozdíl v zóně 3').fill('-25')

  const zones = await map
    .locator('tbody tr:not(.sum)')
    .evaluateAll(rows =>
      rows.map(row =>
        [...row.querySelectorAll('td')].map(cell => cell.querySelector('input')?.value ?? cell.innerText),
      ),
    )
  const shown = zones.map(([, hectares = '', , dose = '', kilograms = '']) => [hectares, dose, kilograms].map(numberIn))
  expect(shown.map(([, dose]) => dose)).toEqual([240, 200, 150])
  // hectares are shown to the are, kilograms whole
  for (const [hectares = 0, dose = 0, kilograms] of shown)
    expect(Math.abs(hectares * dose - kilograms!)).toBeLessThanOrEqual(dose * 0.005 + 0.5)
  const sum = numberIn((await map.locator('.sum td').nth(4).innerText()).replace(/^\D+/, ''))
  expect(Math.abs(sum - shown.reduce((all, [, , kilograms]) => all + kilograms!, 0))).toBeLessThanOrEqual(2)

  const saved = page.waitForEvent('download')
  await map.getByRole('button', { name: 'SHP' }).click()
  const shapes = await readShapefile(readFileSync(await (await saved).path()), 'utf-8')
  const written = shown.map((_, zone) => {
    const parts = [...shapes]
      .map(({ properties }) => properties as Record<string, number>)
      .filter(row => row.zone === zone + 1)
    return { rate: parts[0]!.rate, area: parts.reduce((all, { area = 0 }) => all + area, 0) }
  })
  written.forEach(({ rate, area }, zone) => {
    expect(rate).toBe(shown[zone]![1])
    expect(Math.abs(area - shown[zone]![0]!)).toBeLessThan(0.006)
  })
  expect(Math.abs(written.reduce((all, { rate = 0, area }) => all + rate * area, 0) - sum)).toBeLessThan(2)
})

test('on a phone the zones lie on the map although the window of the pictures closes after them', async () => {
  const field = (await fieldsOf(farm, 'farmer')).find(({ name }) => name === 'Na Pískách')!
  const page = await openPage(farm, { as: 'farmer', path: `/mapa?snimky=${field._id}`, width: 390 })
  const pictures = page.getByRole('dialog', { name: 'Satelitní snímky' })
  await pictures.getByRole('button', { name: 'Přehrát' }).click()
  await pictures.getByRole('button', { name: 'Zóny a aplikační mapa' }).click()
  await page.locator('.zonation').waitFor()
  await pictures.waitFor({ state: 'detached' })
  await page.locator('#map img[src*="_NDVI-3"]').waitFor()
})
