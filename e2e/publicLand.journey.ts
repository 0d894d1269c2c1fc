import { afterAll, test } from 'vitest'
import { startPublicLand } from '../src/eagri/testing/publicLand.ts'
import { openPage, picture, startFarm } from './help/farm.ts'

const register = await startPublicLand()
afterAll(register.close)
const farm = await startFarm('village', { REGISTERS: '', ...register.env })

test('a farmer without a key finds himself in his village, and takes his land; works he hands over as files', async () => {
  const page = await openPage(farm, { path: '/novy-ucet', width: 390 })
  await page.getByLabel('Jméno a příjmení').fill('Jan Novák')
  await page.getByLabel('E-mail').fill('novak@statek.example')
  await page.getByLabel('Telefon').fill('777 123 456')
  await page.locator('input[type=password]').fill('zelene-pole')
  await page.getByRole('button', { name: 'Založit účet' }).click()
  await page.getByText('Teď ne').click()
  await page.getByRole('button', { name: 'Načíst půdní bloky z veřejného LPIS' }).click()

  await page.getByPlaceholder('Katastrální území nebo jeho kód').fill('693936')
  await page.getByRole('button', { name: 'Novák & syn' }).click()
  await page.getByRole('button', { name: 'Načíst', exact: true }).click()
  await page.getByText('Importovány 3 půdní bloky').waitFor()
  await page.getByRole('link', { name: 'Zobrazit pole' }).click()
  await page.getByRole('link', { name: 'Jáma 02/1' }).click()
  await page.getByRole('tab', { name: 'Údaje z LPIS' }).click()
  await page.getByText('tyto registry nejsou připojené').waitFor()
  await picture(page, 'public-land')

  await page.goto('/evidence/')
  await page.getByRole('button', { name: 'Export na Portál farmáře' }).click()
  await page.getByText('Odesílání na Portál farmáře není připojené').waitFor()
  await page.getByRole('link', { name: 'Hnojiva na půdních blocích' }).last().click()
  await page.getByRole('heading', { name: 'Hnojiva na půdních blocích' }).waitFor()
})
