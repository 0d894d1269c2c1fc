/*
 * Looks for the drives of the machines on the map, as a farmer with time and as somebody on a slow
 * line. Both tests start with the same search; the first goes on to the area, the replay and the
 * exported trip book, the second stops the search while it runs and checks that nothing more is
 * asked.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, startFarm } from './help/farm.ts'
import { openLine } from './help/line.ts'
import { readSheet } from './help/sheet.ts'

const farm = await startFarm()
/**
 * For what has to be worked out or played first: asked every 100 ms for up to 30 s.
 */
const patience = { timeout: 30_000, interval: 100 }
const TRACTOR = 'Zetor Forterra 135'

/** Asks where all machines have driven, and to see it on the map. */
async function search(page: Page, period: string): Promise<void> {
  await page.getByRole('button', { name: 'Jízdy', exact: true }).click()
  await page.getByRole('combobox', { name: 'Období' }).click()
  await page.getByRole('option', { name: period }).click()
  await page.getByLabel('Zobrazit trasy v mapě').check()
  await page.getByRole('button', { name: 'Hledat', exact: true }).click()
}

test("the farmer finds yesterday's work, sees its hectares, drives along it and takes the trip book away", async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/mapa' })
  await search(page, 'Včera')
  const work = page.locator('.tracks > tbody').filter({ hasText: TRACTOR }).filter({ hasText: 'Podmítka' })
  await work.first().getByRole('button', { name: TRACTOR }).click()

  await page.getByRole('tab', { name: 'Souhrn' }).click()
  const area = page.locator('.facts > div').filter({ hasText: 'Obdělaná plocha' }).locator('dd').first()
  // Any area with three decimals will do except zero: "12,345ha" passes and "0,000ha" does not, so
  // an area not yet worked out is waited for.
  await expect.poll(() => area.textContent(), patience).toMatch(/^(?!0,000)\d+,\d{3}ha$/)

  await page.getByRole('tab', { name: 'Záznam trasy' }).click()
  const told = page.getByText(/^Čas: /)
  const place = page.getByRole('slider', { name: 'Místo na trase' })
  const start = await told.textContent()
  await page.getByRole('button', { name: 'Přehrát' }).click()
  // The slider has to move by itself, which shows that the drive is being played.
  await expect.poll(async () => Number(await place.inputValue()), patience).toBeGreaterThan(5)
  expect(await told.textContent()).not.toBe(start)
  await page.getByRole('button', { name: 'Zastavit a vrátit na začátek' }).click()
  await expect.poll(() => told.textContent(), patience).toBe(start)

  await page.getByRole('button', { name: 'Kniha jízd' }).click()
  const saving = page.waitForEvent('download')
  await page.getByText('XLSX', { exact: true }).click()
  const [headings = [], ...rides] = readSheet(await (await saving).path())
  // Finds a column by its heading, so the order of columns in the sheet does not matter.
  const column = (name: string) => rides.map(ride => ride[headings.indexOf(name)])
  expect(column('Stroj')).toContain(TRACTOR)
  expect(column('Vzdálenost (km)').every(distance => Number(distance) > 0)).toBe(true)
})

test('a long search on a bad line shows how far it is, and can be stopped', async () => {
  const line = await openLine(farm)
  line.delayAnswer('Orvana_Machines_GetTrackByRange', 700)
  // whoever is quicker than the list of machines searches all of them
  line.delayAnswer('Orvana_Machines_GetList', 3000)
  const page = await openPage(line.farm, { as: 'farmer', path: '/mapa', width: 390 })
  await search(page, 'Posledních 7 dní')
  // Matches 1% to 99% only, so the search has begun and is not yet done when it is stopped.
  await page.getByText(/^[1-9]\d?%$/).waitFor()
  await page.getByRole('button', { name: 'Zrušit', exact: true }).click()
  await page.getByRole('button', { name: 'Filtry' }).click()
  await page.getByRole('button', { name: 'Hledat', exact: true }).waitFor()
  const asked = () => line.calls.get('Orvana_Machines_GetTrackByRange')
  const before = asked()
  await page.waitForTimeout(2000)
  // No further part of the track was asked for in those two seconds.
  expect(asked()).toBe(before)
  // what was typed is still there
  expect(await page.getByRole('combobox', { name: 'Období' }).inputValue()).toBe('Posledních 7 dní')
})
