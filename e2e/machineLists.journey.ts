import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'

const farm = await startFarm()
const phone = 390

test('a farm without implements begins with the basic set, and adds its own on a bad line', async () => {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'neighbour', path: '/stroje/agregace/', width: phone })
  await page.getByRole('button', { name: 'Vytvořit základní sadu' }).click()
  await page.getByText('16 agregací').waitFor()

  await page.getByRole('button', { name: 'Přidat agregaci' }).click()
  const dialog = page.getByRole('dialog', { name: 'Nová agregace' })
  await dialog.getByLabel('Název').fill('Cisterna Zunhammer')
  await dialog.getByRole('combobox', { name: 'Typ aktivity' }).click()
  await page.getByRole('option', { name: 'Hnojení' }).click()
  const lost = line.loseAnswer('Orvana_MImplements_Submit')
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  await lost
  line.mend()
  await dialog.waitFor({ state: 'detached' })
  // it was stored once
  await page.getByText('17 agregací').waitFor()
  await page.getByRole('link', { name: 'Cisterna Zunhammer' }).waitFor()
})

test('machines keep the order that the farmer gives them, and an inspection that is over is seen at once', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/stroje/' })
  const rows = page.getByRole('row')
  await rows.filter({ hasText: 'Zetor Proxima 90' }).getByText('propadlá').waitFor({ state: 'attached' })
  await page.getByRole('button', { name: 'Přesunout Zetor Proxima 90' }).press('ArrowUp')
  const names = async () => (await page.locator('tbody .entry-open').allTextContents()).slice(0, 3)
  const order = ['Zetor Forterra 135', 'Zetor Proxima 90', 'Zetor Crystal 170']
  await expect.poll(names, { timeout: 15_000 }).toEqual(order)
  await page.locator('table[aria-busy="false"]').waitFor()
  await page.reload()
  await page.getByRole('link', { name: 'Škoda Yeti' }).waitFor()
  expect(await names()).toEqual(order)
})

test('machines that stand outside are guarded together', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/stroje/' })
  await page.getByRole('button', { name: 'Nastavit hlídání více strojů' }).click()
  const dialog = page.getByRole('dialog', { name: 'Hromadné hlídání strojů' })
  await dialog.getByRole('combobox', { name: 'Stroje' }).press('ArrowDown')
  for (const name of ['Tatra Phoenix 6x6', 'Zetor Crystal 170']) await page.getByRole('option', { name }).click()
  await page.keyboard.press('Escape')
  await dialog.getByLabel('Hlídání stroje').check()
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('link', { name: 'Tatra Phoenix 6x6' }).click()
  await page.getByText('zapnuté, 20:00–5:00').waitFor()
})

test('the morning begins with what the machines did yesterday, confirmed by one tap', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/stroje/' })
  const waiting = page.getByRole('heading', { name: /z GPS ček/ })
  const count = async () => Number.parseInt(await waiting.innerText())
  await waiting.waitFor()
  const before = await count()
  const work = page.getByRole('listitem').filter({ has: page.getByRole('button', { name: /^Druh práce: Podmítka/ }) })
  await work.first().getByRole('button', { name: 'Potvrdit' }).click()
  await expect.poll(count).toBe(before - 1)
  // the sums know it at once
  await page.getByText('Zatím žádné potvrzené aktivity').waitFor({ state: 'detached' })
})
