import { centerOfMass } from '@turf/center-of-mass'
import type { Polygon } from 'geojson'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, type Person, picture, startFarm } from './help/farm.ts'
import { findField, growOn, WHEAT } from './help/fields.ts'
import { openLine } from './help/line.ts'

interface SentActivity {
  _id: string
  note?: string
  covered_area: number
  inputs?: { input_name: string; dose: number; dose_unit: string; store_item_id: string; item_move_id: string }[]
  land_areas: { land_area_id: string; covered_area: number }[]
}

const farm = await startFarm()
const begun = new Date(Date.now() - 60_000)

async function asked<A>(by: Person, method: string, ...params: unknown[]): Promise<A> {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people[by], farm.password)
  const answer = await client.call<A>(method, ...params)
  client.close()
  return answer
}
/** What these journeys have written down of a kind of work, the latest first. */
const written = (activityType: string) =>
  asked<SentActivity[]>('farmer', 'Kelmora_Activities_GetTimeline', { from: begun, activityType })
const stockOf = async (_id: string) =>
  (await asked<Record<string, { amount: number }>>('farmer', 'Orvana_StoreItems_GetStats', { _id }))[_id]!.amount

const save = (page: Page) => page.getByRole('button', { name: 'Uložit aktivitu' })
const dialog = (page: Page) => page.getByRole('dialog')
/** Until it shows, the list that is being left names works of these kinds too. */
const typesToChoose = (page: Page) => page.getByText('Vyberte typ aktivity')
const product = (page: Page, name = 'Přípravek') => page.getByRole('textbox', { name })
const found = (page: Page) => dialog(page).getByRole('listitem').getByRole('button')

/** As with a thumb: every touch and every key counts. */
function thumb(page: Page) {
  let taps = 0
  return {
    count: () => taps,
    async tap(place: Locator) {
      taps++
      await place.tap()
    },
    async type(text: string) {
      taps += text.length
      await page.keyboard.type(text)
    },
  }
}

async function pickFields(page: Page, count: number, name?: string) {
  await page.getByRole('button', { name: 'Přidat pole' }).click()
  if (name) await findField(dialog(page), name, count)
  // a field that has been chosen is none of these any more
  const free = dialog(page).getByRole('listitem').getByRole('button', { pressed: false })
  for (let i = 0; i < count; i++) await free.first().click()
  await dialog(page)
    .getByRole('button', { name: /^Použít \d/ })
    .click()
}

test('on a phone, spraying three fields from the spray cabinet takes at most 11 taps', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/', width: 390 })
  const { tap, type, count } = thumb(page)
  await tap(page.getByRole('button', { name: 'Nová aktivita' }))
  await typesToChoose(page).waitFor()
  await tap(page.getByRole('button', { name: '23 - Postřikování', exact: true }))
  const free = page.getByRole('listitem').locator('[aria-pressed=false]')
  for (let i = 0; i < 3; i++) await tap(free.first())
  await tap(page.getByRole('button', { name: /^Pokračovat \d/ }))
  await tap(found(page).first())
  await page.getByText(/^Na skladě zůstane/).waitFor()
  await type('1,2')
  await picture(page, 'activity-phone')
  await tap(save(page))
  await page.getByText('Aktivita je uložená.').waitFor()
  expect(count()).toBeLessThanOrEqual(11)

  const [work] = await written('spraying')
  const [input] = work!.inputs!
  expect(work!.land_areas).toHaveLength(3)
  expect(input).toMatchObject({ dose: 1.2, dose_unit: 'l/ha' })
  const move = await asked<{ amount: number }>('farmer', 'Orvana_ItemMoves_GetItemMove', { _id: input!.item_move_id })
  expect(move.amount).toBeCloseTo(1.2 * work!.covered_area, 2)
})

test('on a phone that stands on a field, that is chosen already', async () => {
  const [first] = await asked<{ _id: string; name: string }[]>('farmer', 'Orvana_Fields_GetFieldsForSelect')
  const field = await asked<{ name: string; polygon: Polygon }>('farmer', 'Orvana_Fields_GetById', first!._id)
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/', width: 390 })
  const [longitude = 0, latitude = 0] = centerOfMass(field.polygon).geometry.coordinates
  await page.context().grantPermissions(['geolocation'])
  await page.context().setGeolocation({ longitude, latitude, accuracy: 5 })
  const { tap, type, count } = thumb(page)
  await tap(page.getByRole('button', { name: 'Nová aktivita' }))
  await typesToChoose(page).waitFor()
  await tap(page.getByRole('button', { name: '22 - Hnojení', exact: true }))
  await page.getByText(`Stojíte na poli ${field.name}`).waitFor()
  await picture(page, 'activity-place')
  await tap(page.getByRole('button', { name: /^Pokračovat \d/ }))
  await tap(found(page).first())
  await page.getByText(/^Na skladě zůstane/).waitFor()
  await type('2')
  await tap(save(page))
  await page.getByText('Aktivita je uložená.').waitFor()
  expect(count()).toBe(6)
  const [work] = await written('fertilizing')
  expect(work!.land_areas).toMatchObject([{ land_area_id: first!._id }])

  // whoever taps another field has worked on that alone
  await page.getByRole('button', { name: 'Nová aktivita' }).click()
  await typesToChoose(page).waitFor()
  await page.getByRole('button', { name: '22 - Hnojení', exact: true }).click()
  const here = page.getByText(`Stojíte na poli ${field.name}`)
  await here.waitFor()
  await page.getByRole('listitem').locator('[aria-pressed=false]').first().click()
  await here.waitFor({ state: 'detached' })
})

test('a changed dose and a field less are followed by the store', async () => {
  const [work] = await written('spraying')
  const card = work!.inputs![0]!.store_item_id
  const before = await stockOf(card)
  const page = await openPage(farm, { as: 'farmer', path: `/aktivity/uprava/${work!._id}` })
  await page.getByLabel('Dávka').fill('2')
  // until the fields have their names, the product's comes first
  const parts = page.getByRole('button', { name: /^Odebrat: / })
  await expect.poll(() => parts.count()).toBe(work!.land_areas.length + 1)
  await parts.first().click()
  await page.keyboard.press('Tab')
  await picture(page, 'activity-desk')
  await save(page).click()
  await page.getByText('Aktivita je uložená.').waitFor()

  const [changed] = await written('spraying')
  expect(changed!.land_areas).toEqual(work!.land_areas.slice(1).map(area => expect.objectContaining(area) as object))
  const given = 1.2 * work!.covered_area - 2 * changed!.covered_area
  expect((await stockOf(card)) - before).toBeCloseTo(given, 1)
})

test.each([
  ['without a signal', 'cut', 'mend'],
  ['on a line on which nothing moves', 'stall', 'flow'],
] as const)(
  '%s the form keeps what was typed, says so, and saves once when the line is back',
  async (note, end, begin) => {
    const line = await openLine(farm)
    const page = await openPage(line.farm, { as: 'farmer', path: '/aktivity/nova/tilling?view=form', width: 390 })
    await pickFields(page, 1)
    await page.getByLabel('Poznámka').fill(note)
    line[end]()
    await save(page).click()
    await page.getByText('Čeká v tomto zařízení na signál').first().waitFor({ timeout: 60_000 })
    expect(await page.getByLabel('Poznámka').inputValue()).toBe(note)
    line[begin]()
    await page.getByText('Aktivita je uložená.').waitFor({ timeout: 60_000 })
    const saved = (await written('tilling')).filter(work => work.note === note)
    expect(saved).toHaveLength(1)
  },
)

test('two people in one record keep the changes of both, and the second chooses where they changed the same', async () => {
  const [work] = await written('spraying')
  const form = { as: 'farmer', path: `/aktivity/uprava/${work!._id}` } as const
  const [first, second] = [await openPage(farm, form), await openPage(farm, { ...form, width: 390 })]
  for (const page of [first, second]) await page.getByLabel('Poznámka').waitFor()
  await first.getByLabel('Poznámka').fill('bezvětří')
  await first.getByLabel('Dávka').fill('1,5')
  await save(first).click()
  await first.getByText('Aktivita je uložená.').waitFor()

  await second.getByLabel('Poznámka').fill('slabý vítr')
  await save(second).click()
  await second.getByText('Co má platit?').waitFor()
  await second.getByRole('button', { name: 'Moje úprava' }).click()
  await second.getByText('Aktivita je uložená.').waitFor()
  const [now] = await written('spraying')
  expect(now).toMatchObject({ note: 'slabý vítr', inputs: [{ dose: 1.5 }] })
})

test('what is missing is shown where it is missing, also in another tab', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/nova/fertilizing?view=form' })
  await pickFields(page, 1)
  for (const place of [0, 1]) {
    if (place) await page.getByRole('button', { name: 'Přidat hnojivo' }).click()
    else await page.getByRole('textbox', { name: 'Hnojivo' }).click()
    await found(page).nth(place).click()
    await dialog(page).waitFor({ state: 'detached' })
  }
  await page.getByLabel('Dávka').last().fill('200')
  await save(page).click()
  const dose = page.getByLabel('Dávka').first()
  await dose.waitFor()
  expect(await dose.evaluate(input => input === document.activeElement)).toBe(true)
  await page.keyboard.type('150')
  await page.keyboard.press('Enter')
  await page.getByText('Aktivita je uložená.').waitFor()
})

test('a harvest goes into the granary, and manure is spread by the tonne', async () => {
  await growOn(farm, { 'Na pšenici': [[WHEAT, 200, -4]] })
  const page = await openPage(farm, { as: 'farmer', path: '/aktivity/nova/harvesting?view=form', width: 390 })
  await pickFields(page, 1, 'Na pšenici')
  await page.getByLabel('Výnos').fill('5,8')
  await page.keyboard.press('Tab')
  await page.getByText(/^Sýpka \/ /).waitFor()

  await page.goto(`${farm.url}/aktivity/nova/fertilizing?view=form`)
  await product(page, 'Hnojivo').click()
  await dialog(page).getByRole('textbox').fill('Hnůj skotu')
  await found(page).filter({ hasText: 'Hnůj skotu' }).first().click()
  await page.getByText('t/ha', { exact: true }).waitFor()
})

test('whoever may only look is offered nothing to save', async () => {
  const { _id: userId } = await asked<{ _id: string }>('driver', 'Orvana_User_Me')
  await asked('farmer', 'Orvana_Roles_SetRole', { userId, roleName: 'activities.owner.edit', state: false })
  const sprayed = { activityType: 'spraying', limit: 1 }
  const [own] = await asked<SentActivity[]>('driver', 'Kelmora_Activities_GetTimeline', sprayed)
  const page = await openPage(farm, { as: 'driver', path: `/aktivity/uprava/${own!._id}` })
  await page.getByText('Tuto aktivitu můžete jen prohlížet.').waitFor()
  expect(await save(page).count()).toBe(0)
  expect(await page.getByRole('button', { name: /^(Přidat|Odebrat)/ }).count()).toBe(0)
  await page.getByText('Zboží ze skladu').first().waitFor()

  await page.goto(`${farm.url}/aktivity/nova/`)
  await page.getByText('Tuto stránku nemáte povolenou').waitFor()
})
