/*
 * Checks hours and pay of a worker whose night shift runs over the change to summer time, on the
 * page and in the exported file. The shifts are stored through a client connection, and the rest
 * is done in the browser. The same two shifts are added up three times: at the old rate, with a
 * higher rate from Sunday on, and after that rate is deleted.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { addDays, dayOf, localInstant, writeDate } from '../src/core/data/dates.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, startFarm } from './help/farm.ts'

const farm = await startFarm()

/** The last Sunday of last year's March, on which the clocks went forward. */
function clockChange(): string {
  // Noon keeps the day right even if stepping back over the clock change shifts the time by an
  // hour.
  const end = localInstant(`${new Date().getFullYear() - 1}-03-31`, '12:00')
  // getDay() is 0 on a Sunday, so the 31st then stays. In 2025 it was a Monday, 1, which leads
  // back to the 30th.
  return dayOf(addDays(end, -end.getDay()))
}
const sunday = clockChange()
const saturday = dayOf(addDays(localInstant(sunday), -1))

/**
 * Stores each pair as finished transport work of one colleague, whose id is looked up by name. The
 * lookup has to find him, or reading the id throws before anything is stored.
 */
async function works(times: readonly (readonly [from: Date, to: Date])[]): Promise<void> {
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(people.farmer, farm.password)
  const colleagues = await client.call<{ _id: string; profile: { name: string } }[]>('Orvana_Users_InCompany', true)
  const driver_id = colleagues.find(({ profile }) => profile.name === 'Petr Skála')!._id
  for (const [from_date, to_date] of times) {
    const work = { activity_type: 'transport', driver_id, from_date, to_date, done: true }
    await client.call('Kelmora_Activities_SubmitActivity', work)
  }
  client.close()
}

test('a night shift over the clock change is paid by its hours, and a new rate from its day on', async () => {
  // From 22:00 to 06:00 the clock shows eight hours, but one is skipped that night, so seven are
  // worked. With the two on Sunday evening that makes 9 h, and 9 × 185 = 1 665.
  await works([
    [localInstant(saturday, '22:00'), localInstant(sunday, '06:00')],
    [localInstant(sunday, '20:00'), localInstant(sunday, '22:00')],
  ])
  const page = await openPage(farm, { as: 'farmer', path: '/lide/' })
  await page.getByRole('link', { name: 'Petr Skála' }).first().click()
  const row = (text: string) => page.getByRole('row').filter({ hasText: text })
  for (const [end, day] of [
    ['od', saturday],
    ['do', sunday],
  ] as const)
    await page.getByLabel(end, { exact: true }).fill(writeDate(day))
  await row('Celkem').filter({ hasText: '9 h' }).filter({ hasText: '1 665,00 Kč' }).waitFor()

  await page.getByRole('tab', { name: 'Hodinové sazby' }).click()
  await page.getByRole('button', { name: 'Přidat sazbu' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Platí od').fill(writeDate(sunday))
  // Saved without a rate on purpose.
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  // it stays open for what is missing
  await dialog.getByLabel('Hodinová sazba (Kč)').fill('1 200,50')
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  await dialog.waitFor({ state: 'detached' })
  await row('1 200,50 Kč')
    .filter({ hasText: writeDate(sunday) })
    .waitFor()

  await page.getByRole('tab', { name: 'Docházka' }).click()
  // The night shift began on Saturday and keeps the old rate, 7 × 185 = 1 295, although it ends on
  // Sunday. The evening shift gets the new one, 2 × 1 200.50 = 2 401, together 3 696.
  await row('Celkem').filter({ hasText: '3 696,00 Kč' }).waitFor()
  await row('7 h').filter({ hasText: '1 295,00 Kč' }).waitFor()

  // Listening starts before the click, or a quick download could be missed.
  const exporting = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Exportovat' }).click()
  const file = await exporting
  expect(file.suggestedFilename()).toMatch(/dochazka/)
  const lines = (await readFile(await file.path(), 'utf8')).trim().split('\n')
  // Takes the last two columns before the final one. The header is quoted and the numbers are not,
  // and the rows stand in the order of the shifts.
  expect(lines.map(line => line.split(';').slice(-3, -1))).toEqual([
    ['"Odpracováno"', '"Mzda"'],
    ['7', '1295'],
    ['2', '2401'],
  ])

  await page.getByRole('tab', { name: 'Hodinové sazby' }).click()
  await page.getByRole('button', { name: /^Smazat: 1 200,50 Kč/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Smazat' }).click()
  await page.getByRole('tab', { name: 'Docházka' }).click()
  // The old total returns, so pay follows the rates in force now and isn't fixed when a rate is
  // first applied.
  await row('Celkem').filter({ hasText: '1 665,00 Kč' }).waitFor()
})
