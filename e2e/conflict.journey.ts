import type { Position } from 'geojson'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { emptyPage, people, type Person, signIn, startFarm } from './help/farm.ts'
import { editOutline, fieldsOf, withoutPictures } from './help/map.ts'

const farm = await startFarm()
const FIELD = 'Klínek'
const patience = { timeout: 30_000, interval: 100 }

const corners = async () => {
  const polygon = (await fieldsOf(farm, 'farmer')).find(({ name }) => name === FIELD)!.polygon!
  return (polygon.type === 'Polygon' ? polygon.coordinates : polygon.coordinates.flat()).flat()
}
const outline = async () => (await corners()).flat()

/** Degrees from a tractor to the middle of its pin, at the zoom in which a field is edited. */
const PIN_ABOVE = 0.0008

/** The driver looks after the fields as well, from now on, and the pin of a tractor lies over each corner that is pulled. */
async function prepare(): Promise<void> {
  const [farmer, driver] = await Promise.all(
    (['farmer', 'driver'] as const).map(async person => {
      const client = await Client.connect(Number(new URL(farm.url).port))
      await client.signIn(people[person], farm.password)
      return client
    }),
  )
  await farmer!.call('Orvana_Roles_SetRole', { userId: driver!.userId, roleName: 'fields.edit', state: true })
  const key = await farmer!.call<string>('Orvana_DeviceKeys_Get')
  for (const [i, [lon, lat = 0]] of (await corners()).slice(0, 3).entries()) {
    const id = `roh-${i}`
    await farmer!.call('Kelmora_Machines_SubmitMachine', { name: `Traktor ${i}`, type: 'tractor', tracker_id: id })
    const told = { key, id, timestamp: `${Date.now()}`, lat: `${lat - PIN_ABOVE}`, lon: `${lon}`, speed: '0' }
    const answer = await fetch(`${farm.url}/api/positions?${new URLSearchParams(told).toString()}`)
    expect(await answer.json()).toEqual({ taken: 1, refused: [] })
  }
  for (const client of [farmer, driver]) client!.close()
}

const grips = (page: Page) => page.locator('.orv-grip:not(.orv-grip-edge)')
const tools = (page: Page) => page.getByRole('region', { name: 'Úprava hranice pole' })
const save = (page: Page) => tools(page).getByRole('button', { name: 'Uložit' }).click()

async function openOutline(as: Person): Promise<Page> {
  const page = await emptyPage(farm)
  await withoutPictures(page, farm)
  await signIn(page, farm, as, '/mapa')
  await editOutline(page, FIELD)
  return page
}

const placeOf = async (page: Page, corner: number): Promise<Position> => {
  const { x, y, width, height } = (await grips(page).nth(corner).boundingBox())!
  return [Math.round(x + width / 2), Math.round(y + height / 2)]
}

/** Pulls a corner of the field a little to the left, so that its hectares stay about the same; answers with where it is then. */
async function pull(page: Page, corner: number, by: number): Promise<Position> {
  let place: Position = []
  // the map turns to the field a moment after it was opened
  await page.waitForTimeout(500)
  await expect
    .poll(async () => {
      const before = String(place)
      place = await placeOf(page, corner)
      return String(place) === before
    }, patience)
    .toBe(true)
  const [x = 0, y = 0] = place
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x - by / 2, y)
  await page.mouse.move(x - by, y)
  await page.mouse.up()
  return placeOf(page, corner)
}

test('two draw the same outline: who saves second is told who was first, and either choice holds', async () => {
  await prepare()
  const [farmer, driver] = await Promise.all([openOutline('farmer'), openOutline('driver')])
  await farmer.locator('[title="Traktor 0"]').waitFor({ state: 'attached' })
  const drawn = await pull(farmer, 0, 14)
  await pull(driver, 1, 18)
  await save(driver)
  await tools(driver).waitFor({ state: 'detached' })
  const theirs = await outline()

  await save(farmer)
  const asked = farmer.getByRole('dialog').filter({ hasText: 'Co má platit?' })
  await asked.getByText('Tomáš Dvořák mezitím změnil(a) stejný údaj: Hranice pole. Co má platit?').waitFor()
  expect(await asked.getByRole('button').allInnerTexts()).toEqual(['Úprava kolegy', 'Moje úprava'])
  // it must be answered, and what was drawn is still there
  await farmer.keyboard.press('Escape')
  expect(await asked.isVisible()).toBe(true)
  expect(await placeOf(farmer, 0)).toEqual(drawn)
  expect(await outline()).toEqual(theirs)

  await asked.getByRole('button', { name: 'Moje úprava' }).click()
  await tools(farmer).waitFor({ state: 'detached' })
  const mine = await outline()
  expect(mine).not.toEqual(theirs)

  // once more, and now the colleague's holds
  await Promise.all([farmer, driver].map(page => page.reload()))
  await Promise.all([farmer, driver].map(page => editOutline(page, FIELD)))
  await pull(farmer, 0, 12)
  await pull(driver, 2, 16)
  await save(driver)
  await tools(driver).waitFor({ state: 'detached' })
  const again = await outline()
  expect(again).not.toEqual(mine)
  await save(farmer)
  await asked.getByRole('button', { name: 'Úprava kolegy' }).click()
  await tools(farmer).waitFor({ state: 'detached' })
  expect(await outline()).toEqual(again)
})
