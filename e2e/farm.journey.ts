/*
 * Checks in several browser pages at once that changes to fields spread to colleagues, stay hidden
 * from another farm, and outlast refusals, a killed server and a lost network. The tests share one
 * farm and run in order: the later ones look for "Horní louka", which the first adds and renames.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage, signIn, startFarm } from './help/farm.ts'
import { allFields } from './help/fields.ts'

const farm = await startFarm()

const row = (page: Page, name: string) => page.getByRole('row', { name })

/**
 * Needs the table of fields open, and returns once the new row is in it.
 */
async function addField(page: Page, name: string, size: string) {
  await page.getByRole('button', { name: 'Přidat pole' }).click()
  await page.getByLabel('Název').fill(name)
  await page.getByLabel('Výměra').fill(size)
  await page.keyboard.press('Enter')
  await row(page, name).waitFor()
}

/**
 * The name is typed without clearing the old one, so the click has to leave the old text selected.
 * It does not wait for the result, as a rename may also be refused; the caller checks.
 */
async function rename(page: Page, from: string, to: string) {
  await page.getByRole('button', { name: from }).click()
  await page.keyboard.type(to)
  await page.keyboard.press('Enter')
}

test('what one writes a colleague sees at once, and a stranger never', async () => {
  const farmer = await allFields(await openPage(farm, { as: 'farmer', path: '/pole/' }))
  const driver = await allFields(await openPage(farm, { as: 'driver', path: '/pole/', width: 390 }))
  const stranger = await openPage(farm, { path: '/novy-ucet' })
  await stranger.getByLabel('Jméno a příjmení').fill('Eva Malá')
  await stranger.getByLabel('E-mail').fill('eva@statek.example')
  await stranger.getByLabel('Telefon').fill('777 123 456')
  await stranger.locator('input[type=password]').fill('zelene-pole')
  await stranger.getByRole('button', { name: 'Založit účet' }).click()
  await stranger.getByRole('button', { name: 'Teď ne' }).click()
  // a farm may go on without fields, and is not asked again
  await stranger.getByRole('button', { name: 'Pokračovat bez polí' }).click()
  await stranger.getByRole('link', { name: 'Pole', exact: true }).click()
  await stranger.getByText('Zatím tu není žádné pole').waitFor()

  await addField(farmer, 'Nová louka', '3,5')
  await row(driver, 'Nová louka').waitFor()
  await rename(farmer, 'Nová louka', 'Horní louka')
  await row(driver, 'Horní louka').waitFor()
  // Counting does not wait, but the driver's table is already there, as the row above shows.
  expect(await driver.getByRole('button', { name: 'Přidat pole' }).count()).toBe(0)

  await stranger.getByRole('button', { name: 'Tabulka' }).click()
  await addField(stranger, 'Evino pole', '2')
  // The heading and the one field just added; a field from the other farm would make it three.
  expect(await stranger.getByRole('row').count()).toBe(2)
  expect(await row(farmer, 'Evino pole').count()).toBe(0)
})

test('a refused change disappears from the page that tried it, and what was typed stays', async () => {
  const page = await allFields(await openPage(farm, { as: 'farmer', path: '/pole/' }))
  const name = 'x'.repeat(300)
  await addField(page, 'Ke mlýnu', '1')
  await rename(page, 'Ke mlýnu', name)
  await page.getByRole('alert').waitFor()
  // The refused text stays in the box for correcting. Only Escape gives it up, and the old name
  // returns.
  expect(await page.getByRole('textbox', { name: 'Název' }).inputValue()).toBe(name)
  await page.keyboard.press('Escape')
  await row(page, 'Ke mlýnu').waitFor()
})

test('a lost server is told, the page stays, and all is caught up after it', async () => {
  const page = await allFields(await openPage(farm, { as: 'farmer', path: '/pole/' }))
  await row(page, 'Horní louka').waitFor()
  // SIGKILL cannot be caught, so the server gets no chance to close its connections in order.
  await farm.restart('SIGKILL')
  expect(await row(page, 'Horní louka').count()).toBe(1)
  const other = await openPage(farm)
  await signIn(other, farm, 'farmer', '/pole/')
  await allFields(other)
  await addField(other, 'Po výpadku', '1')
  // This page was not reloaded: it has to reconnect by itself and fetch what was written
  // meanwhile, hence the longer wait.
  await row(page, 'Po výpadku').waitFor({ timeout: 30_000 })
})

test('the program opens without a network, keeps its address and goes on when the network is back', async () => {
  const page = await allFields(await openPage({ ...farm, opensOffline: true }, { as: 'farmer', path: '/pole/' }))
  await row(page, 'Horní louka').waitFor()
  await page.evaluate(async () => {
    await navigator.serviceWorker.ready
    // Reloading offline needs a ready service worker and a filled cache, so this looks again in
    // each frame until a cache exists.
    while ((await caches.keys()).length === 0) await new Promise(requestAnimationFrame)
  })
  await page.context().setOffline(true)
  await page.reload()
  await page.getByText('Jste bez připojení').waitFor()
  expect(new URL(page.url()).pathname).toBe('/pole/')
  await page.context().setOffline(false)
  // Counted from zero, so this is the second row, the first below the heading.
  await page.getByRole('row').nth(1).waitFor({ timeout: 40_000 })
})
