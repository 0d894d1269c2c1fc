/*
 * Drives a browser against one farm, started once and shared by the three tests, to show how
 * alerts of sensors are set and who may set them. The first test saves limits, reloads and reads
 * them back, so it covers storage as well as the form. The second places a sensor by clicking into
 * the map. The third first changes a role over a direct client connection and then looks at the
 * same dialog with lesser rights.
 */
import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { emptyPage, openPage, people, signIn, startFarm } from './help/farm.ts'
import { withoutPictures } from './help/map.ts'

const farm = await startFarm()

test('a farmer is warned of frost and of a silent sensor', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/senzory2/' })
  const card = page.locator('.v-card').filter({ has: page.getByRole('heading', { name: 'Pod lesem', exact: true }) })
  const bell = card.getByRole('button', { name: 'Nastavit upozornění: Teplota vzduchu' })
  const dialog = page.getByRole('dialog')
  const save = dialog.getByRole('button', { name: 'Uložit' })

  await bell.click()
  await dialog.getByRole('button', { name: /^Hlídat mráz/ }).click()
  // The same locator serves whichever dialog is open, so the old one has to be gone before the
  // next is opened and read.
  await dialog.waitFor({ state: 'detached' })
  await bell.click()
  await expect.poll(() => dialog.getByLabel('Upozornění je zapnuté').isChecked()).toBe(true)
  await dialog.getByText('Poslat e-mail na farmar@orvana.example').waitFor()

  // 5 is refused because this limit has to be lower than the ones above it; -1,5, written with a
  // decimal comma, is accepted below.
  await dialog.getByLabel('Kritické minimum').fill('5')
  await save.click()
  await dialog.getByText('Tato mez musí být nižší než ty nad ní.').waitFor()
  await dialog.getByLabel('Kritické minimum').fill('-1,5')
  await dialog.getByLabel('Kritické maximum').fill('')
  await save.click()
  await dialog.waitFor({ state: 'detached' })

  const silence = card.getByRole('button', { name: /^Upozornění na výpadek senzoru/ })
  await silence.click()
  // The label follows the state: it reads vypnuté while the alert is off and zapnuté once it is
  // on, so this locator finds the box only before it is checked.
  await dialog.getByLabel('Upozornění je vypnuté').check()
  // One minute under the bound: 19 is refused, 20 would be the least allowed.
  await dialog.getByLabel('Nejdelší doba bez dat').fill('19')
  await save.click()
  await dialog.getByText('Zadejte prosím alespoň 20 minut.').waitFor()
  await dialog.getByLabel('Nejdelší doba bez dat').fill('90')
  await save.click()
  await dialog.waitFor({ state: 'detached' })

  await page.reload()
  await bell.click()
  // Polled because the field may be filled after the dialog opens. Once it holds the saved value,
  // a single read of the emptied maximum is enough.
  await expect.poll(() => dialog.getByLabel('Kritické minimum').inputValue()).toBe('-1,5')
  expect(await dialog.getByLabel('Kritické maximum').inputValue()).toBe('')
  await page.keyboard.press('Escape')
  await silence.click()
  await expect.poll(() => dialog.getByLabel('Nejdelší doba bez dat').inputValue()).toBe('90')
})

test('a sensor without a place gets one by a click into the map', async () => {
  const page = await emptyPage(farm, { width: 390 })
  await withoutPictures(page, farm)
  await signIn(page, farm, 'farmer', '/mapa')
  await page.getByRole('button', { name: 'Senzory', exact: true }).click()
  await page.getByRole('button', { name: 'Umístit senzor do mapy' }).click()
  await page.getByText('Klikněte do mapy na místo, kde stojí Sklad obilí').waitFor()
  // The box is null when the map is not visible. A map 390 wide and 600 high at 0, 100 would be
  // clicked at 195, 580.
  const { x, y, width, height } = (await page.locator('#map').boundingBox())!
  // clear of what lies on the map
  await page.mouse.click(x + width / 2, y + height * 0.8)
  await page.getByText('Všechny senzory jsou umístěné.').waitFor()
  await page.getByRole('button', { name: 'Zavřít' }).click()

  // it stands where it was put, and opens what it says
  await page.getByTitle('Sklad obilí', { exact: true }).locator('img').click()
  const sensor = page.getByRole('article').filter({ hasText: 'Sklad obilí' })
  await sensor.getByRole('link', { name: 'Otevřít v přehledu' }).waitFor()
  expect(await page.getByRole('button', { name: /^Umístit/ }).count()).toBe(0)
})

test('whoever may only see alerts opens them and changes nothing', async () => {
  // The farmer's client makes the call; the storekeeper's is needed only for its userId.
  const [farmer, storekeeper] = await Promise.all(
    [people.farmer, people.storekeeper].map(async email => {
      const client = await Client.connect(Number(new URL(farm.url).port))
      await client.signIn(email, farm.password)
      return client
    }),
  )
  const granted = ['sensors.view', 'sensors_alerts.view']
  // Awaited before the page opens, so that the storekeeper signs in with the new rights already
  // granted.
  await farmer!.call('Orvana_Roles_ChangeRoles', { userId: storekeeper!.userId, granted, taken: [] })
  farmer!.close()
  storekeeper!.close()

  const page = await openPage(farm, { as: 'storekeeper', path: '/senzory2/', width: 390 })
  await page.getByRole('button', { name: 'Nastavit upozornění: Teplota vzduchu' }).first().click()
  const dialog = page.getByRole('dialog')
  await dialog.getByText('Nemáte právo upravovat').waitFor()
  expect(await dialog.getByLabel('Upozornění je vypnuté').isDisabled()).toBe(true)
  // The texts are read at once without waiting, which is sound only after the notice above has
  // appeared.
  expect(await dialog.getByRole('button').allInnerTexts()).toEqual(['Zavřít'])
})
