import { afterAll, expect, test } from 'vitest'
import { addDays, dayOf } from '../src/core/data/dates.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { sentinelStandIn } from '../src/satellite/server/testing.ts'
import { openPage, startFarm } from './help/farm.ts'
import { withoutPictures } from './help/map.ts'

const days = [30, 20, 10].map(ago => dayOf(addDays(new Date(), -ago)))
const service = await sentinelStandIn(days, [])
afterAll(() => service.close())
// farms that somebody founds are served for real
Object.assign(process.env, { REGISTERS: '', SATELLITE_URL: service.url, SATELLITE_LOGIN_URL: `${service.url}/token` })
const farm = await startFarm()

const corners = [
  [15.6, 49.4],
  [15.61, 49.4],
  [15.61, 49.406],
  [15.6, 49.406],
  [15.6, 49.4],
]

test('a new farm enters its account, sees its field from above with the source, and is told when the month is used up', async () => {
  const page = await openPage(farm, { path: '/novy-ucet', width: 390 })
  await withoutPictures(page, farm)
  await page.getByLabel('Jméno a příjmení').fill('Eva Malá')
  await page.getByLabel('E-mail').fill('eva@statek.example')
  await page.getByLabel('Telefon').fill('777 123 456')
  await page.locator('input[type=password]').fill('zelene-pole')
  await page.getByRole('button', { name: 'Založit účet' }).click()
  await page.waitForURL(url => url.pathname !== '/novy-ucet')
  const client = await Client.connect(Number(new URL(farm.url).port))
  await client.signIn('eva@statek.example', 'zelene-pole')
  const field = { name: 'Žlab', polygon: { type: 'Polygon', coordinates: [corners] }, valid_from: new Date(2020, 0) }
  const fieldId = await client.call<string>('Orvana_Fields_CreateField', field)
  client.close()

  await page.goto(`/mapa?snimky=${fieldId}`)
  const pictures = page.getByRole('dialog', { name: 'Satelitní snímky' })
  await pictures.getByText('Snímky ze satelitu nejsou připojené').waitFor()
  await page.goto(`/pole/${fieldId}`)
  await page.getByText('Předpověď počasí není připojená').waitFor()

  await page.goto('/muj-ucet/nastaveni/integrace')
  await page.getByRole('checkbox', { name: 'Copernicus (Sentinel-2)' }).check()
  await page.getByLabel('ID klienta').fill(service.account.client_id)
  await page.getByLabel('Tajný klíč').fill('překlep')
  await page.getByRole('button', { name: 'Zapnout' }).click()
  await page.getByText('Copernicus váš účet odmítl').waitFor()
  await page.getByLabel('Tajný klíč').fill(service.account.password)
  await page.getByRole('button', { name: 'Zapnout' }).click()
  await page.getByText('Propojení bylo zapnuto.').waitFor()

  // of the days, three pictures of indices and one photograph
  service.left = 5
  await page.goto(`/mapa?snimky=${fieldId}`)
  await pictures.getByText(`Obsahuje upravená data Copernicus Sentinel ${days[2]!.slice(0, 4)}`).waitFor()
  await pictures.getByText('měsíční příděl vašeho účtu je nejspíš vyčerpaný').waitFor()
  expect(await pictures.locator('.pictures li').count()).toBe(3)
  service.left = Infinity

  await pictures.getByRole('button', { name: 'Zóny a aplikační mapa' }).click()
  await page.getByRole('button', { name: 'Nová mapa zón' }).click()
  await page.getByRole('dialog', { name: 'Nová mapa zón' }).getByRole('button', { name: 'Vytvořit' }).click()
  await page.getByText(/Zóny znají (89|90) % pole/).waitFor()
})
