import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'

const farm = await startFarm()
const phone = 390

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
async function choose(page: Page, field: string, option: string) {
  await page.getByRole('combobox', { name: field }).click()
  await page.getByRole('option', { name: option, exact: true }).click()
}
const machineRow = (page: Page, name: string) => page.getByRole('row').filter({ hasText: name })

test('a new tractor gets its papers and norms from a phone, on a line that breaks', async () => {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/stroje/', width: phone })
  await button(page, 'Přidat stroj').click()
  await page.getByLabel('Název').fill('Zetor Hortus 65')
  await button(page, 'Uložit stroj').click()

  await page.getByRole('tab', { name: 'Dokumenty' }).click()
  await button(page, 'Přidat první dokument').click()
  await choose(page, 'Druh dokumentu', 'Zelená karta')
  await button(page, 'Přidat soubory').click()
  const photo = { name: 'karta.jpg', mimeType: 'image/jpeg', buffer: Buffer.from('photograph') }
  await page.locator('input[type=file]').setInputFiles(photo)
  await button(page, 'Přidat soubory').last().click()
  const lost = line.loseAnswer('Orvana_MachinesAttachments_CreateOrUpdate')
  await button(page, 'Uložit dokument').click()
  await lost
  line.mend()
  const paper = page.getByRole('listitem').filter({ hasText: 'Zelená karta' })
  await paper.getByRole('button', { name: 'Zobrazit obrázek: karta.jpg' }).waitFor()
  expect(await paper.count()).toBe(1)

  await page.getByRole('tab', { name: 'Spotřeba podle aktivit' }).click()
  const ploughing = page.getByRole('group', { name: 'Orba', exact: true })
  await ploughing.getByLabel('Spotřeba').fill('22,5')
  await page.getByRole('tab', { name: 'Spotřeba podle agregací' }).click()
  await button(page, 'Přidat agregaci').click()
  await choose(page, 'Agregace', 'Pluh Ross 5+1')
  await page.getByLabel('Spotřeba').last().fill('24')
  await button(page, 'Uložit').click()

  await page.getByRole('link', { name: 'Zetor Hortus 65' }).click()
  await page.getByRole('tab', { name: 'Spotřeba podle aktivit' }).click()
  await expect.poll(() => ploughing.getByLabel('Spotřeba').inputValue()).toBe('22,5')
  await page.getByRole('tab', { name: 'Spotřeba podle agregací' }).click()
  await page.getByText('Pluh Ross 5+1').waitFor()
})

test('norms of two people for different work are both kept, and none is told as not saved', async () => {
  const colleague = await Client.connect(Number(new URL(farm.url).port))
  await colleague.signIn(people.farmer, farm.password)
  const machines = await colleague.call<{ _id: string; name: string }[]>('Kelmora_Machines_GetSelectOptions')
  const { _id } = machines.find(({ name }) => name === 'Zetor Forterra 135')!
  const page = await openPage(farm, { as: 'farmer', path: `/stroje/uprava/${_id}` })
  await page.getByRole('tab', { name: 'Spotřeba podle aktivit' }).click()
  await page.getByRole('group', { name: 'Orba', exact: true }).getByLabel('Spotřeba').fill('22,5')
  const fuel_cons = [{ activity_type: 'planting', consumption: 7, aggregation_width: 3 }]
  await colleague.call('Kelmora_Machines_UpdateAdditionalInfoMachine', { _id, fuel_cons })
  colleague.close()
  await button(page, 'Uložit').click()
  await page.waitForURL(url => !url.pathname.includes(_id))
  // what a page leaves unsaved, the next one tells
  await page.reload()
  await machineRow(page, 'Zetor Forterra 135').waitFor()
  expect(await page.getByText(/se neuloži/).count()).toBe(0)
  // the refusal that was settled by itself
  farm.complaints.length = 0
})

test('an inspection that has fallen due stands out in the list, and is put off there', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/stroje/' })
  const tractor = machineRow(page, 'Zetor Proxima 90')
  await tractor.getByRole('button', { name: /propadlá$/ }).click()
  const next = `15.04.${new Date().getFullYear() + 2}`
  await page.getByLabel('Příští technická kontrola').fill(next)
  await button(page, 'Uložit').click()
  await tractor.getByRole('button', { name: next, exact: true }).waitFor()
  await tractor.getByRole('link').click()
  await button(page, next).waitFor()
})

test("a tractor's work of a year agrees with the list of activities, kind by kind", async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const machines = await client.call<{ _id: string; name: string }[]>('Kelmora_Machines_GetAllMachines')
  const { _id } = machines.find(({ name }) => name === 'Zetor Forterra 135')!
  // the whole of it lies behind, whenever this runs
  const year = new Date().getFullYear() - 1
  async function hectares(activityType: string) {
    const of = { activityType, machines: [_id], from: new Date(year, 0, 1), to: new Date(year, 11, 31, 23, 59) }
    const works = await client.call<{ covered_area: number }[]>('Kelmora_Activities_Filter', of)
    const sum = works.reduce((total, { covered_area }) => total + covered_area, 0)
    return sum.toLocaleString('cs', { minimumFractionDigits: 2, maximumFractionDigits: 2 })
  }

  const page = await openPage(farm, { as: 'farmer', path: '/stroje/' })
  await page.getByRole('button', { name: /^Filtry/ }).click()
  await choose(page, 'Období', 'Minulý rok')
  await choose(page, 'Typ aktivity', '21 - Setí / sázení')
  const tractor = machineRow(page, 'Zetor Forterra 135')
  await tractor
    .getByText(await hectares('planting'))
    .first()
    .waitFor()
  await choose(page, 'Typ aktivity', '21 - Setí / sázení')
  await choose(page, 'Typ aktivity', '22 - Hnojení')
  await tractor
    .getByText(await hectares('fertilizing'))
    .first()
    .waitFor()
  client.close()
})

test('a driver sees the machines that he was given, as soon as he gets them', async () => {
  const farmer = await openPage(farm, { as: 'farmer', path: '/lide/' })
  await farmer.getByRole('link', { name: 'Tomáš Dvořák' }).first().click()
  await farmer.getByRole('tab', { name: 'Oprávnění' }).click()
  const allow = (right: string) => farmer.getByRole('checkbox', { name: right, exact: true }).check()
  await allow('Stroje: Nahlížet')
  await farmer.getByRole('tab', { name: 'Stroje' }).click()
  await allow('Zetor Forterra 135: Přiřadit')

  const driver = await openPage(farm, { as: 'driver', path: '/stroje/', width: phone })
  // above them stands what they did yesterday
  const machines = driver.getByRole('listitem').locator('a[href^="/stroje/"]')
  await machines.first().waitFor()
  expect(await machines.allTextContents()).toEqual(['Zetor Forterra 135'])
  await allow('Tatra Phoenix 6x6: Přiřadit')
  await expect.poll(() => machines.allTextContents()).toEqual(['Zetor Forterra 135', 'Tatra Phoenix 6x6'])
})
