import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { publicSettings } from '../../platform/data.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { SensorRecord } from '../data/measurements.ts'
import { PredictionsAggregated } from '../data/predictions.ts'
import { Sensors } from '../data/sensors.ts'
import type { PublicWidget, WidgetRecord } from '../data/widget.ts'
import './index.ts'
import { receive } from './receive.ts'

const mails = vi.hoisted(() => [] as { to: unknown; replyTo: string; text: string }[])
vi.mock('../../platform/mail/server/mail.ts', async original => ({
  ...(await original<object>()),
  sendMail: async (mail: (typeof mails)[number]) => void mails.push(mail),
}))

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let widget: WidgetRecord

beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const sensor_id = Sensors.insert({
    name: 'Za humny',
    address: 'AB1',
    type: 'meteo2',
    sensors: ['temp1'],
    user_id: [jana.userId!],
  })
  const gws = [{ lat: 50.1, lon: 15.2, rssi: -90, snr: 7 }]
  await receive({ address: 'AB1', date: new Date(), data: { temp1: 10 }, orig: { gws } })
  widget = await jana.call<WidgetRecord>('Orvana_Widget_GetSettings', { sensor_id })
})
afterAll(() => server.close())

const save = (change: Partial<WidgetRecord>) => jana.call('Orvana_Widget_Save', (widget = { ...widget, ...change }))
const read = async (who: Client) => {
  const _id = { _id: widget._id }
  const shown = await who.call<PublicWidget>('Orvana_Widget_GetSettingsById', _id)
  const records = await who.call<SensorRecord[]>('Orvana_WidgetApi_GetSensorDataByWidgetId', _id)
  return { shown, records }
}

test('its owner looks at a widget before others do, and nobody learns where the station stands', async () => {
  const visitor = await server.connect()
  await save({ show_table: true, agg_type: 'all' })
  expect((await read(visitor)).shown).toEqual({ _id: widget._id, active: false })
  expect(await read(jana)).toMatchObject({ shown: { active: false, sensor: { name: 'Za humny' } }, records: [{}] })

  await save({ active: true })
  const seen = await read(visitor)
  expect([seen.shown.sensor?.last_data?.data?.temp1, seen.records.length]).toEqual([10, 1])
  expect(JSON.stringify(seen)).not.toContain('gws')

  await save({ show_actual_values: false, show_table: false })
  const { shown, records } = await read(visitor)
  expect([shown.sensor?.last_data, records]).toEqual([undefined, []])
})

test('predictions leave the page of a visitor when their owner hides them or has sold the station', async () => {
  const visitor = await server.connect()
  PredictionsAggregated.insert({ address: 'AB1', disease: 1, date: new Date(), sum: 4 })
  const seen = () => visitor.all('Orvana.Predictions.Aggregated').length
  await visitor.follow('Orvana_PredictionsAggregated_Selected', { AB1: [1] })
  expect(seen()).toBe(0)
  for (const show_predictions of [true, false, true]) {
    await save({ active: true, show_predictions })
    await expect.poll(seen).toBe(Number(show_predictions))
  }
  Sensors.update(widget.sensor_id, { $set: { user_id: ['somebody'], company_id: [] } })
  await expect.poll(seen).toBe(0)
  Sensors.update(widget.sensor_id, { $set: { user_id: [jana.userId!] } })
})

test('a visitor asks for the predictions of so many stations as there are on a page', async () => {
  const visitor = await server.connect()
  const stations = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, i) => [`AB${i}`, [1]]))
  await visitor.follow('Orvana_PredictionsAggregated_Selected', stations(200))
  const more = visitor.follow('Orvana_PredictionsAggregated_Selected', stations(201))
  await expect(more).rejects.toMatchObject({ error: 501 })
})

test('a period that is open again has no last day', async () => {
  await save({ to: new Date() })
  const { to: _, ...open } = widget
  await jana.call('Orvana_Widget_Save', open)
  expect((await read(jana)).shown).not.toHaveProperty('to')
})

test('support learns which model somebody misses, and where to answer him', async () => {
  publicSettings.supportEmail = 'podpora@orvana.example'
  await jana.call('Orvana_PredictionsSuggestions_SubmitSuggestion', { suggestion: 'Mandelinka' })
  await expect.poll(() => mails).toHaveLength(1)
  expect(mails[0]).toMatchObject({ to: 'podpora@orvana.example', replyTo: 'jana@farma.cz' })
  expect(mails[0]!.text).toContain('Mandelinka')
  const more = Array.from({ length: 20 }, () =>
    jana.call('Orvana_PredictionsSuggestions_SubmitSuggestion', { suggestion: 'Nákup' }),
  )
  await Promise.allSettled(more)
  expect(mails.length).toBeLessThanOrEqual(10)
})
