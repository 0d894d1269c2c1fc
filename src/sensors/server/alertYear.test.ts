import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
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
  jana = await server.person('jana@farma.cz')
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
