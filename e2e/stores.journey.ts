/*
 * Follows goods through the stores of a farm as they are received, issued, moved, merged and
 * deleted, often while a colleague works on the same ones. The helpers at the top find one item in
 * one store and read or await its tonnes; the tests act in one place and look for the effect in
 * another. That other place is a second page, or a Client that calls the methods of the server
 * without a browser. Where the signal matters, the page goes through a line that is cut and
 * mended. All tests share one farm, so what one of them moves or deletes stays so for the next.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, picture, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'
import { readSheet } from './help/sheet.ts'

const farm = await startFarm()

const UREA = 'Močovina 46'
/**
 * Exact, because names are otherwise matched by any part and in any case: "Příjem" would also find
 * "Přidat příjem: Močovina 46".
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const amount = (page: Page) => page.getByRole('textbox', { name: 'Množství' })
const store = (page: Page, name: string) => page.getByRole('region', { name, exact: true })
/**
 * The store has to be given, since goods of one name can lie in several, as the urea does once
 * some of it is moved.
 */
const item = (page: Page, of: string, name: string) =>
  store(page, of)
    .getByRole('listitem')
    .filter({ has: page.getByRole('link', { name, exact: true }) })

/**
 * Drops all but digits, comma and minus, so spaces between thousands and the unit go too: "1
 * 234,50 t" becomes "1234,50" and then 1234.5. A text without digits gives 0.
 */
const readNumber = (text: string) => Number(text.replace(/[^\d,-]/g, '').replace(',', '.'))
const shown = async (page: Page, of: string, name: string) =>
  readNumber(await item(page, of, name).locator('.unit-number').innerText())
/** Waits until the open grid says so; only whole tonnes stand there without decimals. */
const shows = (page: Page, of: string, name: string, tonnes: number) => {
  // 12.5 is written "12,50" and 3 is written "3". The pattern is tied at both ends, so that "3" is
  // not found in "13 t" or "3,50 t".
  const written = tonnes.toFixed(2).replace('.00', '').replace('.', ',')
  return item(page, of, name)
    .locator('.unit-number', { hasText: new RegExp(`^${written}\\s*t$`) })
    .waitFor()
}

async function choose(page: Page, field: string, option: string) {
  await page.getByRole('combobox', { name: field, exact: true }).click()
  await page.getByRole('option', { name: option, exact: true }).click()
}
/**
 * The tonnes are a text, typed as people write them, with a decimal comma. Returns only after the
 * message, so the next step finds the move stored.
 */
async function receive(page: Page, name: string, tonnes: string) {
  await button(page, `Přidat příjem: ${name}`).click()
  await amount(page).fill(tonnes)
  await button(page, 'Vytvořit').click()
  await page.getByText('Pohyb byl přidán.').waitFor()
}

test('what is received, moved and merged shows in a colleague’s open grid, and the export agrees', async () => {
  // This page is not loaded again during the test, so each new figure on it has come by itself.
  const colleague = await openPage(farm, { as: 'storekeeper', path: '/sklady/' })
  const page = await openPage(farm, { as: 'farmer', path: '/sklady/' })
  await item(colleague, 'Sklad hnojiv', UREA).waitFor()
  // All that follows is counted from here: 5 come in, 2 and then 1 go to the other store, and 1 is
  // merged in, which makes before + 3 at the end.
  const before = await shown(colleague, 'Sklad hnojiv', UREA)

  await receive(page, UREA, '5')
  await shows(colleague, 'Sklad hnojiv', UREA, before + 5)

  await button(page, `Nabídka zboží ${UREA}`).click()
  await page.getByText('Převést do jiného skladu').click()
  await choose(page, 'Do skladu', 'Sýpka')
  await amount(page).fill('2')
  await button(page, 'Převést').click()
  await shows(colleague, 'Sýpka', UREA, 2)
  await shows(colleague, 'Sklad hnojiv', UREA, before + 3)

  // an issue of that kind asks for the other store, too
  await button(page, `Přidat výdej: ${UREA}`).first().click()
  await amount(page).fill('1')
  // The amount typed before the kind was chosen goes along into the transfer: nobody types it
  // again, and the other store rises from 2 to 3.
  await choose(page, 'Druh pohybu', 'Převod do jiného skladu')
  await button(page, 'Pokračovat').click()
  await choose(page, 'Do skladu', 'Sýpka')
  // Added to the card that the first transfer made there, which is why one item shows 3.
  await page.getByRole('radio', { name: /Přičíst ke zboží/ }).check()
  await choose(page, 'K jakému zboží tam patří', UREA)
  await button(page, 'Převést').click()
  await shows(colleague, 'Sýpka', UREA, 3)
  await shows(colleague, 'Sklad hnojiv', UREA, before + 2)

  await page.getByRole('link', { name: 'Sklad hnojiv' }).click()
  await button(page, 'Přidat zboží').click()
  // as most of what is kept there
  await page
    .getByRole('dialog')
    .locator('.v-select', { hasText: 'Typ' })
    .getByText('Hnojivo', { exact: true })
    .waitFor()
  await picture(page, 'new-card')
  await choose(page, 'Jednotka', 't')
  await page.getByLabel('Název').fill('Močovina podruhé')
  await button(page, 'Vytvořit').click()
  await receive(page, 'Močovina podruhé', '1')
  await shows(colleague, 'Sklad hnojiv', 'Močovina podruhé', 1)
  await button(page, 'Nabídka zboží Močovina podruhé').click()
  await page.getByText('Sloučit s jiným zbožím').click()
  await button(page, 'Pokračovat').click()
  await page.getByRole('dialog').getByRole('row', { name: UREA }).click()
  await button(page, 'Pokračovat').click()
  await button(page, 'Potvrdit').click()
  await shows(colleague, 'Sklad hnojiv', UREA, before + 3)
  expect(await item(colleague, 'Sklad hnojiv', 'Močovina podruhé').count()).toBe(0)

  await page.getByRole('link', { name: UREA, exact: true }).click()
  const sums = page.getByRole('row', { name: 'Celkem' }).locator('.unit-number')
  // allInnerTexts takes what is there and does not wait, so the first number must have come
  // before.
  await sums.first().waitFor()
  const [left, price] = (await sums.allInnerTexts()).map(readNumber)
  // Listened for before the click; a download that starts at once would otherwise be missed.
  const download = page.waitForEvent('download')
  await button(page, 'Export').click()
  await page.getByText('XLSX').click()
  const rows = readSheet(await (await download).path())
  // The moves begin below the row of headings, which is known by its third column: with the
  // headings at index 3, first is 4.
  const first = rows.findIndex(row => row[2] === 'Změna (t)') + 1
  // An empty cell counts as 0.
  const sumOf = (column: number) => rows.slice(first).reduce((sum, row) => sum + Number(row[column] ?? 0), 0)
  expect(rows.slice(first).map(row => row[1])).toEqual(expect.arrayContaining(['Převod do jiného skladu']))
  // The page shows rounded figures, so a difference below 0.005 is let through.
  expect(sumOf(2)).toBeCloseTo(left!, 2)
  expect(sumOf(3)).toBeCloseTo(price!, 2)
})

test('a farm without stores gets its first one, a card and a move on a phone, and takes a wrong one back', async () => {
  const page = await openPage(farm, { as: 'neighbour', path: '/sklady/', width: 390 })
  await button(page, 'Přidat sklad').click()
  await page.getByLabel('Název').fill('Stodola')
  await button(page, 'Vytvořit').click()
  await page.getByRole('link', { name: 'Stodola' }).click()
  await button(page, 'Přidat zboží').click()
  await choose(page, 'Typ', 'Krmivo')
  await page.getByLabel('Název').fill('Seno')
  await button(page, 'Vytvořit').click()
  await receive(page, 'Seno', '12,5')
  await page.getByRole('link', { name: 'Seno' }).click()

  // On a narrow screen the buttons for moves come after this one; the wide page in the next test
  // has "Příjem" at hand.
  await button(page, 'Otevřít').click()
  await button(page, 'Výdej').first().click()
  await choose(page, 'Druh pohybu', 'Spotřeba')
  // Zero is refused with a message and the form stays open, so the 2 goes into the same box.
  await amount(page).fill('0')
  await button(page, 'Vytvořit').click()
  await page.getByText('Množství musí být větší než nula.').waitFor()
  // Empties the list in place, so whoever else holds it goes on with the same one.
  farm.complaints.length = 0
  await amount(page).fill('2')
  await button(page, 'Vytvořit').click()
  const left = page.locator('.facts .unit-number')
  // 12.5 received less 2 used is 10,50; once the use is deleted, 12,50 is back.
  await left.getByText('10,50').waitFor()
  await page.getByRole('button', { name: /^Smazat: .*Spotřeba/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Smazat' }).click()
  await left.getByText('12,50').waitFor()
  // what he deletes himself keeps no place
  await expect.poll(() => page.locator('.entry[data-id]').count()).toBe(1)

  await button(page, 'Nabídka zboží Seno').click()
  await page.getByText('Smazat', { exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Smazat' }).click()
  await page.getByText('Zboží bylo smazáno.').waitFor()
  await page.getByText('Ve skladu zatím není žádné zboží.').waitFor()
})

test('who is typing a move while a colleague deletes its card reads so, and keeps what was typed', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/sklady/' })
  await page.getByRole('link', { name: 'DAM 390', exact: true }).click()
  await button(page, 'Příjem').click()
  await amount(page).fill('12')
  await page.getByLabel('Poznámka').fill('dodací list 44')

  const colleague = await openPage(farm, { as: 'farmer', path: '/sklady/' })
  await button(colleague, 'Nabídka zboží DAM 390').click()
  await colleague.getByText('Smazat', { exact: true }).click()
  await colleague.getByRole('dialog').getByRole('button', { name: 'Smazat' }).click()
  await page.getByText('DAM 390 mezitím někdo ze skladu smazal').waitFor()
  // The form was not closed and nobody was asked to give it up: the news comes beside what is
  // typed.
  expect(await page.getByText('Zahodit změny?').count()).toBe(0)
  expect(await page.getByLabel('Poznámka').inputValue()).toBe('dodací list 44')
})

test('a move that waited for the signal while its card was deleted says what it is, and goes to another card', async () => {
  // Only the phone goes through this line. The colleague reaches the farm directly, so he can
  // delete the card while the phone is cut off.
  const line = await openLine(farm)
  const phone = await openPage(line.farm, { as: 'farmer', path: '/sklady/', width: 390 })
  await phone.getByRole('link', { name: 'Ledek amonný s vápencem LAV 27', exact: true }).first().click()
  await button(phone, 'Otevřít').click()
  await button(phone, 'Příjem').first().click()
  await amount(phone).fill('1.25')
  await phone.getByLabel('Poznámka').fill('dodací list 45')
  line.cut()
  await button(phone, 'Vytvořit').click()
  await phone.getByText('1 práce čeká na signál').waitFor()

  const colleague = await openPage(farm, { as: 'farmer', path: '/sklady/' })
  await button(colleague, 'Nabídka zboží Ledek amonný s vápencem LAV 27').first().click()
  await colleague.getByText('Smazat', { exact: true }).click()
  await colleague.getByRole('dialog').getByRole('button', { name: 'Smazat' }).click()
  // The deletion must be stored before the line is mended, or the waiting move could still find
  // its card.
  await colleague.getByText('Zboží bylo smazáno.').waitFor()
  // A new page of the same browser context shares its storage but not the memory of the old page,
  // so the move must have been kept in storage.
  const page = await phone.context().newPage()
  await phone.close()
  line.mend()
  await page.goto('/sklady/')
  await page.getByText('1 práce se neuložila').waitFor()
  await page.getByRole('button', { name: 'Zobrazit' }).click()
  await page.getByText(/Ledek amonný s vápencem LAV 27 \+1,25\s*t/).waitFor()
  await picture(page, 'refused-move')
  await button(page, 'Otevřít a opravit').click()
  await page.getByText('Ledek amonný s vápencem LAV 27 mezitím někdo ze skladu smazal').waitFor()
  // The amount typed with a point comes back with a comma, and the note comes back with it.
  expect([await amount(page).inputValue(), await page.getByLabel('Poznámka').inputValue()]).toEqual([
    '1,25',
    'dodací list 45',
  ])
  await picture(page, 'refused-move-opened')
  await choose(page, 'Jiné zboží', `${UREA}, Sklad hnojiv`)
  await button(page, 'Vytvořit').click()
  await page.getByText('Pohyb byl přidán.').waitFor()
  await page.getByText('1 práce se neuložila').waitFor({ state: 'detached' })
  await page.goto('/sklady/')
  await item(page, 'Sklad hnojiv', UREA).getByRole('link', { name: UREA }).first().click()
  // The note stands on the card of the urea, so the move has really gone there.
  await page.getByText('dodací list 45').waitFor()
})

test('a refused move is mended where somebody left it, and no other form offers it once it is stored', async () => {
  const line = await openLine(farm)
  const page = await openPage(line.farm, { as: 'farmer', path: '/sklady/' })
  await page.getByRole('link', { name: UREA, exact: true }).first().click()
  await button(page, 'Příjem').click()
  // A zero is bound to be refused, but with the line cut nobody can say so yet; the refusal comes
  // once it is mended.
  await amount(page).fill('0')
  line.cut()
  await button(page, 'Vytvořit').click()
  await button(page, 'Odeslat později').click()
  line.mend()
  await page.getByText('1 práce se neuložila').waitFor()
  await button(page, 'Zobrazit').click()
  await button(page, 'Otevřít a opravit').click()
  await amount(page).fill('22')
  // The page may be closed only after the 22 has been written down. The stored value is JSON
  // already and is put into JSON once more, hence the backslashes before the quotes.
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).toContain('[\\"amount\\",22')
  const next = await page.context().newPage()
  await page.close()
  await next.goto(page.url())
  await button(next, 'Zobrazit').click()
  await button(next, 'Otevřít a opravit').click()
  await expect.poll(() => amount(next).inputValue()).toBe('22')
  await button(next, 'Vytvořit').click()
  await next.getByText('Pohyb byl přidán.').waitFor()
  // Once the move is stored, its draft has to go, or the empty form opened below might offer the
  // 22 again.
  await expect.poll(() => next.evaluate(() => JSON.stringify(localStorage))).not.toContain('[\\"amount\\",22')
  await next.reload()
  await button(next, 'Příjem').click()
  expect(await amount(next).inputValue()).toBe('')
})

test('whoever keeps his own figure of a move that a colleague has changed too has nothing unsaved left', async () => {
  const colleague = await Client.connect(Number(new URL(farm.url).port))
  await colleague.signIn(people.farmer, farm.password)
  const page = await openPage(farm, { as: 'farmer', path: '/sklady/' })
  await page.getByRole('link', { name: 'Nafta', exact: true }).first().click()
  // The address ends with the id of the card, 24 hexadecimal digits; read earlier, it could still
  // be that of the list.
  await page.waitForURL(/\/[\da-f]{24}$/)
  const store_item_id = page.url().split('/').at(-1)
  const move = { store_item_id, direction: -1, type: 'use', amount: 11, date: new Date(), note: 'do čerpadla' }
  const _id = await colleague.call<string>('Orvana_ItemMoves_SubmitItemMove', move)
  await page.reload()
  const row = page.getByRole('row').filter({ hasText: 'do čerpadla' })
  await row.getByRole('button', { name: /^Upravit: / }).click()
  await amount(page).fill('13')
  // The form was opened at 11 and holds 13 when the colleague stores 12. Plain saving then brings
  // a choice, and "Uložit moje" puts 13 over the 12.
  await colleague.call('Orvana_ItemMoves_SubmitItemMove', { _id, store_item_id, amount: 12 })
  await button(page, 'Uložit').click()
  await button(page, 'Uložit moje').click()
  await page.getByText('Pohyb byl uložen.').waitFor()
  await page.goto('/sklady/')
  await item(page, 'Sklad hnojiv', UREA).waitFor()
  expect(await page.getByText(/se neuložil/).count()).toBe(0)
  // Asked of the server, since the page could show a figure that was not stored.
  expect(await colleague.call('Orvana_ItemMoves_GetItemMove', { _id })).toMatchObject({ amount: 13 })
  colleague.close()
})

test.each([1280, 390])('a colleague’s new move puts no other under the finger at %d pixels', async width => {
  const port = Number(new URL(farm.url).port)
  const [farmer, colleague] = await Promise.all([Client.connect(port), Client.connect(port)])
  await farmer.signIn(people.farmer, farm.password)
  await colleague.signIn(people.storekeeper, farm.password)
  await farmer.call('Orvana_Roles_SetRole', { userId: colleague.userId, roleName: 'stores.edit', state: true })

  const page = await openPage(farm, { as: 'farmer', path: '/sklady/', width })
  await page.getByRole('link', { name: 'Nafta', exact: true }).first().click()
  // The third such button, as nth counts from 0; a row put in above it would push it down.
  const removal = page.getByRole('button', { name: /^Smazat: / }).nth(2)
  const top = async () => (await removal.boundingBox())!.y
  const before = await top()
  const store_item_id = page.url().split('/').at(-1)
  // The width makes the note different in both runs, so neither finds the move of the other.
  const note = `do agregátu ${width}`
  const move = { store_item_id, direction: -1, type: 'use', amount: 7, date: new Date(), note }
  await colleague.call('Orvana_ItemMoves_SubmitItemMove', move)
  const newcomer = page.getByText(note)
  const notice = button(page, 'zobrazit 1 nový')
  await notice.waitFor()
  // Measured once the notice is there, so the news has arrived: the button has not moved and the
  // new row is not shown yet.
  expect([await top(), await newcomer.count()]).toEqual([before, 0])
  await picture(page, `new-move-${width}`)
  await notice.click()
  await newcomer.waitFor()

  const later = await top()
  const [latest] = await colleague.call<{ _id: string }[]>('Orvana_ItemMoves_GetItemMoves', {
    store_item_id,
    filters: { dateFrom: move.date },
  })
  await colleague.call('Orvana_ItemMoves_DeleteItemMove', { _id: latest!._id })
  await page.locator('.gone').waitFor()
  // The deleted move keeps its room, so what lies below stays where the finger expects it.
  expect(await top()).toBe(later)
  await picture(page, `deleted-move-${width}`)
  for (const client of [farmer, colleague]) client.close()
})
