import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dayOf, localInstant } from '../src/core/data/dates.ts'
import type { NoteList } from '../src/notes/data/noteLists.ts'
import type { Note } from '../src/notes/data/notes.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, startFarm } from './help/farm.ts'
import { findSerious } from './help/widgets.ts'

const farm = await startFarm()

const list = (page: Page, name: string) => page.getByRole('region', { name, exact: true })
/** Also of cards out of sight, which the browser does not lay out. */
async function titles(page: Page, name: string) {
  const all = await list(page, name).getByRole('article').locator('button.open').allTextContents()
  return all.map(title => title.trim())
}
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
  // the focus goes along with the card, also into another list
  await phone.getByRole('button', { name: 'Přesunout poznámku Kanystr' }).and(phone.locator(':focus')).waitFor()
  await phone.keyboard.press('ArrowRight')
  await list(phone, 'Sklad').getByRole('button', { name: 'Přesunout poznámku Kanystr' }).waitFor()
  await phone.keyboard.press('ArrowLeft')
  await expect.poll(() => titles(desk, 'Objednávky')).toEqual(['Kolíky', 'Lano', 'Karabina', 'Kanystr'])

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
  expect(await titles(desk, 'Objednávky')).toEqual(['Kolíky', 'Karabina', 'Kanystr'])
  await list(desk, 'Objednávky').getByRole('button', { name: 'Nabídka seznamu Objednávky' }).click()
  await desk.getByText('Smazat seznam').waitFor()
  expect(await findSerious(desk)).toEqual([])
})

test('a list that a colleague archives stays until the card held over it is dropped, which then goes back', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const lists = await client.call<NoteList[]>('Orvana_NoteLists_GetNoteLists', {})
  const idOf = (title: string) => lists.find(one => one.title === title)!._id
  await client.call('Orvana_Notes_SubmitNote', { title: 'Válce', note_list_id: idOf('Zákazníci') })
  const page = await openPage(farm, { as: 'farmer', path: '/poznamky' })
  const from = (await page.getByRole('button', { name: 'Přesunout poznámku Válce' }).boundingBox())!
  const to = (await list(page, 'Objednávky').locator('.cards').boundingBox())!
  await page.mouse.move(from.x + 8, from.y + 8)
  await page.mouse.down()
  await page.mouse.move(to.x + 100, to.y + 10, { steps: 12 })
  await list(page, 'Objednávky').getByRole('button', { name: 'Válce', exact: true }).waitFor()
  await client.call('Orvana_NoteLists_ArchiveNoteList', { _id: idOf('Objednávky') })
  await page.mouse.move(to.x + 90, to.y + 12)
  await page.mouse.up()
  await list(page, 'Objednávky').waitFor({ state: 'detached' })
  await list(page, 'Zákazníci').getByRole('button', { name: 'Válce', exact: true }).waitFor()
  expect(await page.getByRole('button', { name: 'Válce', exact: true }).count()).toBe(1)
  client.close()
})

test('a note keeps what it is given, and its address opens it, also from the archive', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/poznamky' })
  await page.getByRole('button', { name: /^Motorový olej/ }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Popis').fill('Vzít i filtr')
  await dialog.getByRole('button', { name: 'Přidat odkaz' }).click()
  await page.keyboard.type('https://oleje.example/cenik')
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
  expect(await dialog.getByLabel('Adresa odkazu').last().inputValue()).toBe('https://oleje.example/cenik')
  await dialog.getByText('Objednáno', { exact: true }).waitFor()
  await dialog.getByRole('button', { name: 'Vrátit' }).click()
  await dialog.getByRole('button', { name: 'Zrušit' }).click()
  await page.getByRole('button', { name: /^Motorový olej/ }).waitFor()
})

test('the note of a field opens by its address, and what is typed there outlives its deletion', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const notes = await client.call<Note[]>('Orvana_Notes_GetNotes', { sortBy: [], sortDesc: [] })
  const { _id, land_area_id, title } = notes.find(note => note.land_area_id)!
  const field = `/pole/${land_area_id}`
  const page = await openPage(farm, { as: 'farmer', path: field, width: 390 })
  await page.getByRole('button', { name: title! }).click()
  const dialog = page.getByRole('dialog')
  // a browser that loads the page anew in the instant in which its window opens counts its steps wrong, and leaves it
  await dialog.getByLabel('Popis').waitFor()
  await page.reload()
  await dialog.getByLabel('Popis').fill('Odvodnit na jaře')

  await client.call('Orvana_Notes_RemoveNote', { _id })
  await page.getByRole('button', { name: title! }).waitFor({ state: 'detached' })
  await dialog.getByRole('button', { name: 'Uložit poznámku' }).click()
  await dialog.getByText('Tuto poznámku už někdo archivoval nebo smazal').waitFor()
  expect(await dialog.getByLabel('Popis').inputValue()).toBe('Odvodnit na jaře')
  await dialog.getByRole('button', { name: 'Zrušit' }).click()
  await page.getByRole('button', { name: 'Zahodit změny' }).click()
  await page.waitForURL(url => url.pathname === field)
  client.close()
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
