import type { Page } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import { ring, startMinistry } from '../src/eagri/testing/ministry.ts'
import { openPage, picture, startFarm } from './help/farm.ts'
import { openOnMap, withoutPictures } from './help/map.ts'

const ministry = await startMinistry()
afterAll(() => ministry.close())
// a farm that somebody founds is served for real
Object.assign(process.env, { REGISTERS: '', EAGRI_HOST: ministry.url })
const farm = await startFarm()

async function foundFarm(email: string): Promise<Page> {
  const page = await openPage(farm, { path: '/novy-ucet' })
  await withoutPictures(page, farm)
  await page.getByLabel('Jméno a příjmení').fill('Jan Novák')
  await page.getByLabel('E-mail').fill(email)
  await page.getByLabel('Telefon').fill('777 123 456')
  await page.locator('input[type=password]').fill('zelene-pole')
  await page.getByRole('button', { name: 'Založit účet' }).click()
  await page.getByText('Teď ne').click()
  return page
}

async function updateAgain(page: Page) {
  await page.goto('/muj-ucet?active=pf')
  await page.getByRole('button', { name: 'Aktualizovat', exact: true }).click()
  await page.getByRole('button', { name: 'Spustit aktualizaci' }).click()
}

test('a new farm gets its land with its own key, a refused block at the next try, and the next day what has changed', async () => {
  const page = await foundFarm('novak@statek.example')

  await page.getByRole('button', { name: 'Načíst pole z Portálu farmáře' }).click()
  const guide = page.getByRole('dialog', { name: 'Propojení s Portálem farmáře' })
  const next = guide.getByRole('button', { name: 'Další' })
  await guide.getByLabel('Uživatelské jméno').fill(ministry.account.username)
  await next.click()
  await guide.getByLabel('Klíč webových služeb').fill(ministry.account.key)
  await next.click()
  await guide.getByLabel('ID subjektu').fill('1000999001')
  const save = guide.getByRole('button', { name: 'Uložit a načíst pole' })
  await save.click()
  await guide.getByText('Toto ID subjektu k účtu nepatří').waitFor()
  await guide.getByLabel('ID subjektu').fill(ministry.account.subjectId)
  const [first, , third] = ministry.blocks
  third!.refused = 'Na bloku probíhá řízení'
  await save.click()
  await page.getByText('Máte 2 pole, 17,50 ha.').waitFor()
  await page.getByText('1 půdní blok se nepodařilo načíst').first().waitFor()
  await page.getByRole('link', { name: 'Záznam o aktualizaci' }).click()
  await page.getByText('registr odpověděl „Na bloku probíhá řízení“').waitFor()

  delete third!.refused
  await updateAgain(page)
  await page.getByText('Aktualizace je hotová.').first().waitFor()
  await page.goto('/mapa/')
  const window = await openOnMap(page, 'Pod lesem')
  await window.getByText('4,00 ha').first().waitFor()
  await picture(page, 'first-land')

  // the next day the first block is smaller, and the register has given it another id
  Object.assign(first!, { id: '9000000011', hectares: '5.00', outline: `POLYGON (${ring(0, 0, 200, 250)})` })
  await updateAgain(page)
  await page.getByText('Aktualizace je hotová.').first().waitFor()
  await page.goto('/mapa/')
  // it would be found twice if it had come as another one
  await (await openOnMap(page, 'Za humny')).getByText('5,00 ha').first().waitFor()

  // a block that the farm has no more leaves its field to the farmer, who is led to where he ends it
  ministry.blocks.pop()
  const half = (id: string, code: string, north: number) => ({
    ...first!,
    id,
    code,
    hectares: '2.50',
    outline: `POLYGON (${ring(0, north, 200, 125)})`,
  })
  ministry.blocks.splice(0, 1, half('9000000012', '1001/1', 0), half('9000000013', '1001/2', 125))
  // one that the register has not drawn yet is drawn by him
  ministry.blocks.push({ ...first!, id: '9000000014', code: '1009', outline: '' })
  await updateAgain(page)
  await page.getByText('Máte 3 pole, 20,50 ha.').waitFor()
  await picture(page, 'lost-block')
  // one that was only divided stays the field that it was, once he has confirmed its new block
  await page.getByRole('link', { name: 'Za humny (5,00 ha)' }).click()
  await page.getByRole('dialog').getByText('Horní Lhota 1001/1 660-1120').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Uložit' }).click()
  await page.getByText('Půdní blok byl uložen.').waitFor()
  // the other one waits where the update is told of
  await page.goto('/muj-ucet?active=pf')
  await page.getByRole('button', { name: 'Záznam o aktualizaci' }).click()
  await page.getByRole('link', { name: 'Pod lesem (4,00 ha)' }).waitFor()
  await page.getByRole('link', { name: 'Nakreslit na mapě' }).waitFor()
  await picture(page, 'log-lost')
  await updateAgain(page)
  await page.getByText('Máte 4 pole, 20,50 ha.').waitFor()
  await page.getByRole('link', { name: 'Pod lesem (4,00 ha)' }).click()
  await page.getByRole('dialog').getByLabel('Platí do').waitFor()
})

test('who has no land in any register begins with a field of his own, and draws it on the map', async () => {
  const page = await foundFarm('zahradnik@statek.example')
  await page.getByRole('button', { name: 'Zadat pole ručně' }).click()
  const form = page.getByRole('dialog', { name: 'Přidat pole' })
  await form.getByLabel('Název').fill('Horní louka')
  await form.getByRole('combobox', { name: 'Kultura' }).click()
  await page.getByRole('option', { name: 'Trvalá louka' }).click()
  await form.getByRole('button', { name: 'Nakreslit v mapě' }).click()
  const tools = page.getByRole('region', { name: 'Nové pole' })
  await tools.getByText('Trvalá louka').waitFor()
  expect(await tools.getByLabel('Název pole').inputValue()).toBe('Horní louka')
})
