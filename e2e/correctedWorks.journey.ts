import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { addDays, dayOf, endOfDay, startOfDay } from '../src/core/data/dates.ts'
import { formatDate } from '../src/core/data/formatting.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, picture, startFarm } from './help/farm.ts'
import { findField } from './help/fields.ts'
import { openLine } from './help/line.ts'
import { isReady } from './help/phone.ts'

const farm = await startFarm()

interface Crop {
  _id: string
  crop_id: string
  crop_name: string
  valid_from: Date
}
const dialog = (page: Page) => page.getByRole('dialog')
const save = (page: Page) => page.getByRole('button', { name: 'Uložit aktivitu' }).click()
const time = (page: Page, label: string) => page.getByLabel(label, { exact: true }).inputValue()

const seeds = {
  wheat: ['105', 'Pšenice ozimá'],
  barley: ['96', 'Ječmen jarní'],
  clover: ['72', 'Jetel luční'],
} as const
/** Gives the id of the work. */
async function sow(client: Client, land_area_id: string, crop: keyof typeof seeds, day: Date): Promise<string> {
  const [input_id, input_name] = seeds[crop]
  const seed = { id: 'osivo', input_type: 'crop', input_id, input_name, store_item_id: '-1' }
  const { _id } = await client.call<{ _id: string }>('Kelmora_Activities_SubmitActivity', {
    activity_type: 'planting',
    done: true,
    from_date: day,
    to_date: day,
    land_areas: [{ land_area_id, covered_area: 5 }],
    inputs: [{ ...seed, dose: 180, dose_unit: 'kg/ha' }],
  })
  return _id
}

test('a sowing that was on another day, or on another field, takes its crop along once it is asked for', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const [day, earlier] = [addDays(new Date(), -3), addDays(new Date(), -5)]
  const range = { fromDate: addDays(day, -400), toDate: addDays(day, 700) }
  const cropsOn = (fieldId: string) => client.call<Crop[]>('Orvana_FieldCrops_GetFieldCrops', { fieldId, ...range })
  const newField = async (name: string) => {
    const field = { name, size: 5, valid_from: addDays(day, -400) }
    return { name, _id: await client.call<string>('Orvana_Fields_CreateField', field) }
  }
  const [sown, meant] = [await newField('Za stodolou'), await newField('Za potokem')]
  await client.call('Orvana_FieldCrops_SubmitFieldsCrop', {
    land_area_id: sown._id,
    crop_id: seeds.wheat[0],
    valid_from: startOfDay(day),
    valid_to: endOfDay(addDays(day, 240)),
  })
  const _id = await sow(client, sown._id, 'wheat', day)

  const page = await openPage(farm, { as: 'farmer', path: `/aktivity/uprava/${_id}` })
  await page.getByLabel('Začátek', { exact: true }).fill(`${formatDate(earlier, 'DD. MM. YYYY')} 08:00`)
  await page.keyboard.press('Tab')
  await save(page)
  await dialog(page).getByText('Opravit podle setí i plodinu na poli?').waitFor()
  await picture(page, 'sown-earlier')
  await dialog(page).getByRole('button', { name: 'Opravit plodinu' }).click()
  await page.getByText('Plodina na poli je opravená.').waitFor()
  expect((await cropsOn(sown._id)).map(crop => dayOf(crop.valid_from))).toEqual([dayOf(earlier)])

  await page.goto(`/aktivity/uprava/${_id}`)
  await page.getByRole('button', { name: `Odebrat: ${sown.name}` }).click()
  await page.getByRole('button', { name: 'Přidat pole' }).click()
  await findField(dialog(page), meant.name, 1)
  await dialog(page).getByRole('listitem').getByRole('button').first().click()
  await dialog(page)
    .getByRole('button', { name: /^Použít \d/ })
    .click()
  await save(page)
  await dialog(page).getByText(`${sown.name}: Pšenice ozimá se odebere`).waitFor()
  await picture(page, 'sown-elsewhere')
  await dialog(page).getByRole('button', { name: 'Opravit plodinu' }).click()
  await page.getByText('Plodina na poli je opravená.').waitFor()
  expect(await cropsOn(sown._id)).toEqual([])
  expect((await cropsOn(meant._id)).map(crop => dayOf(crop.valid_from))).toEqual([dayOf(earlier)])

  await page.goto(`/pole/${meant._id}`)
  await page.locator(`li[data-id="${_id}"]`).getByRole('button', { name: 'Co s aktivitou' }).click()
  await page.getByText('Archivovat', { exact: true }).last().click()
  await dialog(page).getByText(`${meant.name}: Pšenice ozimá se odebere`).waitFor()
  await picture(page, 'sown-never')
  await dialog(page).getByRole('button', { name: 'Opravit plodinu' }).click()
  await page.getByText('Plodina na poli je opravená.').waitFor()
  expect(await cropsOn(meant._id)).toEqual([])

  await page.getByRole('button', { name: 'Vrátit zpět' }).click()
  await dialog(page).getByRole('button', { name: 'Zapsat plodinu' }).click()
  await page.getByText('Plodina je na poli zapsaná.').waitFor()
  expect((await cropsOn(meant._id)).map(crop => dayOf(crop.valid_from))).toEqual([dayOf(earlier)])
  client.close()
})

test('of sowings that are archived together the crops go by one question, which the next page repeats', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const day = new Date()
  const sown: { _id: string; land_area_id: string }[] = []
  for (const name of ['Na Vršku', 'V Dolíku']) {
    const field = { name, size: 5, valid_from: addDays(day, -400) }
    const land_area_id = await client.call<string>('Orvana_Fields_CreateField', field)
    const grown = { valid_from: startOfDay(day), valid_to: endOfDay(addDays(day, 240)) }
    await client.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id: '105', ...grown })
    sown.push({ _id: await sow(client, land_area_id, 'wheat', day), land_area_id })
  }
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/', width: 390 })
  await page.getByRole('button', { name: 'Vybrat', exact: true }).first().click()
  for (const { _id } of sown) await page.locator(`li[data-id="${_id}"] .entry-open`).click()
  await page.getByRole('button', { name: 'Archivovat', exact: true }).click()
  const question = dialog(page).getByText(/^(Na Vršku, V Dolíku|V Dolíku, Na Vršku): Pšenice ozimá se odebere$/)
  await question.waitFor()
  await page.reload()
  await question.waitFor()
  await picture(page, 'sown-archived-together')
  await dialog(page).getByRole('button', { name: 'Opravit plodinu' }).click()
  await page.getByText('Plodina na poli je opravená.').waitFor()
  for (const { land_area_id: fieldId } of sown)
    expect(await client.call('Orvana_FieldCrops_GetFieldCrops', { fieldId, fromDate: day, toDate: day })).toEqual([])
  await page.reload()
  await page.getByRole('button', { name: 'Nová aktivita' }).waitFor()
  await page.waitForLoadState('networkidle')
  expect(await question.count()).toBe(0)
  client.close()
})

test('a winter crop that froze ends on the day before another one was sown in its place', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const year = new Date().getFullYear() - 1
  const at = (yearOfDay: number, month: number, day: number) => startOfDay(new Date(yearOfDay, month - 1, day, 12))
  const field = { name: 'Za vodou', size: 5, valid_from: at(year - 1, 1, 1) }
  const land_area_id = await client.call<string>('Orvana_Fields_CreateField', field)
  const rape = { valid_from: at(year - 1, 9, 5), valid_to: endOfDay(at(year, 8, 31)) }
  await client.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id: '260', ...rape })
  const _id = await sow(client, land_area_id, 'barley', at(year, 3, 22))

  const page = await openPage(farm, { as: 'farmer', path: `/aktivity/uprava/${_id}`, width: 390 })
  await page.getByRole('button', { name: 'Zapsat plodinu' }).click()
  await dialog(page).getByText(`Řepka ozimá skončí 21.03.${year}: Za vodou`).waitFor()
  await picture(page, 'sown-after-frost')
  await dialog(page).getByRole('button', { name: 'Zapsat plodinu' }).click()
  await page.getByText('Plodina je na poli zapsaná.').waitFor()
  const range = { fieldId: land_area_id, fromDate: at(year - 1, 1, 1), toDate: at(year, 12, 31) }
  const crops = await client.call<(Crop & { valid_to: Date })[]>('Orvana_FieldCrops_GetFieldCrops', range)
  expect(crops.map(({ crop_id, valid_from, valid_to }) => [crop_id, dayOf(valid_from), dayOf(valid_to)])).toEqual([
    ['96', `${year}-03-22`, `${year}-12-31`],
    ['260', `${year - 1}-09-05`, `${year}-03-21`],
  ])
  client.close()
})

test('barley that is written down after the clover under it stands above that until its harvest, or until it is taken back', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const year = new Date().getFullYear() - 1
  const at = (month: number, day: number) => startOfDay(new Date(year, month - 1, day, 12))
  const field = { name: 'Za sadem', size: 5, valid_from: at(1, 1) }
  const land_area_id = await client.call<string>('Orvana_Fields_CreateField', field)
  await sow(client, land_area_id, 'clover', at(4, 5))
  const clover = { land_area_id, crop_id: '72', valid_from: at(4, 5) }
  await client.call('Orvana_FieldCrops_SubmitFieldsCrop', clover)
  const _id = await sow(client, land_area_id, 'barley', at(3, 22))

  const page = await openPage(farm, { as: 'farmer', path: `/aktivity/uprava/${_id}`, width: 390 })
  await page.getByRole('button', { name: 'Zapsat plodinu' }).click()
  await dialog(page).getByText(`Za sadem: Jetel luční od 01.09.${year}`).waitFor()
  await picture(page, 'sown-over-clover')
  await dialog(page).getByRole('button', { name: 'Opravit plodinu' }).click()
  await page.getByText('Plodina na poli je opravená.').waitFor()
  const range = { fieldId: land_area_id, fromDate: at(1, 1), toDate: at(12, 31) }
  const grown = async () => {
    const crops = await client.call<(Crop & { valid_to?: Date })[]>('Orvana_FieldCrops_GetFieldCrops', range)
    return crops.map(({ crop_id, valid_from, valid_to }) => [crop_id, dayOf(valid_from), dayOf(valid_to)]).sort()
  }
  const both = [
    ['72', `${year}-09-01`, ''],
    ['96', `${year}-03-22`, `${year}-08-31`],
  ]
  expect(await grown()).toEqual(both)

  await page.goto(`/pole/${land_area_id}`)
  await page.getByRole('button', { name: `Ječmen jarní ${year}` }).click()
  await page.locator(`li[data-id="${_id}"]`).getByRole('button', { name: 'Co s aktivitou' }).click()
  await page.getByText('Archivovat', { exact: true }).last().click()
  await dialog(page).getByText(`Za sadem: Jetel luční od 05.04.${year}`).waitFor()
  await picture(page, 'clover-alone')
  await dialog(page).getByRole('button', { name: 'Opravit plodinu' }).click()
  await page.getByText('Plodina na poli je opravená.').waitFor()
  expect(await grown()).toEqual([['72', `${year}-04-05`, '']])
  await page.getByRole('button', { name: 'Vrátit zpět' }).click()
  await dialog(page).getByRole('button', { name: 'Opravit plodinu' }).click()
  await expect.poll(grown).toEqual(both)
  client.close()
})

test('works of today of which only the length is told stand in the order in which they were told, also without a signal', async () => {
  const line = await openLine({ ...farm, opensOffline: true })
  const path = '/aktivity/nova/tilling?view=form'
  const page = await openPage(line.farm, { as: 'farmer', path, width: 390 })
  async function write(note: string, length: string, isOut = false) {
    await page.goto(path)
    await expect.poll(() => page.getByRole('combobox', { name: 'Řidič' }).inputValue()).not.toBe('')
    const opened = await time(page, 'Konec')
    await page.getByLabel('Doba práce').fill(length)
    await page.getByLabel('Poznámka').fill(note)
    expect((await time(page, 'Konec')) >= opened).toBe(true)
    if (note === 'vláčení') await picture(page, 'length-told')
    await save(page)
    if (isOut) await page.getByRole('button', { name: 'Odeslat později' }).click()
    await page.waitForURL(({ pathname }) => pathname === '/aktivity/')
  }
  await write('vláčení', '0:30')
  await isReady(page)
  line.cut()
  await write('setí', '0:20', true)
  await write('válení', '0:10', true)
  line.mend()
  await page.getByText('Spojení je zpět a vše je uložené.').waitFor()

  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const works = await client.call<{ note?: string; from_date: Date; to_date: Date }[]>(
    'Kelmora_Activities_GetTimeline',
    { activityType: 'tilling', from: startOfDay(new Date()) },
  )
  client.close()
  const told = ['vláčení', 'setí', 'válení'].map(note => works.find(work => work.note === note)!)
  expect(told.map(({ from_date, to_date }) => (+to_date - +from_date) / 60_000)).toEqual([30, 20, 10])
  const hours = [...told.flatMap(({ from_date, to_date }) => [+from_date, +to_date]), Date.now()]
  expect(hours).toEqual([...hours].sort((one, other) => one - other))

  await page.goto(path)
  await page.getByLabel('Doba práce').fill('0:20')
  const end = await time(page, 'Konec')
  // a plan lies ahead
  await page.getByLabel('Teprve se bude dělat').click()
  await expect.poll(async () => (await time(page, 'Začátek')) >= end).toBe(true)
})

test('a herd is in its stall from the chosen day until now', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/nova/stalling?view=form' })
  const end = await time(page, 'Konec')
  await page
    .getByLabel('Začátek', { exact: true })
    .fill(`${formatDate(addDays(new Date(), -25), 'DD. MM. YYYY')} 00:00`)
  await page.keyboard.press('Tab')
  expect(await time(page, 'Konec')).toBe(end)
  await picture(page, 'stalled-since')
})

test('whoever was chosen as the driver is still there once the page has ended and gone on', async () => {
  const path = '/aktivity/nova/tilling?view=form'
  const page = await openPage(farm, { as: 'farmer', path, width: 390 })
  const field = (name: string) => page.getByRole('combobox', { name })
  const choose = async (name: string, option: RegExp) => {
    await field(name).click()
    await page.getByRole('option', { name: option }).click()
  }
  await expect.poll(() => field('Řidič').inputValue()).toBe('Jana Novotná')
  await choose('Stroj', /Yeti/)
  await choose('Řidič', /Dvořák/)
  await save(page)
  await page.getByText('Aktivita je uložená.').waitFor()

  await page.goto(path)
  await expect.poll(() => field('Řidič').inputValue()).toBe('Jana Novotná')
  await choose('Stroj', /Yeti/)
  await expect.poll(() => field('Řidič').inputValue()).toBe('Tomáš Dvořák')
  await choose('Řidič', /Novotná/)
  await page.getByLabel('Poznámka').fill('u lesa')
  // what is typed is kept a moment later
  await page.waitForFunction(() => Object.values(localStorage).some(text => String(text).includes('u lesa')))
  await page.reload()
  await page.getByText(/^Pokračujete/).waitFor()
  await page.waitForLoadState('networkidle')
  expect(await page.getByRole('combobox', { name: 'Stroj' }).inputValue()).toMatch(/Yeti/)
  expect(await page.getByRole('combobox', { name: 'Řidič' }).inputValue()).toBe('Jana Novotná')
})

test('diesel that nobody knows is left out, also once the page has ended and gone on', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/nova/cutting?view=form', width: 390 })
  await page.getByRole('combobox', { name: 'Stroj' }).click()
  await page.getByRole('option', { name: /Forterra/ }).click()
  const fuel = page.getByLabel('Spotřeba nafty', { exact: true })
  await expect.poll(() => fuel.inputValue()).toBe('5')
  await fuel.fill('')
  await page.getByLabel('Poznámka').fill('za potokem')
  await page.waitForFunction(() => Object.values(localStorage).some(text => String(text).includes('za potokem')))
  await page.reload()
  await page.getByText(/^Pokračujete/).waitFor()
  await page.waitForLoadState('networkidle')
  expect(await fuel.inputValue()).toBe('')
})
