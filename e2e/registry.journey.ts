import { test } from 'vitest'
import { openPage, picture, startFarm } from './help/farm.ts'

const farm = await startFarm()

test('a new farm is welcomed, connects to the farmers’ portal, and finds its land and the log of the update', async () => {
  const page = await openPage(farm, { path: '/novy-ucet' })
  await page.getByLabel('Jméno a příjmení').fill('Eva Malá')
  await page.getByLabel('E-mail').fill('eva@statek.example')
  await page.getByLabel('Telefon').fill('777 123 456')
  await page.locator('input[type=password]').fill('zelene-pole')
  await page.getByRole('button', { name: 'Založit účet' }).click()
  await page.getByRole('button', { name: 'Teď ne' }).click()

  await page.getByRole('button', { name: 'Načíst pole z Portálu farmáře' }).click()
  const guide = page.getByRole('dialog', { name: 'Propojení s Portálem farmáře' })
  const next = guide.getByRole('button', { name: 'Další' })
  await guide.getByLabel('Uživatelské jméno').fill('eva')
  await next.click()
  await guide.getByLabel('Klíč webových služeb').fill('neplatny')
  await next.click()
  await guide.getByText('Portál farmáře klíč webových služeb odmítl').waitFor()
  await guide.getByLabel('Klíč webových služeb').fill('Kx7-spravny')
  await next.click()
  await guide.getByLabel('ID subjektu').fill('1000999')
  await guide.getByRole('button', { name: 'Uložit a načíst pole' }).click()

  await page.getByText('Aktualizace je hotová.').first().waitFor()
  await page.getByText('Přední díly, 930 660-1120 (15,16 ha)').waitFor()
  await picture(page, 'update-done')
  await page.getByRole('link', { name: 'Nakreslit na mapě' }).click()
  await page.getByRole('heading', { name: 'Nové pole', exact: true }).waitFor()
  await picture(page, 'draw-missing')
  await page.goto('/zaznamy/lpis')
  await page.getByText('Počet chyb: 1').waitFor()
  await page.getByRole('link', { name: 'Pole', exact: true }).click()
  await page.getByPlaceholder(/^Například U lesa/).fill('U Kapličky')
  await page.getByRole('link', { name: 'U Kapličky' }).waitFor()
})
