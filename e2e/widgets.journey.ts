import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { readSheet } from './help/sheet.ts'
import { startFarm } from './help/farm.ts'
import { findSerious, startWidgets } from './help/widgets.ts'

const farm = await startFarm()
const { connect, openWidgets } = await startWidgets(farm)

const count = (page: Page, works: number) =>
  page.getByRole('heading', { name: `Práce ${works}`, exact: true }).waitFor()
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const texts = (page: Page, cells: string) => page.locator(cells).allInnerTexts()

test('a list is searched, filtered, sorted and arranged, and its export holds what it shows', async () => {
  const page = await openWidgets('ExampleFilteredList', { as: 'farmer' })
  const search = page.getByLabel('Hledat')
  await search.fill('5. 4. 2025')
  await search.press('Control+a')
  await search.press('Control+x')
  await search.pressSequentially('<LESEM>')
  await count(page, 15)
  await button(page, 'Filtry').click()
  await page.getByLabel('Od', { exact: true }).press('Control+v')
  await count(page, 12)
  await page.getByLabel('Do', { exact: true }).pressSequentially('20042025')
  await count(page, 8)
  await button(page, 'Zavřít').click()

  await button(page, 'Plocha (ha)').click()
  await page.getByRole('columnheader', { name: 'Plocha (ha)' }).and(page.locator('[aria-sort=ascending]')).waitFor()
  expect(await texts(page, 'tbody td:nth-child(4)')).toEqual(['3', '15', '29', '35', '47', '61', '73', '79'])
  const [first, second] = await Promise.all(
    ['Pole', 'Práce'].map(name => page.getByRole('columnheader', { name, exact: true }).boundingBox()),
  )
  await page.mouse.move(second!.x + 120, second!.y + 20)
  await page.mouse.down()
  await page.mouse.move(first!.x + 20, first!.y + 20, { steps: 10 })
  await page.mouse.up()
  await page.locator('th:first-child', { hasText: 'Práce' }).waitFor()
  expect(await texts(page, 'th')).toEqual(['Práce', 'Pole', 'Den', 'Plocha (ha)', 'Poznámka'])

  const download = page.waitForEvent('download')
  await button(page, 'Exportovat').click()
  await page.getByText('XLSX').click()
  const [headings, ...rows] = readSheet(await (await download).path())
  expect(headings).toEqual(['Pole', 'Práce', 'Plocha (ha)', 'Poznámka', 'IČO'])
  expect(rows).toHaveLength(8)
  expect(rows.slice(0, 2)).toEqual([
    ['Pod <lesem> 8', 'Postřik', 79, 'Dávka 2; za mokra', '00020478'],
    ['Pod <lesem> 12', 'Hnojení', 47, null, '00020478'],
  ])
})

test('colleagues share a saved filter, and a neighbour has no part in it', async () => {
  const farmer = await openWidgets('ExampleFilteredList', { as: 'farmer' })
  await button(farmer, 'Filtry').click()
  await farmer.getByLabel('Od', { exact: true }).fill('25.04.2025')
  await farmer.getByLabel('Uložený filtr').fill('Konec dubna')
  await button(farmer, 'Uložit filtr').click()
  await button(farmer, 'Konec dubna').waitFor()

  const colleague = await openWidgets('ExampleFilteredList', { as: 'storekeeper', width: 390 })
  await button(colleague, 'Konec dubna').click()
  await count(colleague, 8)
  await farmer.getByLabel('Uložený filtr').fill('Po svatém Jiří')
  await button(farmer, 'Uložit změny filtru').click()
  await button(colleague, 'Po svatém Jiří').waitFor()

  const neighbour = await connect('neighbour')
  await neighbour.follow('Orvana.FilterSets')
  expect(neighbour.all('Orvana.FilterSets')).toEqual([])
  const own = await connect('farmer')
  await own.follow('Orvana.FilterSets')
  const { _id } = own.all('Orvana.FilterSets')[0]!
  const stolen = { _id, title: 'Moje', type: 'machine' }
  await expect(neighbour.call('Orvana_FilterSets_SubmitFilterSet', stolen)).rejects.toMatchObject({ error: 404 })
  await expect(neighbour.call('Orvana_User_SetUserDefaultFilterSet', { filterSet: { _id } })).rejects.toMatchObject({
    error: 404,
  })
  expect(await neighbour.call('Orvana_FilterSets_FindById', { _id })).toBeUndefined()
  await neighbour.call('Orvana_FilterSets_RemoveFilterSet', { _id })
  expect(await own.call('Orvana_FilterSets_FindById', { _id })).toMatchObject({ title: 'Po svatém Jiří' })

  await button(farmer, 'Smazat filtr').click()
  await button(colleague, 'Po svatém Jiří').waitFor({ state: 'detached' })
})

test('every widget can be read and used by anybody, on a phone too', async () => {
  const page = await openWidgets('', { width: 390 })
  await page.getByRole('heading', { name: 'Waiting' }).waitFor()
  expect(await findSerious(page)).toEqual([])
  await page.setViewportSize({ width: 1280, height: 800 })
  expect(await findSerious(page)).toEqual([])
})
