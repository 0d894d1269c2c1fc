/*
 * Drives a browser through what a farm defines for itself (value lists, attributes, names for
 * kinds of work, fertilisers, crop colours) and checks that it turns up in activities, filters and
 * records. One farm is started for the whole file, so what a test saves is still there for the
 * tests after it. The small helpers find controls by their accessible names, while someWork asks
 * the server directly for an activity that a page can then open. Waits for rows and messages stand
 * between a save and the next page, since leaving earlier could cut the save off.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, picture, startFarm } from './help/farm.ts'

const farm = await startFarm()

/**
 * Exact, because names contain each other: "Uložit" would otherwise also find "Uložit aktivitu",
 * and Playwright refuses to click when two elements match.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const row = (page: Page, name: string) => page.getByRole('row').filter({ hasText: name })
const dialog = (page: Page) => page.getByRole('dialog')
/** By keys, as chips may lie over the input. */
async function choose(page: Page, field: string, option: string) {
  await page.getByRole('combobox', { name: field, exact: true }).focus()
  await page.keyboard.press('ArrowDown')
  await page.getByRole('option', { name: option, exact: true }).click()
  await page.keyboard.press('Escape')
}

/**
 * Signs in over its own connection, on the port in the farm's address, and returns the first
 * spraying which that person gets. There must be one: on an empty answer reading _id throws.
 */
async function someWork(of: 'farmer' | 'driver' = 'farmer'): Promise<string> {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people[of], farm.password)
  const found = await client.call<{ _id: string }[]>('Kelmora_Activities_Filter', { activityType: 'spraying' })
  client.close()
  return found[0]!._id
}

test('a list comes from a file, work chooses from it, and keeps what is taken off the list', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/muj-ucet/nastaveni/vlastni-ciselniky' })
  await page.getByRole('link', { name: 'Přidat číselník' }).click()
  await page.getByLabel('Název').fill('Počasí')
  await button(page, 'Uložit').click()
  await row(page, 'Počasí').getByRole('link', { name: 'Hodnoty' }).click()

  await button(page, 'Importovat').click()
  // The heading counts as row 1, so Jasno is row 2, the value without a name is row 3 and Déšť is
  // row 4. Two are therefore added and row 3 is reported. Jasno shows that the second column may
  // be empty.
  const file = Buffer.from('Název;Hodnota\nJasno;\n;nikdo neví\nDéšť;přes 1 mm\n')
  await dialog(page)
    .locator('input[type=file]')
    .setInputFiles({ name: 'pocasi.csv', mimeType: 'text/csv', buffer: file })
  // The page and the dialog both have a button of this name; the dialog's comes last in the
  // document.
  await button(page, 'Importovat').last().click()
  await dialog(page).getByText('Přidáno: 2').waitFor()
  await dialog(page).getByText('Řádek 3:').waitFor()
  await picture(page, 'definitions-import')
  await dialog(page).getByRole('button', { name: 'Zavřít' }).click()
  await row(page, 'Déšť').waitFor()

  await page.goto('/muj-ucet/nastaveni/vlastni-atributy/editace')
  await page.getByLabel('Název').fill('Počasí při práci')
  await choose(page, 'Kde se atribut použije', 'Aktivita')
  await choose(page, 'Typ', 'Číselník')
  await choose(page, 'Číselník', 'Počasí')
  await page.getByLabel('Nabízet ve filtrech').check()
  await button(page, 'Uložit').click()
  await row(page, 'Počasí při práci').waitFor()

  const work = `/aktivity/uprava/${await someWork()}`
  await page.goto(work)
  await choose(page, 'Počasí při práci', 'Déšť')
  await button(page, 'Uložit aktivitu').click()
  // its worker has confirmed it
  await dialog(page).getByRole('button', { name: 'Uložit aktivitu' }).click()
  // The address leaves the edit page once the activity is saved; going on right after the click
  // could break off the request.
  await page.waitForURL(url => !url.pathname.startsWith('/aktivity/uprava'))
  await page.goto('/aktivity/')
  await page
    .getByRole('button', { name: /^Filtry/ })
    .first()
    .click()
  await choose(page, 'Počasí při práci', 'Déšť')
  // The text has to begin with the number, so "11 aktivit" does not pass for one.
  await page.getByText(/^1 aktivita/).waitFor()

  await page.goto('/muj-ucet/nastaveni/vlastni-ciselniky')
  await row(page, 'Počasí').getByRole('link', { name: 'Hodnoty' }).click()
  await button(page, 'Smazat Déšť').click()
  await button(page, 'Smazat hodnotu').click()
  await row(page, 'Déšť').waitFor({ state: 'detached' })
  await page.goto(work)
  const weather = page.getByRole('combobox', { name: 'Počasí při práci' })
  await weather.waitFor()
  // Polled, as the box may be there before its value is. The value has left the list by now, yet
  // the activity still has to show it.
  await expect.poll(() => weather.inputValue()).toBe('Déšť')
})

test('kinds of work are called as the accounting calls them', async () => {
  const page = await openPage(farm, {
    as: 'farmer',
    path: '/muj-ucet/nastaveni/vlastni-ciselniky/mapovani',
    width: 390,
  })
  // Adds 22 to the works of kind 23. The option is written with a comma, but an activity shows the
  // pair as "23 - Postřikování, 22 - Hnojení".
  await choose(page, 'Hodnoty číselníku: 23 - Postřikování', '22, Hnojení')
  await button(page, 'Uložit').click()
  await page.getByText('Mapování bylo uloženo.').waitFor()
  // of a list of all works the first page may show none
  const driver = await openPage(farm, { as: 'driver', path: `/aktivity/?activity_id=${await someWork('driver')}` })
  await driver.getByText('23 - Postřikování, 22 - Hnojení').first().waitFor()
})

const OWN = '/muj-ucet/vlastni-definice'

test('a farm spreads its own compost, marks the work its own way, and finds both again', async () => {
  const page = await openPage(farm, { as: 'farmer', path: OWN, width: 390 })
  await page.getByRole('tab', { name: 'Hnojiva' }).click()
  // This button stands in an empty list, so no earlier test may leave a fertiliser behind.
  await button(page, 'Přidat první hnojivo').click()
  const form = dialog(page)
  await form.getByLabel('Název hnojiva').fill('Kompost z Lhoty')
  const contents = { N: '1,2', P: '0,4', K: '0,8', Mg: '0', Ca: '2', S: '0', C: '12' }
  // One-letter labels need the exact match: "N" alone would also be found in "Název hnojiva".
  // Values are typed with a decimal comma.
  for (const [label, value] of Object.entries({ ...contents, 'Sušina (%)': '60', 'Organické látky (%)': '30' }))
    await form.getByLabel(label, { exact: true }).fill(value)
  await button(page, 'Uložit').click()
  await row(page, 'Kompost z Lhoty').waitFor()

  await page.goto('/muj-ucet/nastaveni/vlastni-atributy/editace')
  await page.getByLabel('Název').fill('Výrobní oddělení')
  await choose(page, 'Kde se atribut použije', 'Aktivita')
  await page.getByLabel('Nabízet ve filtrech').check()
  await button(page, 'Uložit').click()
  await row(page, 'Výrobní oddělení').waitFor()

  await page.goto('/aktivity/nova/fertilizing?view=form')
  await button(page, 'Přidat pole').click()
  // Takes a field that is not yet chosen; a click on a pressed one would remove it instead.
  const free = dialog(page).getByRole('listitem').getByRole('button', { pressed: false })
  await free.first().click()
  await dialog(page)
    .getByRole('button', { name: /^Použít \d/ })
    .click()
  await page.getByRole('textbox', { name: 'Hnojivo' }).click()
  await dialog(page).getByRole('textbox').fill('z lhoty')
  await dialog(page).getByRole('button').filter({ hasText: 'Kompost z Lhoty' }).click()
  // The dose is typed only when its unit is shown, so that 20 means tonnes per hectare.
  await page.getByText('t/ha', { exact: true }).waitFor()
  await page.getByLabel('Dávka').fill('20')
  await page.getByLabel('Výrobní oddělení').fill('Rostlinná výroba')
  await button(page, 'Uložit aktivitu').click()
  await page.getByText('Aktivita je uložená.').waitFor()

  await page.goto('/aktivity/')
  await page
    .getByRole('button', { name: /^Filtry/ })
    .first()
    .click()
  await page.getByLabel('Výrobní oddělení').fill('Rostlinná výroba')
  await page.getByText(/^1 aktivita/).waitFor()

  // what a farm spreads no more has still fed its fields
  for (const isOffered of [true, false]) {
    await page.goto('/evidence/ziviny-pudni-bloky/')
    // 20 t/ha with 1.2 % of nitrogen is 20 000 kg × 0.012 = 240 kg/ha. The share is taken of the
    // whole weight: counted on the 60 % of dry matter it would be 144.
    await row(page, 'Kompost z Lhoty').filter({ hasText: 'N 240,0,' }).first().waitFor()
    // The first round goes on to delete the compost; the second only reads the record again and
    // ends here.
    if (!isOffered) break
    await page.goto(OWN)
    await page.getByRole('tab', { name: 'Hnojiva' }).click()
    await button(page, 'Smazat Kompost z Lhoty').click()
    await button(page, 'Smazat hnojivo').click()
    await button(page, 'Přidat první hnojivo').waitFor()
  }
})

test('whoever adds a crop sees its like, and a new colour is in the lists at once', async () => {
  const fields = await openPage(farm, { as: 'farmer', path: '/pole/' })
  const marked = (colour: string) => fields.locator(`.crop-mark[style*="${colour}"]`).first()
  // Counting does not wait, so without a mark on the page the zero below would also hold for a
  // list still loading.
  await fields.locator('.crop-mark').first().waitFor()
  expect(await marked('#12ab34').count()).toBe(0)

  const page = await openPage(farm, { as: 'farmer', path: OWN })
  await page.getByRole('tab', { name: 'Plodiny', exact: true }).click()
  await button(page, 'Přidat první plodinu').click()
  // Capitals and half a name are enough to bring up the known crop. The form is then cancelled, so
  // no crop is added.
  await dialog(page).getByLabel('Název plodiny').fill('PŠENICE OZ')
  await dialog(page).getByText('Pšenice ozimá').waitFor()
  await button(page, 'Zrušit').click()
  await button(page, 'Zahodit změny').click()

  await page.getByRole('tab', { name: 'Barvy plodin' }).click()
  await button(page, 'Přidat první barvu').click()
  await dialog(page).getByRole('combobox', { name: 'Název plodiny' }).fill('pšenice ozimá')
  await page.getByRole('option', { name: 'Pšenice ozimá', exact: true }).click()
  await dialog(page).getByLabel('Barva plodiny').fill('#12ab34')
  await button(page, 'Uložit').click()
  await row(page, 'Pšenice ozimá').waitFor()
  // Looked for on the page opened at the start and not reloaded since: the colour has to reach it
  // by itself.
  await marked('#12ab34').waitFor()
})
