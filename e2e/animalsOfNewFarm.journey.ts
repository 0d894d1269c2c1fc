/*
 * Founds a farm through the sign-up page and follows its animals from an empty register, over a
 * herd counted by hand, to the ones the ministry reports. The ministry's server runs in the test
 * process, so a test can swap its answer while the farm is running. It has to start first, because
 * its address goes into the environment before the farm is started.
 */
import type { Page } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import { refusal, startMinistry } from '../src/eagri/testing/ministry.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, picture, startFarm } from './help/farm.ts'

const ministry = await startMinistry()
afterAll(() => ministry.close())
// a farm that somebody founds is served for real
Object.assign(process.env, { REGISTERS: '', EAGRI_HOST: ministry.url })
const farm = await startFarm()

/**
 * Leaves the new account signed in, with the offer after the sign-up put off. The width is part of
 * the e-mail, so the runs at 390 and 1280 pixels found separate accounts on the shared farm.
 */
async function found(width: number): Promise<Page> {
  const page = await openPage(farm, { path: '/novy-ucet', width })
  await page.getByLabel('Jméno a příjmení').fill('Jan Novák')
  await page.getByLabel('E-mail').fill(`novak${width}@statek.example`)
  await page.getByLabel('Telefon').fill('777 123 456')
  await page.locator('input[type=password]').fill('zelene-pole')
  await page.getByRole('button', { name: 'Založit účet' }).click()
  await page.getByText('Teď ne').click()
  return page
}

test.each([390, 1280])('a new farm is shown no animals, and counts its own by hand, at %d pixels', async width => {
  const page = await found(width)
  await page.goto('/zvirata/')
  await page.getByText('Registr zvířat není připojený').waitFor()
  // count() reads the page at once and doesn't wait. Without the notice above, a page that is
  // still loading would give zero as well.
  expect(await page.getByText('Kravín').count()).toBe(0)
  await picture(page, `animals-new-${width}`)

  await page.getByRole('button', { name: 'Přidat', exact: true }).click()
  await page.getByRole('link', { name: 'ustájení' }).click()
  await page.getByLabel('Kategorie zvířat').click()
  await picture(page, `animals-choice-${width}`)
  await page.getByRole('dialog').getByText('Dojnice', { exact: true }).click()
  await page.getByLabel('Počet zvířat').fill('12')
  await page.locator('.v-select').filter({ hasText: 'Typ ustájení' }).click()
  await page.getByRole('option', { name: 'Hluboká podestýlka' }).click()
  await page.getByLabel('Doba práce').fill('24:00')
  await page.getByRole('button', { name: 'Uložit aktivitu' }).click()
  await page.getByText('Aktivita je uložená.').waitFor()

  // The manure records must list the herd on the strength of the stalling that was just entered by
  // hand.
  await page.goto('/evidence/statkova-hnojiva/')
  await page.getByText('Dojnice').first().waitFor()
  await picture(page, `animals-book-${width}`)

  await page.goto('/zvirata/')
  await page.getByRole('button', { name: 'Zadat přístup' }).click()
  await page.waitForURL(/active=pf/)

  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(`novak${width}@statek.example`, 'zelene-pole')
  // The account that the ministry itself gives out is stored for the user over a client
  // connection, with its key in the place of the password.
  const { username, key: password, subjectId } = ministry.account
  await client.call('Orvana_User_SaveEagriAccount', { name: 'Novák', eagri: { username, password, subjectId } })
  client.close()
  // Keeps the proper answer, because both widths use the same ministry object.
  const told = ministry.animals.answer
  ministry.animals.answer = refusal('14', 'Provozovna patří jinému subjektu')
  await page.goto('/zvirata/')
  await page.getByText('Provozovna patří jinému subjektu').waitFor()
  await picture(page, `animals-refused-${width}`)
  // Put back before the button is clicked, or loading again would fetch the refusal once more, and
  // the next width would start with it too.
  ministry.animals.answer = told
  await page.getByRole('button', { name: 'Načíst znovu' }).click()
  await page.getByText('Krávy dojené').waitFor()
  // Once real animals are shown, nothing on the page may be marked as a sample any longer.
  expect(await page.getByText('ukázka').count()).toBe(0)
  await picture(page, `animals-real-${width}`)
})
