import { expect, test } from 'vitest'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, picture, startFarm } from './help/farm.ts'

const farm = await startFarm()

test('the first works of a new farm name what there is one of, and put no harvest among fertilizers', async () => {
  const page = await openPage(farm, { path: '/novy-ucet', width: 390 })
  const [email, password] = ['novak@statek.example', 'zelene-pole']
  await page.getByLabel('Jméno a příjmení').fill('Jan Novák')
  await page.getByLabel('E-mail').fill(email)
  await page.getByLabel('Telefon').fill('777 123 456')
  await page.locator('input[type=password]').fill(password)
  await page.getByRole('button', { name: 'Založit účet' }).click()
  await page.getByText('Teď ne').click()

  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn(email, password)
  const keep = async (store: string, card: object) => {
    const theme = { color: '#FFFFFF', dark: false }
    const store_id = await client.call('Orvana_Stores_SubmitStore', { name: store, theme })
    await client.call('Orvana_StoreItems_SubmitStoreItem', { store_id, ...card })
  }
  await keep('Hnojiva', { name: 'Močovina', type: 'fertilizer', unit: 't' })
  await keep('Krmiva', { name: 'Šrot', type: 'feeds', unit: 't' })
  await keep('Nádrž', { name: 'Nafta', type: 'fuel', fuel: 'diesel', unit: 'l' })
  await client.call('Kelmora_Machines_SubmitMachine', { name: 'Zetor' })
  client.close()

  await page.goto('/aktivity/nova/tilling?view=form')
  const value = (name: string) => page.getByRole('combobox', { name }).inputValue()
  const chosen = (name: string) => page.locator('.v-select').filter({ hasText: name })
  await expect.poll(() => value('Stroj')).toBe('Zetor')
  await expect.poll(() => value('Řidič')).toBe('Jan Novák')
  await page.getByLabel('Spotřeba nafty').fill('12')
  await chosen('Nafta ze skladu').getByText('Nádrž / Nafta').waitFor()
  await picture(page, 'first-work')
  // a plan is given to people of its own
  await page.getByLabel('Teprve se bude dělat').click()
  await expect.poll(() => value('Řidič')).toBe('')

  await page.goto('/aktivity/nova/harvesting?view=form')
  await page.getByLabel('Výnos').fill('3,5')
  await expect.poll(() => value('Řidič')).toBe('Jan Novák')
  expect(await value('Stroj')).toBe('')
  expect(await chosen('Do skladu').innerText()).not.toContain('Nové zboží')
  await page.getByRole('combobox', { name: 'Do skladu' }).click()
  await page.getByRole('option', { name: 'Nové zboží ve skladu' }).click()
  // grain goes into no diesel tank
  await page.getByRole('combobox', { name: 'Karta vznikne ve skladu' }).click()
  // the options of the choice before it are still leaving
  await expect.poll(async () => (await page.getByRole('option').allInnerTexts()).sort()).toEqual(['Hnojiva', 'Krmiva'])
  await page.getByRole('option', { name: 'Krmiva' }).click()
  await chosen('Karta vznikne ve skladu').getByText('Krmiva').waitFor()
  await picture(page, 'first-harvest')
})
