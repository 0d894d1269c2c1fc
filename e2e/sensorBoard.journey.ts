/*
 * Arranges boards of sensor widgets with mouse and keyboard, and compares what is shown afterwards
 * in other windows and on a phone. The order of the widgets is read from the labels of the groups
 * in the page, so one list of names can be compared between layouts. A direct client connection
 * stands beside the browser: it tells when a board has reached the server, and adds and removes
 * sensors. Both tests share one farm but sign in as different people.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { BoardSettings } from '../src/sensors/data/viewSettings.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, type Person, startFarm } from './help/farm.ts'

const farm = await startFarm()

async function connect(person: Person) {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people[person], farm.password)
  return client
}
/**
 * Several widgets may carry the same name, so callers take the first or the last where a single
 * one is needed.
 */
const widget = (page: Page, name: string) => page.getByRole('group', { name, exact: true })
/** As they are read. */
const names = (page: Page) =>
  page.getByRole('group').evaluateAll(all => all.flatMap(each => each.getAttribute('aria-label') ?? []))
/**
 * The second point is a distance, not a target. The move is split into 12 steps so that the page
 * sees the pointer travel rather than jump.
 */
async function drag(page: Page, from: { x: number; y: number }, by: { x: number; y: number }) {
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  await page.mouse.move(from.x + by.x, from.y + by.y, { steps: 12 })
  await page.mouse.up()
}
async function arrange(page: Page, action: string) {
  await page.getByRole('button', { name: 'Uspořádat' }).click()
  await page.getByRole('menu').or(page.locator('.v-menu')).getByText(action, { exact: true }).click()
}

test('a board arranged on one desk is found on another, and in its order on a phone', async () => {
  const desk = await openPage(farm, { as: 'farmer', path: '/senzory/' })
  await desk.getByRole('tab', { name: 'Za humny' }).click()
  await arrange(desk, 'Odemknout a upravit kartu')

  const [temperature, humidity] = ['Za humny - Teplota vzduchu', 'Za humny - Vlhkost vzduchu']
  const before = (await widget(desk, temperature).first().boundingBox())!
  // Goes one widget's width and 16 pixels further, so a widget 300 wide is carried 316 to the
  // right and trades places with its neighbour.
  await drag(desk, { x: before.x + 60, y: before.y + 90 }, { x: before.width + 16, y: 0 })
  await expect.poll(async () => (await names(desk)).slice(2, 4)).toEqual([humidity, temperature])
  // The keyboard takes the same widget back by one place, which restores the order from before the
  // drag.
  await desk
    .getByRole('button', { name: `Přesunout widget ${temperature}` })
    .first()
    .press('ArrowLeft')
  await expect.poll(async () => (await names(desk)).slice(2, 4)).toEqual([temperature, humidity])
  // a tab that is being arranged can still be read
  const chart = widget(desk, temperature).last()
  await chart.getByRole('button', { name: 'Ukázat jako tabulku' }).click()
  await chart.getByRole('columnheader', { name: 'Datum' }).waitFor()

  // Taken before the removal, since the undo further down has to bring back exactly this order.
  const beforeRemoval = await names(desk)
  const history = desk.getByRole('button', { name: 'Odebrat widget Za humny - Historie' })
  await history.click()
  const status = (await widget(desk, 'Za humny - Stav senzoru').boundingBox())!
  // Grabs the lower right corner 8 pixels inside the edge and pulls it 200 to the left.
  await drag(desk, { x: status.x + status.width - 8, y: status.y + status.height - 8 }, { x: -200, y: 0 })
  // Asks for 150 of the 200 pixels pulled, which leaves room for a width that does not follow the
  // pointer exactly. From 600 wide, anything under 450 passes.
  const isNarrower = async (page: Page) =>
    (await widget(page, 'Za humny - Stav senzoru').boundingBox())!.width < status.width - 150
  await expect.poll(() => isNarrower(desk)).toBe(true)
  // only the widget comes back: what was arranged since stays
  await desk.getByRole('button', { name: 'Vrátit', exact: true }).click()
  await expect.poll(() => names(desk)).toEqual(beforeRemoval)
  expect(await isNarrower(desk)).toBe(true)
  // Removed once more, so the arrangement compared from here on lacks this widget.
  await history.click()

  await desk.getByRole('button', { name: 'Přidat widget' }).click()
  // Typed in lower case and without the accent, yet it has to find Sklad obilí.
  await desk.getByLabel('Hledat widget').fill('sklad obili - vlhkost')
  await desk.getByRole('dialog').getByText('Vlhkost 1').first().click()
  await desk.getByRole('button', { name: 'Zavřít' }).click()
  await arrange(desk, 'Přejmenovat kartu')
  await desk.getByLabel('Název karty').fill('Doma')
  await desk.getByRole('button', { name: 'Uložit' }).click()
  await desk.getByRole('tab', { name: 'Doma' }).waitFor()
  const arranged = await names(desk)
  expect(arranged).toContain('Sklad obilí - Vlhkost 1')

  const client = await connect('farmer')
  const tabs = async () => (await client.call<BoardSettings>('Orvana_Sensors2Settings_GetSettings')).tabs
  // Waits until the server holds the new name; a reload before that could show the board as it
  // was. While there are no tabs yet the check fails and is tried again.
  await expect.poll(async () => (await tabs())?.map(({ name }) => name)).toContain('Doma')
  client.close()
  await desk.reload()
  await expect.poll(() => names(desk)).toEqual(arranged)
  expect(await isNarrower(desk)).toBe(true)

  // Keeps the query along with the path, so the other windows open at the same place.
  const path = new URL(desk.url()).pathname + new URL(desk.url()).search
  const other = await openPage(farm, { as: 'farmer', path })
  await expect.poll(() => names(other)).toEqual(arranged)
  // a narrower window builds the board anew, and shows the same days
  await other.getByRole('combobox', { name: 'Období' }).click()
  await other.getByRole('option', { name: 'Tento týden' }).click()
  // Marks the present bar by hand. A rebuilt one lacks the class, so the wait below can be met
  // only by a bar made after the resize.
  await other.locator('.filter-bar').evaluate(bar => bar.classList.add('former'))
  await other.setViewportSize({ width: 800, height: 800 })
  await other.locator('.filter-bar:not(.former)').getByText('Tento týden').waitFor()
  const phone = await openPage(farm, { as: 'farmer', path, width: 390 })
  await expect.poll(() => names(phone)).toEqual(arranged)
  expect(await phone.getByRole('button', { name: 'Uspořádat' }).count()).toBe(0)
})

test('the first sensor of a farm brings its board, and one that is gone can be cleared away', async () => {
  const page = await openPage(farm, { as: 'neighbour', path: '/senzory/' })
  await page.getByText('Zatím tu není žádný senzor').waitFor()
  const client = await connect('neighbour')
  // The address comes from the length of the name: Sad gives board-3 and Kolna board-5. Another
  // name of three or five letters would repeat an address.
  const submit = (name: string) =>
    client.call<string>('Orvana_Sensors_SubmitSensor', {
      name,
      address: `board-${name.length}`,
      type: 'meteo2',
      sensors: ['temp1'],
    })
  await submit('Sad')
  // The page is still the one opened before there was a sensor; the tab has to appear without a
  // reload.
  await page.getByRole('tab', { name: 'Sad' }).waitFor()
  const shed = await submit('Kolna')
  await page.reload()
  await page.getByRole('tab', { name: 'Kolna' }).waitFor()

  await client.call('Orvana_Sensors_RemoveSensor', { _id: shed })
  client.close()
  const gone = page.getByRole('button', { name: 'Odebrat widget Odpojený senzor' })
  await gone.first().waitFor()
  // Counted only after the first button is there, as count does not wait and could otherwise give
  // 0.
  const count = await gone.count()
  await gone.first().click()
  await expect.poll(() => gone.count()).toBe(count - 1)
  await page.getByRole('tab', { name: 'Kolna' }).click()
  await page.getByRole('button', { name: 'Smazat kartu' }).click()
  await page.getByRole('tab', { name: 'Kolna' }).waitFor({ state: 'detached' })
})
