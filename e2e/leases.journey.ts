import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()
let page: Page
beforeAll(async () => {
  page = await openPage(farm, { as: 'farmer', path: '/pachtovni-smlouvy' })
})

const now = new Date()
const czechDay = (date: Date) =>
  [date.getDate(), date.getMonth() + 1, date.getFullYear()].map(part => String(part).padStart(2, '0')).join('.')
const TODAY = czechDay(now)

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

  await page.getByRole('button', { name: 'Přidat splátku' }).click()
  await page.getByLabel('Datum splatnosti').fill(TODAY)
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
  await page.getByLabel('Účet pronajímatele').fill('1011038930/5500')
  await page.getByLabel('Variabilní symbol').fill('106')
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await page.waitForURL(/pachtovni-smlouvy$/)

  await page.getByRole('navigation', { name: 'Hlavní menu' }).getByRole('link', { name: 'Platby' }).click()
  // another may have been ordered from the bank today
  const isDueToday = { name: new RegExp(`^${TODAY}`) }
  const row = page.getByRole('row', isDueToday).filter({ hasText: names[0]! })
  await expect.poll(() => row.count()).toBe(1)
  expect((await row.innerText()).replace(/\s/g, '')).toContain(price)

  const saved = page.waitForEvent('download')
  await page.getByRole('button', { name: /Stáhnout příkaz pro banku/ }).click()
  const file = readFileSync(await (await saved).path(), 'utf8').split('\r\n')
  const heller = String(Math.round(Number(price.replace(',', '.')) * 100)).padStart(15, '0')
  expect(file).toContainEqual(expect.stringMatching(new RegExp(`^000000-1011038930 ${heller} 0000000106 5500`)))
  expect(file[1]).toBe('1 1501 001000 0800')
  await expect.poll(() => row.innerText()).toContain('V příkazu pro banku')
  const colleague = await openPage(farm, { as: 'farmer', path: '/nemovitosti/platby' })
  const theirs = colleague.getByRole('row', isDueToday).filter({ hasText: names[0]! })
  await theirs.getByText('V příkazu pro banku').waitFor()
  const left = await colleague.locator('.page-sum').innerText()
  await page.getByRole('button', { name: 'Označit všechny jako zaplacené' }).click()
  await page.getByRole('button', { name: 'Zapsat platbu' }).click()
  await expect.poll(() => row.innerText()).toContain('Zaplaceno')
  await theirs.getByText('Zaplaceno').waitFor()
  expect(await colleague.locator('.page-sum').innerText()).not.toBe(left)
  await row.getByRole('button', { name: 'Vzít zpět' }).click()
  await expect.poll(() => row.innerText()).toContain('Označit jako zaplacené')
  await page.emulateMedia({ media: 'print' })
  expect(await row.innerText()).toContain('Nezaplaceno')
  await page.emulateMedia({ media: 'screen' })

  // whoever keeps the books writes it down later
  const before = czechDay(new Date(now.getTime() - 86_400_000))
  await row.getByRole('button', { name: 'Označit jako zaplacené' }).click()
  await page.getByLabel('Den platby').fill(before)
  await page.getByRole('button', { name: 'Zapsat platbu' }).click()
  await expect.poll(() => row.innerText()).toContain(`Zaplaceno ${before}`)
})

test('back from a lease the list has the order that it was left in', async () => {
  await page.goto('/pachtovni-smlouvy')
  const area = page.locator('th').filter({ hasText: 'Výměra' })
  await area.getByRole('button').click()
  await page.locator('td .entry-open').first().click()
  await page.waitForURL(/editace/)
  await page.goBack()
  await expect.poll(() => area.getAttribute('aria-sort')).toBe('ascending')
})

test('a lease that was saved once and stayed open is left as soon as it is saved for good', async () => {
  await page.goto('/pachtovni-smlouvy')
  await page.locator('td .entry-open').first().click()
  await page.waitForURL(/editace/)
  const note = page.getByLabel('Poznámka').first()
  await note.fill('volat večer')
  await page.getByRole('button', { name: 'Uložit a zůstat' }).click()
  await page.getByText('Pachtovní smlouva byla uložena.').first().waitFor()
  expect(page.url()).toMatch(/editace/)
  await note.fill('volat ráno')
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await page.waitForURL(/pachtovni-smlouvy\/?$/)
})

test('a parcel from the map is leased only once somebody saves its lease', async () => {
  await page.goto('/pachtovni-smlouvy')
  const count = async () => Number(/\((\d+)\)/.exec(await page.locator('.page-sum').innerText())?.[1])
  await expect.poll(count).toBeGreaterThan(1)
  const before = await count()
  await page.goto('/mapa')
  await page.getByRole('button', { name: 'Katastr nemovitostí', exact: true }).click()
  await page.getByRole('button', { name: 'Kontrola pachtovních smluv' }).click()
  const row = page.getByRole('button', { name: /^Pole .* leží na parcele/ }).first()
  const [, code = ''] = /na parcele (\S+)/.exec(await row.innerText())!
  await row.click()
  await page.getByRole('button', { name: 'Vytvořit pachtovní smlouvu' }).click()
  await page.waitForURL(/editace/)
  await page.getByRole('tab', { name: /Parcely/ }).click()
  await page.getByRole('button', { name: new RegExp(`^${code} `) }).waitFor()
  await page.goto('/pachtovni-smlouvy')
  await expect.poll(count).toBe(before)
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
  await page.getByRole('button', { name: 'Stáhnout pracovní opis' }).click()
  const xml = readFileSync(await (await saved).path(), 'utf8')
  expect(xml).toContain('dan_stavby="4413"')
})
