/*
 * Tests the notes board and the notes of fields in real browser pages, with a direct client
 * standing in for a colleague or looking at what the server holds, and closes with work in the
 * calendar. All tests share one farm and leave their changes in it, so their order counts: the
 * list 'Objednávky' is used first and archived next, and 'Motorový olej' must be back from the
 * archive before photographs are added to it. Where a signal matters, the page goes through a line
 * that can be cut or stalled, while the client goes round it.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dayOf, localInstant } from '../src/core/data/dates.ts'
import type { NoteList } from '../src/notes/data/noteLists.ts'
import type { Note } from '../src/notes/data/notes.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, picture, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'
import { fieldsOf, openOnMap, withoutPictures } from './help/map.ts'
import { isReady } from './help/phone.ts'
import { findSerious } from './help/widgets.ts'

const farm = await startFarm()

const list = (page: Page, name: string) => page.getByRole('region', { name, exact: true })
/** Also of cards out of sight, which the browser does not lay out. */
async function titles(page: Page, name: string) {
  const all = await list(page, name).getByRole('article').locator('button.open').allTextContents()
  return all.map(title => title.trim())
}
/**
 * The card is awaited before Escape, so on return the note is on the board and a following call
 * adds its card after it.
 */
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
  // Case does not matter: 'ka' finds Karabina and, once it is added, Kanystr, but neither Kolíky
  // nor Lano. The filter stays on for the rest of the test.
  await phone.getByLabel('Hledat v názvu').fill('ka')
  await phone.getByRole('button', { name: 'Zavřít' }).click()
  await add(desk, 'Objednávky', 'Kanystr')
  await expect.poll(() => titles(phone, 'Objednávky')).toEqual(['Karabina', 'Kanystr'])
  // One step up among the seen cards puts Kanystr just before Karabina. The hidden Kolíky and Lano
  // must keep their places, which only the unfiltered desk can show.
  await phone.getByRole('button', { name: 'Přesunout poznámku Kanystr' }).press('ArrowUp')
  await expect.poll(() => titles(desk, 'Objednávky')).toEqual(['Kolíky', 'Lano', 'Kanystr', 'Karabina'])
  // the focus goes along with the card, also into another list
  await phone.getByRole('button', { name: 'Přesunout poznámku Kanystr' }).and(phone.locator(':focus')).waitFor()
  await phone.keyboard.press('ArrowRight')
  await list(phone, 'Sklad').getByRole('button', { name: 'Přesunout poznámku Kanystr' }).waitFor()
  // The card comes back to the end of the list, after Karabina, and not to the place before it
  // that it had left.
  await phone.keyboard.press('ArrowLeft')
  await expect.poll(() => titles(desk, 'Objednávky')).toEqual(['Kolíky', 'Lano', 'Karabina', 'Kanystr'])

  const card = desk.getByRole('button', { name: 'Přesunout poznámku Lano' })
  const from = (await card.boundingBox())!
  // Both boxes are measured before the drag begins, since the cards shift as soon as one is held
  // over them.
  const to = (await list(desk, 'Zákazníci').getByRole('article').first().boundingBox())!
  await desk.mouse.move(from.x + 8, from.y + 8)
  await desk.mouse.down()
  // The way is split into 12 moves, so the page sees a pointer travelling and not a single jump.
  await desk.mouse.move(to.x + 100, to.y + 20, { steps: 12 })
  // the others make room
  await list(desk, 'Zákazníci').getByRole('button', { name: 'Lano', exact: true }).waitFor()
  await desk.mouse.up()
  // The phone still filters by 'ka' and does not show Lano, so the heading of the list has to tell
  // that a second card arrived.
  await expect.poll(() => list(phone, 'Zákazníci').locator('h2').innerText()).toContain('2')
  // After a reload the order can only come from what was stored, not from what the drag left on
  // the screen.
  await desk.reload()
  await list(desk, 'Zákazníci').getByRole('button', { name: 'Lano', exact: true }).waitFor()
  expect(await titles(desk, 'Objednávky')).toEqual(['Kolíky', 'Karabina', 'Kanystr'])
  // The menu stays open for the check that follows, so its entries are examined along with the
  // board.
  await list(desk, 'Objednávky').getByRole('button', { name: 'Nabídka seznamu Objednávky' }).click()
  await desk.getByText('Smazat seznam').waitFor()
  expect(await findSerious(desk)).toEqual([])
})

test('a list that a colleague archives stays until the card held over it is dropped, which then goes back', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const lists = await client.call<NoteList[]>('Orvana_NoteLists_GetNoteLists', {})
  // The lists are read once, before anything is archived, so the id of 'Objednávky' is still at
  // hand later. A title that is missing throws here.
  const idOf = (title: string) => lists.find(one => one.title === title)!._id
  await client.call('Orvana_Notes_SubmitNote', { title: 'Válce', note_list_id: idOf('Zákazníci') })
  const page = await openPage(farm, { as: 'farmer', path: '/poznamky' })
  const from = (await page.getByRole('button', { name: 'Přesunout poznámku Válce' }).boundingBox())!
  const to = (await list(page, 'Objednávky').locator('.cards').boundingBox())!
  await page.mouse.move(from.x + 8, from.y + 8)
  await page.mouse.down()
  await page.mouse.move(to.x + 100, to.y + 10, { steps: 12 })
  await list(page, 'Objednávky').getByRole('button', { name: 'Válce', exact: true }).waitFor()
  // The mouse button is still down: the list vanishes on the server while the card hangs over it
  // on the page.
  await client.call('Orvana_NoteLists_ArchiveNoteList', { _id: idOf('Objednávky') })
  // A small move, 10 to the left and 2 down, keeps the card over the same list, which must still
  // be there to take the drop.
  await page.mouse.move(to.x + 90, to.y + 12)
  await page.mouse.up()
  await list(page, 'Objednávky').waitFor({ state: 'detached' })
  await list(page, 'Zákazníci').getByRole('button', { name: 'Válce', exact: true }).waitFor()
  // The count covers the whole board, so a copy left behind by the drag would make it 2.
  expect(await page.getByRole('button', { name: 'Válce', exact: true }).count()).toBe(1)
  client.close()
})

test('a note keeps what it is given, and its address opens it, also from the archive', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/poznamky' })
  await page.getByRole('button', { name: /^Motorový olej/ }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Popis').fill('Vzít i filtr')
  await dialog.getByRole('button', { name: 'Přidat odkaz' }).click()
  // The keys go to whatever has the focus, so this works only because the new link's field takes
  // it when it is added.
  await page.keyboard.type('https://oleje.example/cenik')
  await dialog.getByLabel('Napsat komentář').fill('Objednáno')
  await dialog.getByRole('button', { name: 'Odeslat komentář' }).click()
  await dialog.getByRole('button', { name: 'Uložit poznámku' }).click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: /^Motorový olej/ }).click()
  // The address is read at once on the next line, so the dialog's own address has to be in place
  // first.
  await page.waitForURL(/uprava/)
  const address = page.url()
  await dialog.getByRole('button', { name: 'Archivovat', exact: true }).click()
  await dialog.waitFor({ state: 'detached' })
  // Counting does not wait. It is the closed dialog before it that makes a zero mean something.
  expect(await page.getByRole('button', { name: /^Motorový olej/ }).count()).toBe(0)

  await page.goto(address)
  await dialog.getByLabel('Popis').waitFor()
  await expect.poll(() => dialog.getByLabel('Popis').inputValue()).toBe('Vzít i filtr')
  // A new link goes to the end, so the last field is the right one even if the note already had
  // others.
  expect(await dialog.getByLabel('Adresa odkazu').last().inputValue()).toBe('https://oleje.example/cenik')
  await dialog.getByText('Objednáno', { exact: true }).waitFor()
  await dialog.getByRole('button', { name: 'Vrátit' }).click()
  // Leaving with 'Zrušit' shows that 'Vrátit' takes effect by itself, without the note being
  // saved. A later test needs this card on the board.
  await dialog.getByRole('button', { name: 'Zrušit' }).click()
  await page.getByRole('button', { name: /^Motorový olej/ }).waitFor()
})

test('the note of a field opens by its address, and what is typed there outlives its deletion', async () => {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const notes = await client.call<Note[]>('Orvana_Notes_GetNotes', { sortBy: [], sortDesc: [] })
  // Any note that belongs to a field will do; without one the test throws here.
  const { _id, land_area_id, title } = notes.find(note => note.land_area_id)!
  const field = `/pole/${land_area_id}`
  const page = await openPage(farm, { as: 'farmer', path: field, width: 390 })
  await page.getByRole('button', { name: title! }).click()
  const dialog = page.getByRole('dialog')
  // a browser that loads the page anew in the instant in which its window opens counts its steps wrong, and leaves it
  await dialog.getByLabel('Popis').waitFor()
  await page.reload()
  // The dialog is open again after the reload by its address alone. The text is typed now and not
  // saved, so it exists only in this page when the note is removed.
  await dialog.getByLabel('Popis').fill('Odvodnit na jaře')

  await client.call('Orvana_Notes_RemoveNote', { _id })
  await page.getByRole('button', { name: title! }).waitFor({ state: 'detached' })
  await dialog.getByRole('button', { name: 'Uložit poznámku' }).click()
  await dialog.getByText('Tuto poznámku už někdo archivoval nebo smazal').waitFor()
  expect(await dialog.getByLabel('Popis').inputValue()).toBe('Odvodnit na jaře')
  // The description was changed, so cancelling asks before it throws the text away. Confirming
  // leads back to the field's page.
  await dialog.getByRole('button', { name: 'Zrušit' }).click()
  await page.getByRole('button', { name: 'Zahodit změny' }).click()
  await page.waitForURL(url => url.pathname === field)
  client.close()
})

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * The file is ten bytes of plain text declared as a JPEG. The tests know it again by its name, so
 * each call within one note should use a different one.
 */
async function addPhoto(page: Page, name: string) {
  await button(page, 'Přidat přílohu').click()
  await page
    .locator('input[type=file]')
    .setInputFiles({ name, mimeType: 'image/jpeg', buffer: Buffer.from('photograph') })
  await button(page, 'Nahrát soubory').click()
}

test('a note is saved once its photograph is, and nobody leaves the program while one is on its way', async () => {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/poznamky', width: 390 })
  const note = page.getByRole('dialog', { name: 'Poznámka' })
  await page.getByRole('button', { name: /^Motorový olej/ }).click()
  await note.getByLabel('Popis').fill('Podle fotky')
  // The line stalls before the file is chosen, so the upload cannot finish before the note is
  // saved.
  line.stall()
  await addPhoto(page, 'olej.jpg')
  await button(page, 'Uložit poznámku').click()
  await note.getByText('Soubory se ještě nahrávají').waitFor()
  // by now the device would keep what was typed, and let him go
  await page.locator('.link-notice').getByText('1 práce čeká na signál').waitFor({ state: 'attached' })
  await picture(page, 'note-photo-under-way')
  // These two counts do not wait. They follow the notices above, by which time a premature success
  // or an offer to send later would have had its chance to show.
  expect(await page.getByText('Uloženo v pořádku').count()).toBe(0)
  expect(await button(page, 'Odeslat později').count()).toBe(0)
  // The save pressed earlier completes by itself once the photograph is through; nobody presses it
  // again.
  line.flow()
  await page.getByText('Uloženo v pořádku').waitFor()
  await note.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: /^Motorový olej/ }).click()
  await note.getByRole('link', { name: 'olej.jpg' }).waitFor()
  line.stall()
  await addPhoto(page, 'druha.jpg')
  // without a change there is nothing to be thrown away, and the photograph goes on
  await note.getByRole('button', { name: 'Zrušit' }).click()
  await page.getByText('Ještě se nahrává druha.jpg.').waitFor()
  await picture(page, 'photo-under-way')
  line.flow()
  // The dialog is closed already, so the upload must finish without it. Opening the note again
  // shows that the file was attached as well.
  await page.getByText('Ještě se nahrává druha.jpg.').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: /^Motorový olej/ }).click()
  await note.getByRole('link', { name: 'druha.jpg' }).waitFor()
})

test('the note of a field opens from the map without a signal, and is there only once it is saved', async () => {
  const line = await openLine({ ...farm, opensOffline: true })
  const page = await openPage(line.farm, { as: 'farmer', path: '/pole/' })
  await withoutPictures(page, line.farm)
  await isReady(page)
  await page.goto('/mapa')
  // Each call signs in anew at the farm itself, past the line, so it sees only what the server has
  // stored and also answers while the line is cut.
  const notes = async () => {
    const client = await Client.connect(Number(new URL(farm.url).port))
    await client.signIn(people.farmer, farm.password)
    const all = await client.call<Note[]>('Orvana_Notes_GetNotes', { sortBy: [], sortDesc: [] })
    client.close()
    return all
  }
  const known = await notes()
  const { _id, name } = (await fieldsOf(farm, 'farmer')).find(field => field.name === 'Klínek')!
  const note = page.getByRole('dialog', { name: 'Poznámka' })
  async function begin() {
    const window = await openOnMap(page, name!)
    await window.getByRole('button', { name: 'Další' }).click()
    await window.getByRole('button', { name: 'Poznámka' }).click()
    // The title is filled in after the dialog opens. Waiting for the field's name keeps later
    // typing from running ahead of it.
    await expect.poll(() => note.getByLabel('Název').inputValue()).toContain(`Pole: ${name}`)
  }
  await begin()
  await note.getByRole('button', { name: 'Zrušit' }).click()
  await note.waitFor({ state: 'detached' })
  // Opening and cancelling must store nothing, so the number of notes on the server is the same as
  // before.
  expect(await notes()).toHaveLength(known.length)

  await page.goBack()
  line.cut()
  await begin()
  await picture(page, 'field-note-without-signal')
  await note.getByLabel('Popis').fill('Kameny u cesty')
  // Without a line the save cannot complete, and the form offers to send it later, which puts the
  // note in the queue.
  await button(page, 'Uložit poznámku').click()
  await button(page, 'Odeslat později').click()
  line.mend()
  // Exactly one note may belong to the field: none means the queue was not sent, two that it was
  // sent twice.
  await expect.poll(async () => (await notes()).filter(({ land_area_id }) => land_area_id === _id)).toHaveLength(1)

  // The address asks for a new note, but this field already has one, so the stored text has to
  // appear in place of an empty form.
  await page.goto(`/poznamky/nova?land_area_id=${_id}`)
  await expect.poll(() => note.getByLabel('Popis').inputValue()).toBe('Kameny u cesty')
})

test('a photograph goes with a note that is still to be stored', async () => {
  const [field] = await fieldsOf(farm, 'farmer')
  const page = await openPage(farm, { as: 'farmer', path: `/pole/${field!._id}`, width: 390 })
  await button(page, 'Přidat').click()
  await page.getByText('Přidat poznámku').click()
  const note = page.getByRole('dialog', { name: 'Poznámka' })
  await note.getByLabel('Název').fill('Vyvrácený strom')
  // The note has no record on the server yet, so the file is held back until the save and only
  // then uploaded.
  await addPhoto(page, 'strom.jpg')
  await note.getByText('Nahraje se, až poznámku uložíte.').waitFor()
  await picture(page, 'photo-of-new-note')
  await button(page, 'Uložit poznámku').click()
  await note.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Vyvrácený strom' }).click()
  await note.getByRole('link', { name: 'strom.jpg' }).waitFor()
})

/** The latest month that ended with a Sunday. */
function lastSunday(): Date {
  const now = new Date()
  for (let back = 0; ; back++) {
    // Day 0 of a month is the last day of the month before. In a May, month index 4, the first
    // round gives 30 April and the second 31 March. Negative months roll over into the previous
    // year, and the current month is never returned.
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
  // The Sunday lies before the current month, so going back is enough. The heading must read
  // exactly as the Czech locale writes month and year, or the loop goes on past it.
  while ((await header.innerText()) !== month) await page.getByRole('button', { name: 'Předchozí' }).click()
  // days with much work are a list
  const entry = page.getByRole('button', { name: /Postřik/ }).first()
  await entry.waitFor()
  // the arrows led to the month's last day
  for (const view of ['Týden', 'Den']) {
    await page.getByRole('button', { name: view, exact: true }).click()
    await entry.waitFor()
  }
  // The event is sent straight to the element, so the click does not depend on the entry being
  // uncovered or in view.
  await entry.dispatchEvent('click')
  await page.waitForURL(/\/aktivity\//)
})
