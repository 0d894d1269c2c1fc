import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../platform/data.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Alerts, OfflineAlerts } from '../data/alerts.ts'
import { type Sensor, Sensors } from '../data/sensors.ts'
import { watchSilence, watchValues } from './alerts.ts'
import './index.ts'
import { Raw } from './records.ts'

const mails = vi.hoisted(() => [] as { subject: string }[])
vi.mock('../../platform/mail/server/mail.ts', async original => ({
  ...(await original<object>()),
  sendMail: (mail: { subject: string }) => Promise.resolve(void mails.push(mail)),
}))

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  // a stranger's address gets no year of mails within a minute
  jana = await server.person('jana@farma.cz')
  Users.update(jana.userId, { $set: { 'emails.0.verified': true } })
})
afterAll(() => server.close())

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const begin = new Date(2025, 6, 1).getTime()
const station = (address: string): Sensor =>
  Sensors.findOne(Sensors.insert({ name: address, address, user_id: [jana.userId!] }))!

/** The same numbers in each run. */
function chance() {
  let state = 7
  return () => (state = (state * 16_807) % 2_147_483_647) / 2_147_483_647
}

test.each([15, 60, 120, 720, 1440])(
  'in a year of a device that reports every %d minutes only the silence of its dead battery is told',
  async period => {
    const { _id, address } = station(`every-${period}`)
    OfflineAlerts.insert({ sensor_id: _id, user_id: jana.userId, max_offline_mins: 60, is_active: true })
    mails.length = 0
    const next = chance()
    const death = begin + 200 * DAY
    let told = 0
    for (let time = begin; time < begin + 365 * DAY; time += period * MINUTE) {
      const isLost = next() < 0.01
      const isDead = time > death && time < death + 10 * DAY
      if (isLost || isDead) continue
      // every second message comes a little late
      const date = new Date(time + Math.round(next() * 3 * MINUTE))
      await watchSilence(new Date(date.getTime() - 1))
      if (mails.length > told) expect(time).toBeGreaterThan(death)
      told = mails.length
      void Raw.add(address!, date.getTime(), {})
      Sensors.direct.update(_id, { $set: { last_data: { _id: '', addr: address!, date } } })
    }
    expect(mails).toHaveLength(1)
    OfflineAlerts.remove({})
  },
  60_000,
)

test('a device that is told to report daily and not hourly is missed once or twice, until that is its habit', async () => {
  const { _id, address } = station('other-habit')
  OfflineAlerts.insert({ sensor_id: _id, user_id: jana.userId, max_offline_mins: 60, is_active: true })
  mails.length = 0
  const reports = [...Array.from({ length: 72 }, (_, i) => i), ...Array.from({ length: 30 }, (_, i) => 72 + 24 * i)]
  for (const [i, hours] of reports.entries()) {
    const date = new Date(begin + hours * HOUR + (i % 3) * MINUTE)
    await watchSilence(new Date(date.getTime() - 1))
    void Raw.add(address!, date.getTime(), {})
    Sensors.direct.update(_id, { $set: { last_data: { _id: '', addr: address!, date } } })
  }
  expect(mails.length).toBeLessThan(3)
  OfflineAlerts.remove({})
})

test('in a year of nights each frost is told once, however the temperature wobbles around its limit', async () => {
  const sensor = station('frost')
  Alerts.insert({
    sensor_id: sensor._id,
    user_id: jana.userId,
    data_type: 'temp1',
    soft_min: 2,
    is_active: true,
    send_email: true,
  })
  mails.length = 0
  const next = chance()
  // what the night falls to: a mild one, a hard frost, and one that stays around the limit
  const nights = [8, -4, 6, 2.1]
  for (let day = 0; day < 365; day++)
    for (let minutes = 0; minutes < 1440; minutes += 15) {
      const isNight = minutes < 6 * 60
      const temp1 = (isNight ? nights[day % 4]! : 9) + (next() - 0.5)
      await watchValues(sensor, { data: { temp1 } }, new Date(begin + day * DAY + minutes * MINUTE))
    }
  expect(mails).toHaveLength(182)
}, 60_000)

const repeat = (days: number, ...values: number[]) => Array.from({ length: days }, () => values).flat()

test.each([
  ['a soil that stays dry', 24, repeat(30, 15), 1],
  ['a soil around its limit', 24, repeat(15, 19.8, 20.3), 1],
  ['a soil that is watered and dries again', 24, [...repeat(5, 15), ...repeat(5, 35), ...repeat(5, 15)], 2],
  ['each of twenty cold nights', 12, repeat(20, 12, 28), 20],
])('a device that seldom reports tells of %s', async (name, hours, values, told) => {
  const sensor = station(name.replaceAll(' ', '-'))
  const limit = { sensor_id: sensor._id, user_id: jana.userId, data_type: 'hum1', soft_min: 20 }
  Alerts.insert({ ...limit, is_active: true, send_email: true })
  mails.length = 0
  for (const [i, hum1] of values.entries()) {
    // no device is punctual
    const date = new Date(begin + i * hours * HOUR + (i % 3) * MINUTE)
    void Raw.add(sensor.address!, +date, { data: { hum1 } })
    await watchValues(sensor, { data: { hum1 } }, date)
  }
  expect(mails).toHaveLength(told)
})
