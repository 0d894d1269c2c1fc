import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { SensorRecord } from '../data/measurements.ts'
import { Sensors } from '../data/sensors.ts'
import './index.ts'

const mails = vi.hoisted(() => [] as { subject: string }[])
vi.mock('../../platform/mail/server/mail.ts', async original => ({
  ...(await original<object>()),
  sendMail: (mail: { subject: string }) => Promise.resolve(void mails.push(mail)),
}))

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterAll(() => void vi.useRealTimers())

const SECOND = 1000
const HOUR = 3_600_000
const DAY = 24 * HOUR

interface Message {
  time: number
  channels: { channel: string; value: number }[]
}
/** Four messages a day; in this month summer time begins, and its last evening brings a frost and much rain. */
const month: Message[] = Array.from({ length: 31 * 4 }, (_, i) => {
  const isLast = i === 31 * 4 - 1
  const values = {
    temp1: isLast ? -3 : 8 + (i % 4) * 3 - (i % 7),
    hum1: 60 + (i % 11),
    rainVolume: isLast ? 6 : i % 5 ? 0 : 0.4,
    windSpeed: i % 13,
    windDir: (i % 8) * 45,
    pressure: 1000 + (i % 17),
    tempSoil1: 5 + (i % 3),
    humSoil1: 30 - (i % 9),
  }
  const time = new Date(2026, 2, 1 + Math.floor(i / 4), 1 + (i % 4) * 6, 30).getTime()
  return { time, channels: Object.entries(values).map(([channel, value]) => ({ channel, value })) }
})
const begin = month[0]!.time
const end = month.at(-1)!.time

interface Sending {
  at: number
  messages: Message[]
}
const atOnce = (messages: Message[], at = end): Sending[] => [{ at, messages }]
const eachAtEnd = (messages: Message[]) => messages.flatMap(message => atOnce([message]))
/** As it is measured, or told by another clock. */
const live = (ahead = (_: number) => 0): Sending[] =>
  month.map(({ time, channels }) => ({ at: time, messages: [{ time: time + ahead(time), channels }] }))
/** So many at once, when the last of them is measured. */
const inParts = (size: number): Sending[] =>
  Array.from({ length: Math.ceil(month.length / size) }, (_, i) => {
    const messages = month.slice(i * size, (i + 1) * size)
    return { at: messages.at(-1)!.time, messages }
  })
/** Modules of a station report some seconds after one another. */
const apart = ({ at, messages }: Sending): Sending[] =>
  messages.flatMap(({ time, channels }) =>
    channels.map((channel, i) => ({
      at: at + i * SECOND,
      messages: [{ time: time + i * SECOND, channels: [channel] }],
    })),
  )
const middle = begin + 15 * DAY

interface Way {
  sent: Sending[]
  asForm?: boolean
  /** When the farmer enters the station. */
  entered?: number
  restarted?: number
}
const ways: Record<string, Way> = {
  'all at once': { sent: atOnce(month) },
  'one by one at the end': { sent: eachAtEnd(month) },
  'in parts with pauses': { sent: inParts(17) },
  'the newest first': { sent: eachAtEnd(month.toReversed()) },
  twice: { sent: [...inParts(8), ...inParts(8)].toSorted((one, other) => one.at - other.at) },
  'with a clock that has lost its date for some days': {
    sent: live(time => (time > middle && time < middle + 3 * DAY ? 20 * HOUR : 0)),
  },
  'with a clock that was six hours ahead until somebody set it right': {
    sent: live(time => (time < middle ? 6 * HOUR : 0)),
  },
  'with a clock that tells local time as that of Greenwich': {
    sent: live(time => -new Date(time).getTimezoneOffset() * 60 * SECOND),
  },
  'after fourteen hours': {
    sent: month.map(message => ({ at: Math.min(end, message.time + 14 * HOUR), messages: [message] })),
  },
  'before and after the station was entered': { sent: live(), entered: middle },
  'through a restart': { sent: inParts(2), restarted: middle },
  'with its channels apart': { sent: live().flatMap(apart) },
  'as a form': { sent: live(), asForm: true },
}

async function figuresOf({ sent, asForm, entered = begin, restarted = Infinity }: Way) {
  mails.length = 0
  const folder = mkdtempSync(join(tmpdir(), 'arrival-'))
  vi.setSystemTime(begin - HOUR)
  let server = await testServer(folder)
  let jana: Client = await server.person('jana@farma.cz')
  const key = await jana.call<string>('Orvana_DeviceKeys_Get')
  let _id: string | undefined
  async function enter() {
    _id = await jana.call<string>('Orvana_Sensors_SubmitSensor', { name: 'Sad', address: 'meteo', type: 'meteo' })
    const alert = { sensor_id: _id, is_active: true, send_email: true }
    await jana.call('Orvana_Alerts_SubmitAlert', { ...alert, data_type: 'temp1', soft_min: 0 })
    await jana.call('Orvana_Alerts_SubmitAlert', { ...alert, data_type: 'rainVolume', soft_max: 5 })
  }
  async function restart() {
    await server.close()
    server = await testServer(folder)
    jana = await server.connect()
    await jana.signIn('jana@farma.cz', 'jaro-na-poli')
    restarted = Infinity
  }
  for (const { at, messages } of sent) {
    vi.setSystemTime(at)
    if (at >= restarted) await restart()
    if (!_id && at >= entered) await enter()
    const told = JSON.stringify(messages.map(message => ({ station: 'meteo', ...message })))
    const answer = await fetch(`http://127.0.0.1:${server.port}/api/measurements?key=${key}`, {
      method: 'POST',
      headers: { 'content-type': asForm ? 'application/x-www-form-urlencoded' : 'application/json' },
      body: asForm ? encodeURIComponent(told) : told,
    })
    expect(await answer.json()).toEqual({ taken: messages.length, refused: [] })
  }
  await vi.waitFor(() => expect(mails).toHaveLength(2), 10_000)
  const { address, sensors, last_data } = Sensors.findOne(_id)!
  const asked = { [address!]: [[new Date(begin - DAY), new Date(end + DAY)]] }
  const records = await jana.call<SensorRecord[]>('Orvana_MqttAggregated_GetDeltas', asked)
  await server.close()
  rmSync(folder, { recursive: true })
  return {
    channels: sensors!.toSorted(),
    now: { ...last_data!.data, windSpeed: last_data!.windSpeed },
    records: records.map(({ _id, addr, ...record }) => record),
    told: mails.map(({ subject }) => subject).toSorted(),
  }
}

let measured: Awaited<ReturnType<typeof figuresOf>>
beforeAll(async () => void (measured = await figuresOf({ sent: live() })))

test('a month that comes as it is measured has its sums and extremes', () => {
  const all = (name: string) => month.map(({ channels }) => channels.find(({ channel }) => channel === name)!.value)
  const temperatures = all('temp1')
  expect(measured.records.filter(({ agg_type }) => agg_type === 'monthly')).toMatchObject([
    {
      rain: {
        volumeMm: Number(
          all('rainVolume')
            .reduce((sum, mm) => sum + mm)
            .toFixed(2),
        ),
      },
      min_temp1: Math.min(...temperatures),
      max_temp1: Math.max(...temperatures),
    },
  ])
  expect(measured.records).toHaveLength(month.length + 31 + 1)
})

test.each(Object.entries(ways))('it is the same when it comes %s', async (_, way) => {
  expect(await figuresOf(way)).toEqual(measured)
})
