/*
 * Reads rainfall and downloads measurements on a narrow screen, then renames a sensor on a wide
 * one. The download is made to fail once before it is let through, so both outcomes are seen with
 * the same button.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'

const farm = await startFarm()

test('a farmer looks up the rain of a month on his phone, and takes the measurements home', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/senzory/', width: 390 })
  await page.getByRole('tab', { name: 'Za humny' }).click()
  await page.getByRole('button', { name: 'Srážky', exact: true }).first().click()
  const rain = page.getByRole('dialog', { name: 'Přehled srážek: Za humny' })
  const months = rain.getByRole('button', { name: /\d\d [\d,]+mm$/ })
  await expect.poll(() => months.count()).toBe(12)
  await months.nth(1).click()
  // Every month has a 28th, so this holds whichever month the second button stands for.
  await rain.getByText('28.', { exact: true }).waitFor()

  await rain.getByRole('combobox', { name: 'Období' }).click()
  await page.getByRole('option', { name: '2018' }).click()
  await rain.getByText('V tomto období senzor srážky neměřil.').waitFor()
  await rain.getByRole('button', { name: 'Zavřít' }).click()

  const download = page.getByRole('button', { name: 'Stáhnout data' }).first()
  // Only one request is aborted; the second click below gets through.
  await page.route('**/export/aggregation/**', route => route.abort(), { times: 1 })
  await download.click()
  await page.getByText('Soubor se nepodařilo').waitFor()
  farm.complaints.splice(0)
  // The wait is set up before the click, or a quick download could be missed.
  const [file] = await Promise.all([page.waitForEvent('download'), download.click()])
  expect(file.suggestedFilename()).toBe('sensor.csv')
  // The file opens with a byte order mark, separates by semicolons, ends lines with CRLF, and its
  // first row is at midnight.
  expect(await readFile(await file.path(), 'utf8')).toMatch(
    /^\ufeffDatum;Teplota vzduchu \(°C\);.*\r\n\d\d\.\d\d\.\d{4} 00:00;/,
  )
})

test('a sensor gets another name', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/senzory/' })
  await page.getByRole('tab', { name: 'Pod lesem' }).click()
  await page.getByRole('button', { name: 'Přejmenovat senzor' }).click()
  await page.getByLabel('Název senzoru').fill('U studánky')
  await page.getByRole('button', { name: 'Uložit' }).click()
  await page.getByRole('heading', { name: 'U studánky' }).waitFor()
})
