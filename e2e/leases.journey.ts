import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { type Farm, openPage, startFarm } from './help/farm.ts'

let farm: Farm
let page: Page
beforeAll(async () => {
  farm = await startFarm()
  page = await openPage(farm, { as: 'farmer', path: '/pachtovni-smlouvy' })
})

const YEAR = new Date().getFullYear()

test('a lease fills itself from the property sheet of spouses, is paid each year, and the bank gets its file', async () => {
  await page.getByRole('button', { name: 'Přidat smlouvu' }).click()
  await page.waitForURL(/editace/)
  await page.getByRole('button', { name: 'Doplnit z listu vlastnictví' }).click()
  await page.getByLabel('Číslo LV').fill('106')
  const owner = page.getByRole('dialog').locator('.entry-open, button, a').filter({ hasText: /, / }).first()
  const names = (await owner.innerText()).split(', ')
  await owner.click()
  const filled = page.getByLabel('Jméno a příjmení')
  await expect.poll(() => filled.count()).toBe(2)
  expect(names[0]).toContain(await filled.first().inputValue())

  await page.getByRole('tab', { name: /Parcely/ }).click()
  await page.getByLabel('Jednotka výměry').click({ force: true })
  await page.getByRole('option', { name: 'ha', exact: true }).click()
  await page.getByRole('button', { name: 'Přidat cenu' }).click()
  await page.getByLabel('Druh pozemku').first().click({ force: true })
  await page.getByRole('option', { name: 'Orná půda' }).click()
  await page.getByLabel('Cena', { exact: true }).first().fill('4000')
  const total = page.getByLabel('Celkem k úhradě')
  await expect
    .poll(async () => Number((await total.inputValue()).replace(/[^\d,]/g, '').replace(',', '.')))
    .toBeGreaterThan(100)
  const price = (await total.inputValue()).replace(/[^\d,]/g, '')

  await page.getByRole('tab', { name: 'Smlouva' }).click()
  await page.getByRole('button', { name: 'Přidat splátku' }).click()
  await page.getByLabel('Datum splatnosti').fill(`16.07.${YEAR - 1}`)
  await page.getByLabel('Účet pronajímatele').fill('1011038930/5500')
  await page.getByLabel('Variabilní symbol').fill('106')
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await page.waitForURL(/pachtovni-smlouvy$/)

  await page.goto('/nemovitosti/platby')
  await page.getByRole('button', { name: 'Ukázat' }).click()
  const row = page.locator('tr').filter({ hasText: `16.07.${YEAR}` })
  await expect.poll(() => row.count(), { timeout: 10_000 }).toBe(1)
  expect((await row.innerText()).replace(/\s/g, '')).toContain(price)

  const saved = page.waitForEvent('download')
  await page.getByRole('button', { name: /Stáhnout příkaz pro banku/ }).click()
  const file = readFileSync(await (await saved).path(), 'utf8').split('\r\n')
  const heller = String(Math.round(Number(price.replace(',', '.')) * 100)).padStart(15, '0')
  expect(file).toContainEqual(expect.stringMatching(new RegExp(`^000000-1011038930 ${heller} 0000000106 5500`)))
  expect(file[1]).toBe('1 1501 001000 0800')
  await expect.poll(() => row.innerText()).toContain('V příkazu pro banku')
})

test('the tax of the own land and buildings is counted for the office of their region', async () => {
  await page.goto('/nemovitosti/dan-z-nemovitych-veci')
  await page.getByLabel('Finanční úřad').click()
  await page.getByRole('option', { name: /Vysočina/ }).click()
  const figure = (name: string) =>
    page
      .locator('.facts > div')
      .filter({ hasText: name })
      .locator('dd')
      .innerText()
      .then(text => text.replace(/\s/g, ''))
  // the cowshed: 1,240 m² by 3.50 Kč; a quarter of the flat: 68.4 m² with its share of the house
  await expect.poll(() => figure('Stavby a jednotky')).toBe('4413,00Kč')
  const saved = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Stáhnout přiznání' }).click()
  const xml = readFileSync(await (await saved).path(), 'utf8')
  expect(xml).toContain('dan_stavby="4413"')
})
