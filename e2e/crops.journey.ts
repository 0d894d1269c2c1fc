import { readFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, picture, startFarm } from './help/farm.ts'
import { findSerious } from './help/widgets.ts'

const farm = await startFarm()

const year = new Date().getFullYear()
/** Of the season after next nothing is planned yet but grass. */
const [now, next] = [String(year), String(year + 2)]
const POPPY = 'Mák setý'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const dialog = (page: Page) => page.getByRole('dialog')
const overview = (page: Page, crop: string) =>
  page.getByRole('complementary', { name: 'Přehledy' }).getByRole('row').filter({ hasText: crop })
const readNumber = (text: string) => Number(text.replace(/\s/g, '').replace(',', '.'))

test('a season is planned on ten fields at once: a clash is explained, and the new hectares are counted', async () => {
  const colleague = await openPage(farm, { as: 'farmer', path: '/plodiny/' })
  const page = await openPage(farm, { as: 'farmer', path: '/plodiny/' })
  await button(page, next).click()
  await button(page, 'Upravit hromadně').click()

  expect(await findSerious(page)).toEqual([])
  const free = page.getByRole('checkbox', { name: new RegExp(`, ${next}$`) })
  let hectares = 0
  for (let i = 0; i < 10; i++) {
    const head = free.nth(i).locator('xpath=ancestor::tr').getByRole('rowheader')
    hectares += readNumber(/([\d\s]+,\d+)\sha/.exec(await head.innerText())![1]!)
    await free.nth(i).check()
  }
  await page.getByText('volná místa 10').waitFor()
  await button(page, 'Přidat').click()
  await dialog(page).getByRole('combobox', { name: 'Plodina' }).fill(POPPY)
  await page.getByRole('option', { name: POPPY }).click()

  const begin = dialog(page).getByRole('textbox', { name: 'Platnost od' })
  await begin.fill(`01.03.${now}`)
  await begin.press('Tab')
  const clash = dialog(page).getByRole('alert').filter({ hasText: 'Překryvy plodin' })
  await clash.getByText('Na jednom poli může být ve stejné době jen jedna plodina').waitFor()
  expect(await button(page, 'Uložit').isDisabled()).toBe(true)
  await begin.fill(`01.03.${next}`)
  await begin.press('Tab')
  await clash.waitFor({ state: 'detached' })
  await button(page, 'Uložit').click()
  await page.getByText('Plodiny byly uloženy.').waitFor()

  const figures = overview(page, POPPY).getByRole('cell')
  await figures.first().getByText('10', { exact: true }).waitFor()
  expect(readNumber(await figures.last().innerText())).toBeCloseTo(hectares, 2)

  const saving = page.waitForEvent('download')
  await button(page, 'Jen plodiny').click()
  const sheet = await readFile(await (await saving).path(), 'utf8')
  expect(sheet).toContain(`"${POPPY}";${String(Number(hectares.toFixed(2))).replace('.', ',')};\n`)

  // a colleague's open plan has them too
  await colleague.getByRole('button', { name: POPPY }).first().waitFor({ state: 'attached' })
})

test('on a phone a crop is entered in three touches', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/plodiny/', width: 390 })
  await page
    .getByRole('button', { name: /^Přidat plodinu/ })
    .first()
    .waitFor()
  expect(await findSerious(page)).toEqual([])
  const free = page.getByRole('button', { name: new RegExp(`^Přidat plodinu: .*, ${year + 1}$`) }).first()
  const place = (await free.getAttribute('aria-label'))!
  await free.tap()
  await dialog(page).getByRole('button', { name: 'Pšenice ozimá' }).tap()
  await button(page, 'Uložit').tap()
  await page.getByText('Plodina byla uložena.').waitFor()
  await page.getByRole('button', { name: place.replace('Přidat plodinu', 'Přidat další plodinu') }).waitFor()
})

/** A driver sows wheat on a new field. */
async function sowAsDriver(client: Client, name: string, sown: Date) {
  await client.signIn(people.farmer, farm.password)
  const field = { name, size: 2, valid_from: new Date(Date.now() - 400 * 86_400_000) }
  const land_area_id = await client.call<string>('Orvana_Fields_CreateField', field)
  await client.signIn(people.driver, farm.password)
  const { _id } = await client.call<{ _id: string }>('Kelmora_Activities_SubmitActivity', {
    activity_type: 'planting',
    driver_id: client.userId,
    done: true,
    from_date: sown,
    to_date: sown,
    land_areas: [{ land_area_id, covered_area: 2 }],
    inputs: [
      {
        id: 'osivo',
        input_type: 'crop',
        input_id: '105',
        input_name: 'Pšenice ozimá',
        store_item_id: '-1',
        dose: 200,
        dose_unit: 'kg/ha',
      },
    ],
  })
  return { _id, land_area_id }
}

test('one farmer is asked once about the crops of all that drivers have sown, and the other no more', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  const day = new Date(Date.now() - 2 * 86_400_000)
  for (const name of ['Pod lesem', 'Na vsi']) await sowAsDriver(client, name, day)
  const look = { as: 'farmer', path: '/aktivity/', width: 390 } as const
  const [page, other] = [await openPage(farm, look), await openPage(farm, look)]
  const notice = (where: Page) => button(where, 'Zapsat zaseté plodiny')
  await notice(other).waitFor()
  await notice(page).tap()
  await dialog(page).getByText('Pod lesem, Na vsi').waitFor()
  await picture(page, 'sown-by-drivers')
  await dialog(page).getByRole('button', { name: 'Zapsat plodinu' }).tap()
  await notice(page).waitFor({ state: 'detached' })
  await notice(other).tap()
  await notice(other).waitFor({ state: 'detached' })
  expect(await dialog(other).count()).toBe(0)

  const { _id } = await sowAsDriver(client, 'Za humny', day)
  await notice(page).tap()
  await dialog(page).getByRole('button', { name: 'Nezapisovat' }).tap()
  await notice(page).waitFor({ state: 'detached' })
  // who opens and saves what nobody has answered yet is asked as well
  const open = await sowAsDriver(client, 'Nad cestou', day)
  for (const id of [_id, open._id]) {
    await page.goto(`/aktivity/uprava/${id}`)
    await page.getByLabel('Poznámka').fill('Za sucha')
    await button(page, 'Uložit aktivitu').tap()
    await page.getByText('Aktivita je uložená.').waitFor()
  }
  await dialog(page).getByText('Nad cestou').waitFor()
  client.close()
})

test('two farmers who answer the same question about a sown crop at once have both recorded it', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  const { _id, land_area_id } = await sowAsDriver(client, 'Na hrázi', new Date(Date.now() - 2 * 86_400_000))
  const look = { as: 'farmer', path: '/aktivity/', width: 390 } as const
  const pages = [await openPage(farm, look), await openPage(farm, look)]
  for (const page of pages) {
    await button(page, 'Zapsat zaseté plodiny').tap()
    await dialog(page).getByText('Na hrázi').waitFor()
  }
  for (const page of pages) {
    await dialog(page).getByRole('button', { name: 'Zapsat plodinu' }).tap()
    await page.getByText('Plodina je na poli zapsaná.').waitFor()
    await dialog(page).waitFor({ state: 'detached' })
  }

  // the driver had sown another field, and deletes what he had written
  await client.call('Kelmora_Activities_RemoveActivity', { id: _id })
  const [page] = pages
  await page!.reload()
  await button(page!, 'Opravit plodiny podle setí').tap()
  await dialog(page!).getByText('Na hrázi: Pšenice ozimá se odebere').waitFor()
  await picture(page!, 'sown-by-drivers-never')
  await dialog(page!).getByRole('button', { name: 'Opravit plodinu' }).tap()
  await button(page!, 'Opravit plodiny podle setí').waitFor({ state: 'detached' })
  await client.signIn(people.farmer, farm.password)
  const range = { fromDate: new Date(Date.now() - 10 * 86_400_000), toDate: new Date() }
  expect(await client.call('Orvana_FieldCrops_GetFieldCrops', { fieldId: land_area_id, ...range })).toEqual([])
  client.close()
})

test('what a driver has sown is offered to the farmer as the crop of the field', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  const sown = new Date(Date.now() - 20 * 86_400_000)
  const { _id, land_area_id } = await sowAsDriver(client, 'U kapličky', sown)

  const page = await openPage(farm, { as: 'farmer', path: `/pole/${land_area_id}`, width: 390 })
  await page.getByText('Pole nemá v tomto období žádnou plodinu.').getByRole('button').click()
  const crop = dialog(page).getByRole('combobox', { name: 'Plodina' })
  await expect.poll(() => crop.inputValue()).toBe('Pšenice ozimá')
  const day = sown.toLocaleDateString('cs-CZ', { day: '2-digit', month: '2-digit', year: 'numeric' })
  expect(await dialog(page).getByRole('textbox', { name: 'Platnost od' }).inputValue()).toBe(day.replace(/\s/g, ''))
  await picture(page, 'sown-crop-proposed')
  await button(page, 'Zrušit').click()
  await dialog(page).waitFor({ state: 'detached' })

  await page.goto(`/aktivity/uprava/${_id}`)
  const missing = page.getByRole('alert').filter({ hasText: 'Zasetá plodina zatím není na poli zapsaná' })
  await missing.waitFor()
  await picture(page, 'sown-crop-missing')
  await missing.getByRole('button', { name: 'Zapsat plodinu' }).click()
  await dialog(page).getByRole('button', { name: 'Zapsat plodinu' }).click()
  await page.getByText('Plodina je na poli zapsaná.').waitFor()
  await missing.waitFor({ state: 'detached' })
  await picture(page, 'sown-crop-recorded')
  client.close()
})

test('whoever changes the crop of next year keeps what has grown there until then', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const since = new Date(2015, 0, 1)
  const meadows = await Promise.all(
    ['Travnatá dolní', 'Travnatá horní', 'Travnatá za lesem'].map(name =>
      client.call<string>('Orvana_Fields_CreateField', { name, size: 3, valid_from: since }),
    ),
  )
  const range = { fromDate: since, toDate: new Date(year + 3, 0, 1) }
  const grass = { crop_id: '426', valid_from: since }
  for (const land_area_id of meadows)
    await client.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, ...grass })
  const grownOn = async (fieldId: string) => {
    const crops = await client.call<{ crop_name: string; valid_from: Date; valid_to?: Date }[]>(
      'Orvana_FieldCrops_GetFieldCrops',
      { fieldId, ...range },
    )
    const years = (crop: (typeof crops)[number]) => [crop.valid_from, crop.valid_to].map(day => day?.getFullYear())
    return crops.map(crop => `${crop.crop_name} ${years(crop).join('–')}`).sort()
  }
  const after = [`Ječmen jarní ${year + 1}–${year + 1}`, `Trávy ostatní 2015–${year}`]

  const page = await openPage(farm, { as: 'farmer', path: '/plodiny/' })
  const choose = async (where: Page, crop: string) => {
    await dialog(where).getByRole('combobox', { name: 'Plodina' }).fill(crop)
    await where.getByRole('option', { name: crop }).first().click()
  }
  await button(page, String(year + 1)).click()
  await page.getByRole('searchbox', { name: 'Pole, čtverec nebo kód bloku' }).fill('Travnatá')
  await button(page, 'Upravit hromadně').click()
  for (const name of ['dolní', 'horní'])
    await page.getByRole('checkbox', { name: `Travnatá ${name}, ${year + 1}: Trávy ostatní` }).check()
  await button(page, 'Upravit').click()
  await choose(page, 'Ječmen jarní')
  await picture(page, 'crops-changed-since')
  await button(page, 'Uložit').click()
  await page.getByText('Plodiny byly uloženy.').waitFor()
  expect(await Promise.all(meadows.map(grownOn))).toEqual([after, after, ['Trávy ostatní 2015–']])

  const phone = await openPage(farm, { as: 'farmer', path: '/plodiny/', width: 390 })
  await phone.getByRole('searchbox', { name: 'Pole, čtverec nebo kód bloku' }).fill('Travnatá za lesem')
  const correct = async (grown: string, crop: string, since?: string) => {
    await button(phone, grown).last().tap()
    await choose(phone, crop)
    if (since) await dialog(phone).getByRole('radio', { name: since }).check()
    await picture(phone, `crop-changed-${crop}`)
    await button(phone, 'Uložit').tap()
    await dialog(phone).waitFor({ state: 'detached' })
    return grownOn(meadows[2]!)
  }
  expect(await correct('Trávy ostatní', 'Ječmen jarní')).toEqual(after)
  await expect.poll(() => button(phone, 'Ječmen jarní').count()).toBe(1)
  expect(await correct('Ječmen jarní', 'Oves setý')).toEqual([`Oves setý ${year + 1}–${year + 1}`, after[1]])
  expect(await correct('Trávy ostatní', 'Jetel luční', 'Už od 01.01.2015')).toContain(`Jetel luční 2015–${year}`)

  await phone.goto(`/pole/${meadows[0]}`)
  await button(phone, 'Trávy ostatní: Změnit plodinu').tap()
  await choose(phone, 'Oves setý')
  await dialog(phone)
    .getByRole('radio', { name: `Od 01.01.${year}, do 31.12.${year - 1} zůstane` })
    .waitFor()
  client.close()
})
