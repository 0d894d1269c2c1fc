import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, openTab, picture, signIn, startFarm } from './help/farm.ts'
import { allFields } from './help/fields.ts'
import { openLine } from './help/line.ts'
import { mailedLink } from './help/mail.ts'
import { cutInTwo, editOutline, fieldsOf, withoutPictures } from './help/map.ts'

const farm = await startFarm()

const row = (page: Page, name: string) => page.getByRole('row', { name })

async function fillField(page: Page, name: string) {
  await page.getByRole('button', { name: 'Přidat pole' }).click()
  await page.getByLabel('Název').fill(name)
  await page.getByLabel('Výměra').fill('2')
  await page.keyboard.press('Enter')
}

async function rename(page: Page, from: string, to: string) {
  await page.getByRole('button', { name: from }).click()
  await page.keyboard.type(to)
  await page.keyboard.press('Enter')
}

async function signOut(page: Page) {
  await page.getByRole('button', { name: /^Účet: / }).click()
  await page.getByText('Odhlásit se').last().click()
}

test('a field whose division lost its answer is divided once', async () => {
  const line = await openLine(farm)
  const page = await allFields(await openPage(line.farm, { as: 'farmer', path: '/pole/' }))
  await withoutPictures(page, line.farm)
  await page.goto('/mapa')
  const before = await fieldsOf(farm, 'farmer')
  await editOutline(page, 'Obecní')
  const method = 'Orvana_Fields_CreateNewFieldsFromPolygons'
  const lost = line.loseAnswer(method)
  await cutInTwo(page)
  await lost
  line.mend()
  await page.getByRole('region', { name: 'Úprava hranice pole' }).waitFor({ state: 'detached' })

  expect(line.calls.get(method)).toBe(2)
  const after = await fieldsOf(farm, 'farmer')
  expect(after).toHaveLength(before.length + 1)
  expect(after.filter(({ name }) => name?.startsWith('Obecní - '))).toHaveLength(2)
})

test('a repeated change does not undo what a colleague has made of it meanwhile', async () => {
  const line = await openLine(farm)
  const page = await allFields(await openPage(line.farm, { as: 'farmer', path: '/pole/' }))
  const other = await allFields(await openPage(farm, { as: 'farmer', path: '/pole/' }))
  const lost = line.loseAnswer('Orvana_Fields_UpdateFieldName')
  await rename(page, 'Kopaniny', 'Kopaniny dolní')
  await lost
  await rename(other, 'Kopaniny dolní', 'Kopaniny horní')
  await row(other, 'Kopaniny horní').waitFor()
  line.mend()
  await row(page, 'Kopaniny horní').waitFor()
  expect(await row(other, 'Kopaniny horní').count()).toBe(1)
})

test('whoever founds a farm or sets a password is signed in, though the answer was lost', async () => {
  const line = await openLine(farm)
  const founder = await openPage(line.farm, { path: '/novy-ucet', width: 390 })
  await founder.getByLabel('Jméno a příjmení').fill('Karel Nový')
  await founder.getByLabel('E-mail').fill('karel@farma.cz')
  await founder.getByLabel('Telefon').fill('777 123 456')
  await founder.getByLabel('Heslo', { exact: true }).fill('jaro-na-poli')
  const founded = line.loseAnswer('createUser')
  await founder.keyboard.press('Enter')
  await founded
  line.mend()
  await founder.getByRole('heading', { name: 'Jak se jmenuje vaše firma?' }).waitFor()

  const forgetful = await openPage(line.farm, { path: '/nove-heslo', width: 390 })
  await forgetful.getByLabel('E-mail').fill('karel@farma.cz')
  await forgetful.keyboard.press('Enter')
  await forgetful.goto(new URL(await mailedLink(farm, 'karel@farma.cz')).pathname)
  await expect.poll(() => forgetful.getByLabel('E-mail').inputValue()).toBe('karel@farma.cz')
  await forgetful.getByLabel('Nové heslo').fill('podzim-na-poli')
  const set = line.loseAnswer('resetPassword')
  await forgetful.keyboard.press('Enter')
  await set
  line.mend()
  await forgetful.getByRole('button', { name: 'Účet: Karel Nový' }).waitFor()
})

test('what waits for a lost line is told, and can be taken back', async () => {
  const line = await openLine(farm)
  const page = await allFields(await openPage(line.farm, { as: 'farmer', path: '/pole/' }))
  await row(page, 'Čihadlo').waitFor()
  line.cut()
  await rename(page, 'Čihadlo', 'Omyl')
  await page.getByText('1 práce čeká na signál').waitFor()
  await row(page, 'Omyl').getByText('čeká na signál').waitFor()
  await page.getByRole('button', { name: 'Zobrazit', exact: true }).click()
  await picture(page, 'link-notice')
  await page.getByRole('button', { name: 'Neodesílat' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Neodesílat' }).click()
  await page.getByRole('alert').waitFor()
  await page.getByRole('textbox', { name: 'Název' }).press('Escape')
  line.mend()
  await page.getByRole('status').getByText('Spojení se serverem vypadlo').waitFor({ state: 'detached' })
  await row(page, 'Čihadlo').waitFor()
  expect(line.calls.get('Orvana_Fields_UpdateFieldName')).toBeUndefined()
})

test('a late answer to an earlier change leaves a later one in sight', async () => {
  const line = await openLine(farm)
  const page = await allFields(await openPage(line.farm, { as: 'farmer', path: '/pole/' }))
  line.delayAnswer('Orvana_Fields_UpdateFieldName', 1000)
  const other = await allFields(await openTab(line.farm, page, '/pole/'))
  await rename(page, 'Dolní louka', 'Louka u potoka')
  await rename(other, 'Louka u potoka', 'Louka u lesa')
  await page.getByRole('textbox', { name: 'Název' }).waitFor({ state: 'detached' })
  await other.getByRole('textbox', { name: 'Název' }).waitFor({ state: 'detached' })
  await Promise.all([page, other].map(each => row(each, 'Louka u lesa').waitFor()))
})

test('whoever follows on a device finds nothing of the one before him, and sends nothing for him', async () => {
  const line = await openLine(farm)
  const page = await allFields(await openPage(line.farm, { as: 'farmer', path: '/pole/' }))
  const tab = await allFields(await openTab(line.farm, page, '/pole/'))
  await row(tab, 'Čihadlo').waitFor()
  await page.evaluate(() => localStorage.setItem('orvMapSettings', '{}'))
  line.cut()
  await fillField(page, 'Nikdy neodeslané')
  await row(page, 'Nikdy neodeslané').waitFor()
  await page.getByRole('button', { name: 'Zrušit' }).click()
  await page.getByRole('button', { name: 'Zahodit změny' }).click()
  await signOut(page)
  await page.waitForURL(/\/prihlaseni$/)
  await tab.waitForURL(/\/prihlaseni/)

  line.mend()
  await signIn(page, line.farm, 'neighbour', '/pole/')
  await row(page, 'Čihadlo').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Přidat pole' }).waitFor()
  const names = [...(await fieldsOf(farm, 'farmer')), ...(await fieldsOf(farm, 'neighbour'))].map(({ name }) => name)
  expect(names).not.toContain('Nikdy neodeslané')
  expect(line.calls.get('Orvana_Fields_CreateField')).toBeUndefined()
  expect(await page.evaluate(() => localStorage.getItem('orvMapSettings'))).toBe('{}')
})

test('a stored program opens on a stalled line, says what it waits for, and goes on by itself', async () => {
  const line = await openLine({ ...farm, opensOffline: true })
  const page = await allFields(await openPage(line.farm, { as: 'farmer', path: '/pole/' }))
  await row(page, 'Čihadlo').waitFor()
  await page.evaluate(async () => {
    await navigator.serviceWorker.ready
    const worker = await (await fetch('/worker.js')).text()
    const files = Array.from(worker.matchAll(/"(\/assets\/[^"]+)"/g), ([, file]) => file!)
    for (const file of files) while (!(await caches.match(file))) await new Promise(resolve => setTimeout(resolve, 50))
  })
  line.stall()
  await page.reload()
  await page
    .getByText(/Signál je slabý|Jste bez připojení/)
    .first()
    .waitFor()
  expect(new URL(page.url()).pathname).toBe('/pole/')
  line.flow()
  await page.getByRole('row').nth(1).waitFor()
})
