import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dayOf, localInstant } from '../src/core/data/dates.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, startFarm } from './help/farm.ts'

const farm = await startFarm()

const list = (page: Page, name: string) => page.getByRole('region', { name, exact: true })
const titles = (page: Page, name: string) =>
  list(page, name).getByRole('article').locator('button.open').allInnerTexts()
async function add(page: Page, to: string, title: string) {
  await list(page, to).getByRole('button', { name: 'Přidat poznámku' }).click()
  await page.getByLabel('Nová poznámka').fill(title)
  await page.keyboard.press('Enter')
  await list(page, to).getByRole('button', { name: title, exact: true }).waitFor()
  await page.keyboard.press('Escape')
}

test('two people put one board in order, and a filter moves no card that it hides', async () => {
  const desk = await openPage(farm, { as: 'farmer', path: '/poznamky' })
  const phone = await openPage(farm, { as: 'farmer', path: '/poznamky', width: 390 })
  for (const title of ['Kolíky', 'Lano', 'Karabina']) await add(desk, 'Objednávky', title)
  await list(phone, 'Objednávky').getByRole('button', { name: 'Karabina', exact: true }).waitFor()

  // only two of the three are seen here
  await phone.getByRole('button', { name: 'Filtr', exact: true }).click()
  await phone.getByLabel('Hledat v názvu').fill('ka')
  await phone.getByRole('button', { name: 'Zavřít' }).click()
  await add(desk, 'Objednávky', 'Kanystr')
  await expect.poll(() => titles(phone, 'Objednávky')).toEqual(['Karabina', 'Kanystr'])
  await phone.getByRole('button', { name: 'Přesunout poznámku Kanystr' }).press('ArrowUp')
  await expect.poll(() => titles(desk, 'Objednávky')).toEqual(['Kolíky', 'Lano', 'Kanystr', 'Karabina'])

  const card = desk.getByRole('button', { name: 'Přesunout poznámku Lano' })
  const from = (await card.boundingBox())!
  const to = (await list(desk, 'Zákazníci').getByRole('article').first().boundingBox())!
  await desk.mouse.move(from.x + 8, from.y + 8)
  await desk.mouse.down()
  await desk.mouse.move(to.x + 100, to.y + 20, { steps: 12 })
  // the others make room
  await list(desk, 'Zákazníci').getByRole('button', { name: 'Lano', exact: true }).waitFor()
  await desk.mouse.up()
  await expect.poll(() => list(phone, 'Zákazníci').locator('h2').innerText()).toContain('2')
  await desk.reload()
  await list(desk, 'Zákazníci').getByRole('button', { name: 'Lano', exact: true }).waitFor()
  expect(await titles(desk, 'Objednávky')).toEqual(['Kolíky', 'Kanystr', 'Karabina'])
})

test('a note keeps what it is given, and its address opens it, also from the archive', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/poznamky' })
  await page.getByRole('button', { name: /^Motorový olej/ }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Popis').fill('Vzít i filtr')
  await dialog.getByLabel('Napsat komentář').fill('Objednáno')
  await dialog.getByRole('button', { name: 'Odeslat komentář' }).click()
  await dialog.getByRole('button', { name: 'Uložit poznámku' }).click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: /^Motorový olej/ }).click()
  await page.waitForURL(/uprava/)
  const address = page.url()
  await dialog.getByRole('button', { name: 'Archivovat', exact: true }).click()
  await dialog.waitFor({ state: 'detached' })
  expect(await page.getByRole('button', { name: /^Motorový olej/ }).count()).toBe(0)

  await page.goto(address)
  await dialog.getByLabel('Popis').waitFor()
  await expect.poll(() => dialog.getByLabel('Popis').inputValue()).toBe('Vzít i filtr')
  await dialog.getByText('Objednáno', { exact: true }).waitFor()
  await dialog.getByRole('button', { name: 'Vrátit' }).click()
  await dialog.getByRole('button', { name: 'Zrušit' }).click()
  await page.getByRole('button', { name: /^Motorový olej/ }).waitFor()
})

/** The latest month that ended with a Sunday. */
function lastSunday(): Date {
  const now = new Date()
  for (let back = 0; ; back++) {
    const end = new Date(now.getFullYear(), now.getMonth() - back, 0)
    if (end.getDay() === 0) return end
  }
}

test('work on the last Sunday of a month stands in the calendar by month, week and day', async () => {
  const sunday = lastSunday()
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const [from_date, to_date] = [localInstant(dayOf(sunday), '10:00'), localInstant(dayOf(sunday), '12:30')]
  await client.call('Kelmora_Activities_SubmitActivity', {
    activity_type: 'spraying',
    from_date,
    to_date,
    done: true,
  })
  client.close()

  const page = await openPage(farm, { as: 'farmer', path: '/kalendar' })
  const month = sunday.toLocaleDateString('cs-CZ', { month: 'long', year: 'numeric' })
  const header = page.getByRole('heading', { level: 2 })
  while ((await header.innerText()) !== month) await page.getByRole('button', { name: 'Předchozí' }).click()
  // days with much work are a list
  const entry = page.getByRole('button', { name: /Postřik/ }).first()
  await entry.waitFor()
  // the arrows led to the month's last day
  for (const view of ['Týden', 'Den']) {
    await page.getByRole('button', { name: view, exact: true }).click()
    await entry.waitFor()
  }
  await entry.dispatchEvent('click')
  await page.waitForURL(/\/aktivity\//)
})
