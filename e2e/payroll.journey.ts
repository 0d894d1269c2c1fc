/*
 * Follows wages from the choice of a month through a corrected number of hours to the downloaded
 * CSV, and on to a work that is changed after its export and taken back. Two shorter tests cover a
 * payroll number that a colleague already has, and a storekeeper who opens the export by its
 * address.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()

/** This year may have only begun; the last one has all its works. */
const lastYear = new Date().getFullYear() - 1

test('a month of wages goes to the accounting once, with the hours that were corrected', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/evidence/' })
  await page.getByRole('link', { name: 'Export do Ekosoftu' }).click()
  const asked = page.getByRole('dialog', { name: 'Co chcete exportovat?' })
  await asked.getByLabel('Od', { exact: true }).fill(`01.07.${lastYear}`)
  await asked.getByLabel('Do', { exact: true }).fill(`31.07.${lastYear}`)
  await page.keyboard.press('Tab')
  await asked.getByRole('button', { name: 'Potvrdit' }).click()
  await page
    .getByRole('paragraph')
    .filter({ hasText: `01.07.${lastYear} - 31.07.${lastYear}` })
    .waitFor()

  const line = page.getByRole('row').filter({ hasText: 'Tomáš Dvořák' }).first()
  await line.getByRole('button', { name: /^Hodiny/ }).click()
  // Typed with a comma, the value comes back with a point, both on the button below and in the
  // file.
  await page.getByLabel('Hodiny', { exact: true }).fill('7,5')
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await line.getByRole('button', { name: 'Hodiny: 7.5' }).waitFor()

  // Listening starts before the click, since a download that began earlier would be missed.
  const saving = page.waitForEvent('download')
  const exporting = page.getByRole('button', { name: 'Exportovat', exact: true })
  await exporting.click()
  // the lines are marked before their file is here: with the window it would be lost
  const isAsked = await page.getByText('CSV', { exact: true }).evaluate((choice: HTMLElement) => {
    // The choice and the check run in one go inside the page, which leaves no time for the file to
    // arrive between them. dispatchEvent returns false when a listener cancels the event, so true
    // here means that closing the window would be questioned.
    choice.click()
    return !dispatchEvent(new Event('beforeunload', { cancelable: true }))
  })
  expect(isAsked).toBe(true)
  const [headings, ...lines] = (await readFile(await (await saving).path(), 'utf8')).split('\n')
  // Reading as UTF-8 keeps the byte order mark in the text, so the pattern has to begin with it.
  expect(headings).toMatch(/^\ufeff"CPRAC";"PVEDL";"DOKLAD";/)
  expect(lines.length).toBeGreaterThan(5)
  // The four digits before 07 are the year, so July 2024 would read 202407. Exactly one line may
  // carry 7.5, which shows that the correction reached the file and touched no other line of this
  // worker.
  expect(lines.filter(each => /^"1002";"0";"\d{4}07";.*;7\.5;/.test(each))).toHaveLength(1)

  // nothing of it is paid twice
  await page.getByText('Není co exportovat').waitFor()
  // The default view is empty after the export; with all lines shown, the exported ones appear
  // again and can be opened.
  await page.getByText('Všechny', { exact: true }).click()
  await page.getByText('Není co exportovat').waitFor({ state: 'detached' })

  // a work that is corrected from here no longer agrees with its wage
  const harvest = page.getByRole('row').filter({ hasNot: page.getByRole('cell', { name: '90', exact: true }) })
  await harvest
    .getByRole('button', { name: /^Tomáš Dvořák/ })
    .first()
    .click()
  const works = page.getByRole('dialog', { name: 'Aktivity' })
  await works.getByRole('listitem').first().getByRole('button').click()
  await page.getByLabel('Doba práce (hh:mm)').fill('01:00')
  await page.getByRole('button', { name: 'Uložit aktivitu' }).click()
  const sure = page.getByRole('dialog', { name: 'Změnit potvrzenou aktivitu?' })
  // The first press only raises the question, as this work is already confirmed; the change is
  // saved from here.
  await sure.getByRole('button', { name: 'Uložit aktivitu' }).click()
  await works.getByRole('button', { name: 'Zavřít' }).click()
  const changed = page.getByRole('alert').filter({ hasText: 'Práce se od exportu změnila' })
  await changed.getByRole('button', { name: 'Vrátit z exportu' }).first().click()
  const asking = page.getByRole('dialog', { name: /^Vrátit .* z exportu\?$/ })
  await asking.getByRole('button', { name: 'Vrátit z exportu' }).click()
  await page.getByText(/znovu mezi novými/).waitFor()
})

test('a number that a colleague has in the accounting is not given to another without a word', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/lide/' })
  await page.getByRole('button', { name: 'Upravit: Petr Skála' }).click()
  const form = page.getByRole('dialog')
  await form.getByText('Nové číslo založíte v Nastavení → Číselníky → Pracovníci.').waitFor()
  await form.getByRole('combobox', { name: 'Pracovník v účetnictví' }).click()
  await page.getByRole('option', { name: /Dvořák/ }).click()
  await form.getByRole('alert').filter({ hasText: 'Toto číslo už má Tomáš Dvořák.' }).waitFor()
})

test('who may not see wages is not led to them', async () => {
  const page = await openPage(farm, { as: 'storekeeper', path: '/evidence/ekosoft-export/' })
  // count() doesn't wait, so without a rendered heading the zero below could just mean a page that
  // is still loading.
  await page.getByRole('heading').first().waitFor()
  expect(await page.getByText('Co chcete exportovat?').count()).toBe(0)
})
