import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()

/** This year may have only begun; the last one has all its works. */
const lastYear = new Date().getFullYear() - 1

test('a month of wages goes to the accounting once, with the hours that were corrected', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/evidence/' })
  await page.getByRole('link', { name: 'Export do Ekosoftu' }).click()
  const asked = page.getByRole('dialog', { name: 'Co chcete exportovat?' })
  await asked.getByLabel('Od', { exact: true }).fill(`01.07.${lastYear}`)
  await asked.getByLabel('Do', { exact: true }).fill(`31.07.${lastYear}`)
  await page.keyboard.press('Tab')
  await asked.getByRole('button', { name: 'Potvrdit' }).click()
  await page
    .getByRole('paragraph')
    .filter({ hasText: `01.07.${lastYear} - 31.07.${lastYear}` })
    .waitFor()

  const line = page.getByRole('row').filter({ hasText: 'Tomáš Dvořák' }).first()
  await line.getByRole('button', { name: /^Hodiny/ }).click()
  await page.getByLabel('Hodiny', { exact: true }).fill('7,5')
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await line.getByRole('button', { name: 'Hodiny: 7.5' }).waitFor()

  const saving = page.waitForEvent('download')
  const exporting = page.getByRole('button', { name: 'Exportovat', exact: true })
  await exporting.click()
  await page.getByText('CSV', { exact: true }).click()
  const [headings, ...lines] = (await readFile(await (await saving).path(), 'utf8')).split('\n')
  expect(headings).toMatch(/^\ufeff"CPRAC";"PVEDL";"DOKLAD";/)
  expect(lines.length).toBeGreaterThan(5)
  expect(lines.filter(each => /^"1002";"0";"\d{4}07";.*;7\.5;/.test(each))).toHaveLength(1)

  // nothing of it is paid twice
  await page.getByText('Není co exportovat').waitFor()
  await page.getByText('Všechny', { exact: true }).click()
  await page.getByText('Není co exportovat').waitFor({ state: 'detached' })
})

test('who may not see wages is not led to them', async () => {
  const page = await openPage(farm, { as: 'storekeeper', path: '/evidence/ekosoft-export/' })
  await page.getByRole('heading').first().waitFor()
  expect(await page.getByText('Co chcete exportovat?').count()).toBe(0)
})
