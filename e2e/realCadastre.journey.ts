import type { Page } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import { account, cadastreStandIn } from '../src/cadastre/testing/standIn.ts'
import { openPage, startFarm } from './help/farm.ts'
import { withoutPictures } from './help/map.ts'

const office = await cadastreStandIn()
afterAll(() => office.close())
const farm = await startFarm('village', {
  REGISTERS: '',
  ...office.env,
  // nobody has fetched the list of areas yet, so they are named by their codes
  CADASTRE_LIST_URL: office.env.CADASTRE_MAP_URL,
})

const dialog = (page: Page) => page.getByRole('dialog').last()

/** A farm that somebody founds himself, which no sample answers. */
async function found(email: string): Promise<Page> {
  const page = await openPage(farm, { path: '/novy-ucet' })
  await withoutPictures(page, farm)
  await page.getByLabel('Jméno a příjmení').fill('Eva Malá')
  await page.getByLabel('E-mail').fill(email)
  await page.getByLabel('Telefon').fill('777 123 456')
  await page.locator('input[type=password]').fill('zelene-pole')
  await page.getByRole('button', { name: 'Založit účet' }).click()
  await page.waitForURL(url => url.pathname !== '/novy-ucet')
  return page
}

async function enterAccount(page: Page, password: string) {
  await page.goto('/muj-ucet')
  await page.getByRole('button', { name: 'Katastr nemovitostí' }).click()
  const section = page.locator('section').filter({ hasText: 'Přihlašovací údaje do katastru' }).last()
  await section.getByLabel('Uživatelské jméno').fill(account.username)
  await section.getByLabel('Heslo').fill(password)
  await section.getByRole('button', { name: 'Uložit' }).click()
  await page.getByText('Uloženo').first().waitFor()
}

async function orderSheet(page: Page, number: string) {
  await page.goto('/cuzk/parcely')
  await page.getByRole('button', { name: 'Stáhnout LV' }).click()
  await dialog(page).getByLabel('Katastrální území').fill('693936')
  await page.getByRole('option', { name: /693936/ }).click()
  await dialog(page).getByLabel('Číslo LV').fill(number)
  await dialog(page).getByRole('button', { name: 'Objednat' }).click()
}
const request = (page: Page, sheet: string) =>
  page.getByRole('row').filter({ hasText: new RegExp(`List vlastnictví ${sheet}, `) })

test('a missing account, a wrong password and a stopped office each say what to do', async () => {
  const page = await found('eva@statek.example')
  await page.goto('/cuzk/parcely')
  await page.getByText('Zatím nemáte žádná pole').waitFor()
  await orderSheet(page, '78')
  await request(page, '78')
    .getByText(/^Otevřete Můj účet a v části Katastr nemovitostí vyplňte/)
    .waitFor()
  await enterAccount(page, 'jiné')
  await orderSheet(page, '79')
  await request(page, '79')
    .getByText(/^Katastr odmítl jméno „FARMA“ nebo jeho heslo\. Opravte je/)
    .waitFor()
  await enterAccount(page, account.password)
  office.stop(true)
  await orderSheet(page, '80')
  await request(page, '80').getByText('Katastr neodpovídá, zkoušíme to dál.').waitFor()
  office.stop(false)
  expect(office.charged).toEqual([])
})

/** Points of the map in the colour of leased parcels, and in that of all others. */
const colours = (page: Page) =>
  page.locator('#map canvas').evaluate((canvas: HTMLCanvasElement) => {
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
    const count = { leased: 0, others: 0 }
    for (let i = 0; i < data.length; i += 4) {
      const [red = 0, green = 0, blue = 0, opacity = 0] = data.subarray(i, i + 4)
      if (opacity < 100) continue
      if (green > 150 && red < 120 && blue < 120) count.leased++
      else if (red === green && green === blue && red < 240) count.others++
    }
    return count
  })

test('a sheet is charged once though its answer is lost, its owner gets a lease, and the map shows which land that is', async () => {
  const page = await found('jana@statek.example')
  await enterAccount(page, account.password)
  await orderSheet(page, '81')
  await request(page, '81').getByRole('button', { name: 'Schválit' }).click({ timeout: 60_000 })
  await dialog(page).getByText('Cena za sestavu je 100').waitFor()
  office.loseAnswer('VratSestavu')
  const code = await dialog(page).locator('strong').innerText()
  await dialog(page).getByRole('textbox').fill(code)
  await dialog(page).getByRole('button', { name: 'Schválit' }).click()
  await request(page, '81').getByText('Katastr neodpovídá, zkoušíme to dál.').waitFor()
  await farm.restart('SIGKILL')
  await request(page, '81').getByText('Vyřízeno').waitFor({ timeout: 60_000 })
  expect(office.charged).toEqual([100])

  await page.goto('/pachtovni-smlouvy')
  await page.getByRole('button', { name: 'Přidat smlouvu' }).click()
  await page.getByRole('button', { name: 'Doplnit z listu vlastnictví' }).click()
  await page.getByLabel('Číslo LV').fill('81')
  await dialog(page).getByRole('button', { name: 'Karel Smyšlený' }).click()
  await expect.poll(() => page.getByLabel('Jméno a příjmení').inputValue()).toBe('Karel Smyšlený')
  await page.getByRole('button', { name: 'Uložit', exact: true }).click()
  await page.waitForURL(/pachtovni-smlouvy$/)

  await page.goto('/mapa')
  await page.getByRole('button', { name: 'Katastr nemovitostí', exact: true }).click()
  const panel = page.getByRole('dialog', { name: 'Katastr nemovitostí' })
  await panel.getByRole('button', { name: 'Parcely ze smlouvy' }).click()
  await dialog(page).locator('.entry-open').first().click()
  await panel.getByText('Ukázat na mapě (4 z 4)').waitFor()
  await expect.poll(async () => (await colours(page)).leased).toBeGreaterThan(1000)
  expect((await colours(page)).others).toBe(0)
  await panel.getByRole('button', { name: 'Zavřít' }).click()
  await page.getByRole('button', { name: 'Vrstvy', exact: true }).click()
  office.holdMap(true)
  await page.getByLabel('Parcely z katastru').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Zavřít' }).click()
  // what is here already doesn't wait for the rest
  await page.getByText('Další parcely se z katastru teprve načítají').waitFor()
  expect((await colours(page)).leased).toBeGreaterThan(1000)
  office.holdMap(false)
  await expect.poll(async () => (await colours(page)).others).toBeGreaterThan(1000)
  expect((await colours(page)).leased).toBeGreaterThan(1000)
  await page.getByRole('link', { name: 'Parcely © ČÚZK' }).waitFor()
})
