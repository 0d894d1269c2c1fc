/*
 * Plays the devices of a farm, a phone in a tractor and a weather station, by sending reports to
 * the addresses that the forms show, and follows them to the map, the activities, the book of
 * drives and the text messages. A small local HTTP server stands in for the message gateway and
 * gathers the texts, which both tests read. It has to listen before the farm starts, because its
 * port is part of the farm's settings. The farmer's phone number is set before the tests, as the
 * warnings go there.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Polygon } from 'geojson'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Activity } from '../src/activities/data/activities.ts'
import { fieldWay, placeAt, road } from '../src/machines/server/simulator/ways.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { openPage, people, startFarm } from './help/farm.ts'
import { fieldsOf, withoutPictures } from './help/map.ts'

/** The gateway that carries text messages. */
const texts: string[] = []
/**
 * Joins the body from its chunks, keeps the text of the message and answers 201, as for a message
 * taken over.
 */
const gateway = createServer((request, response) => {
  let body = ''
  request.on('data', (chunk: Buffer) => (body += chunk.toString()))
  request.on('end', () => {
    texts.push((JSON.parse(body) as { text: string }).text)
    response.writeHead(201).end()
  })
})
// Port 0 lets the system pick a free one; it is known only after listening has begun.
await new Promise<void>(done => gateway.listen(0, '127.0.0.1', done))
afterAll(() => gateway.close())
const farm = await startFarm('village', { SMS_URL: `http://127.0.0.1:${(gateway.address() as AddressInfo).port}/` })

const [SECOND, MINUTE] = [1000, 60_000]
const TRACTOR = 'Zetor 25 A'
let farmer: Client
beforeAll(async () => {
  farmer = await Client.connect(Number(new URL(farm.url).port))
  await farmer.signIn(people.farmer, farm.password)
  await farmer.call('Orvana_User_UpdateMe', { 'profile.phone': '603 123 456' })
})
afterAll(() => farmer.close())

/** What the form says that the device is to be given. */
async function addressIn(page: Page): Promise<string> {
  // The first such field of the open dialog holds the address, so a dialog must be open when this
  // is called.
  const shown = page.getByRole('dialog').locator('textarea.copy-area').first()
  return shown.inputValue()
}

test('a phone in a tractor: its place moves on the map, its work is proposed, its drive is in the book, and a theft is told', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/stroje/' })
  await page.getByRole('button', { name: 'Přidat stroj' }).click()
  await page.getByLabel('Název').fill(TRACTOR)
  await page.getByLabel('Orvana GPS ID').fill('48241179')
  await page.getByText('48241179 se ještě neozvala').waitFor()
  const address = await addressIn(page)

  /** As the app writes it, speeds in knots. */
  async function report(time: number, [lng = 0, lat = 0]: readonly number[], kmh: number): Promise<void> {
    // Places are kept as [longitude, latitude], the order of GeoJSON, and are named here one by
    // one. A knot is 1.852 km/h, so 30 km/h is sent as 16.20.
    const place = `lat=${lat.toFixed(6)}&lon=${lng.toFixed(6)}&speed=${(kmh / 1.852).toFixed(2)}`
    const rest = 'bearing=80.0&altitude=512.0&accuracy=4.3&batt=81.0'
    const answer = await fetch(`${address}&id=48241179&timestamp=${Math.round(time / SECOND)}&${place}&${rest}`)
    expect(answer.status).toBe(200)
  }

  // it was out of reach all morning, and sends what it has kept
  const [field] = (await fieldsOf(farm, 'farmer')).filter(({ size = 0 }) => size > 8).sort((a, b) => a.size! - b.size!)
  // The field chosen above is the smallest one with a size over 8, which keeps the way short.
  const work = fieldWay(field!.polygon as Polygon, 24)
  const end = work.points.at(-1)!
  const yard = [end[0]! + 0.03, end[1]! + 0.01]
  const home = road(end, yard)
  const now = Math.floor(Date.now() / SECOND) * SECOND
  // Milliseconds for a way at a given speed: 250 m at 9 km/h is 250 / 9 × 3.6 = 100 s, so 100 000.
  const driven = (metres: number, kmh: number) => (metres / kmh) * 3.6 * SECOND
  // Work lasts half an hour at most, which at 9 km/h is 4.5 km; of a longer way only that much is
  // driven.
  const [ride, stay] = [driven(home.length, 30), Math.min(30 * MINUTE, driven(work.length, 9))]
  const arrived = now - 25 * MINUTE
  const left = arrived - ride
  const backlog: [number, number[], number][] = []
  // 2.5 metres a second is 9 km/h, so reports ten seconds apart lie 25 m from each other. The
  // moment of leaving is left out, since the ride home begins with it.
  for (let time = left - stay; time < left; time += 10 * SECOND)
    backlog.push([time, placeAt(work, ((time - left + stay) / SECOND) * 2.5), 9])
  for (let time = left; time <= arrived; time += 10 * SECOND)
    backlog.push([time, placeAt(home, ((time - left) / SECOND) * (30 / 3.6)), 30])
  // Forty at a time, so the server gets them quickly but not all at once. Within a batch they may
  // arrive out of order; their own times tell the order.
  for (let i = 0; i < backlog.length; i += 40)
    await Promise.all(backlog.slice(i, i + 40).map(([time, place, kmh]) => report(time, place, kmh)))

  await page.getByText(/48241179 se ozvala/).waitFor()
  await page.getByRole('button', { name: 'Uložit stroj' }).click()
  await page.getByRole('heading', { name: TRACTOR }).waitFor({ state: 'attached' })
  // The id is the first run of 24 word characters in the address, which is there only after the
  // machine is saved.
  const machine_id = /\w{24}/.exec(page.url())![0]

  // from now on nobody is to move it
  const guard = {
    active: true,
    items: [{ from: '00:00', to: '23:59', days: [0, 1, 2, 3, 4, 5, 6], created: new Date() }],
  }
  // The guard covers the whole day on all seven days, so the test does not depend on when it runs.
  // It is set after the kept reports are sent, and the drive home comes before it.
  await farmer.call('Kelmora_Machines_SubmitMachine', { _id: machine_id, name: TRACTOR, guard })
  // A report of standing in the yard gives the place from which the machine is later moved.
  await report(Date.now(), yard, 0)

  await page.goto('/mapa')
  await withoutPictures(page, farm)
  await page.getByRole('button', { name: 'Stroje', exact: true }).click()
  await page.getByRole('searchbox', { name: 'Hledat stroj' }).fill(TRACTOR)
  const tractor = page.getByRole('article').filter({ hasText: TRACTOR })
  await tractor.getByText(/^\s*online/).waitFor()
  await tractor.getByRole('button', { name: TRACTOR }).click()
  const placeOnMap = () => page.getByRole('link', { name: /Navigovat/ }).getAttribute('href')
  const before = await placeOnMap()

  // somebody drives it away
  let metres = 0
  const away = road(yard, end)
  // Each call goes 20 m further, two seconds' worth at 36 km/h. Both polls below share the count,
  // so the second carries on where the first stopped.
  const drive = () => report(Date.now(), placeAt(away, (metres += 20)), 36)
  await expect
    .poll(async () => {
      await drive()
      return placeOnMap()
    })
    .not.toBe(before)
  const thefts = () => texts.filter(text => text.includes(TRACTOR))
  // The warning needs fresh reports, so each try sends one before it counts the texts.
  await expect
    .poll(
      async () => {
        await drive()
        return thefts().length
      },
      { timeout: 4 * MINUTE, interval: SECOND },
    )
    .toBe(1)

  const asked = { activityConfirmed: 'activity.filter.not_confirmed' }
  await expect
    .poll(async () => {
      const found = await farmer.call<Activity[]>('Kelmora_Activities_Filter', asked)
      return found.filter(activity => activity.machine_id === machine_id && activity.closed).length
    })
    .toBe(1)
  // The span has a minute to spare at both ends of the ride home; the work on the field lies
  // mostly before it. The first row is not counted.
  const book = await farmer.call<string[][]>(
    'Orvana_Machines_DownloadTracks',
    [machine_id],
    new Date(left - MINUTE),
    new Date(arrived + MINUTE),
  )
  expect(book.slice(1).filter(row => row.includes(TRACTOR)).length).toBeGreaterThan(0)
  // Counted again at the end, so that a second text sent in the meantime fails the test.
  expect(thefts()).toHaveLength(1)
})

test('a weather station of the farm’s own: a frost reaches the farmer’s phone once', async () => {
  const page = await openPage(farm, { as: 'farmer', path: '/senzory/' })
  await page.getByRole('button', { name: 'Připojit meteostanici' }).click()
  await page.getByLabel('Jméno').fill('Sad u řeky')
  await page.getByLabel('ID stanice').fill('sad-1')
  const address = await addressIn(page)
  await page.getByRole('button', { name: 'Uložit stanici' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  // Takes a value and its age in seconds. The ages fall from 50 to 10 over the test, so
  // measurements come in the order of their times.
  const measure = async (value: number, ago: number) => {
    const time = new Date(Date.now() - ago * SECOND).toISOString()
    const channels = [
      { channel: 'temp1', value, unit: '°C' },
      { channel: 'hum1', value: 92, unit: '%' },
    ]
    const answer = await fetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ station: 'sad-1', time, channels }),
    })
    // Two channels of one time count as one measurement taken.
    expect(await answer.json()).toEqual({ taken: 1, refused: [] })
  }
  await measure(4.5, 50)

  await page.goto('/senzory2/')
  const card = page.locator('.v-card').filter({ has: page.getByRole('heading', { name: 'Sad u řeky', exact: true }) })
  const bell = card.getByRole('button', { name: 'Nastavit upozornění: Teplota vzduchu' })
  const dialog = page.getByRole('dialog')
  await bell.click()
  await dialog.getByRole('button', { name: /^Hlídat mráz/ }).click()
  await dialog.waitFor({ state: 'detached' })
  // Watching for frost is switched on first and the text message added on a second visit. The
  // first dialog must be gone, or the next steps could land in it.
  await bell.click()
  await dialog.getByLabel('Poslat SMS na 603 123 456').check()
  await dialog.getByRole('button', { name: 'Uložit' }).click()
  await dialog.waitFor({ state: 'detached' })

  // The message comes without diacritics, so the name is sought as "Sad u reky" and the
  // temperature as "-3 C".
  const frosts = () => texts.filter(text => text.includes('Sad u reky'))
  await measure(-3, 40)
  await expect.poll(() => frosts().length).toBe(1)
  expect(frosts()[0]).toMatch(/Teplota vzduchu -3 C/)
  for (const ago of [30, 20, 10]) await measure(-3 - ago / 100, ago)
  // The loop sends −3.3, −3.2 and −3.1 in turn. Once the last is on the card all three have been
  // taken in, and the count below is worth reading. The minus may be either character.
  await card.getByText('−3,1').or(card.getByText('-3,1')).first().waitFor()
  expect(frosts()).toHaveLength(1)
})
