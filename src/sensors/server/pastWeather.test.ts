/*
 * Runs the completion of missing hours against a small local server that plays the weather
 * archive. The checks build on each other in one test: first without an archive, then with one,
 * then a second time, and at last with the archive failing from a certain day on. The server notes
 * in asked the questions that it answers, and downFrom decides which it turns away.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../accounts/data/users.ts'
import { addTexts } from '../../platform/data.ts'
import { rememberPerson, settings } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { Sensors } from '../data/sensors.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import './index.ts'
import { Raw, recordsOf } from './records.ts'

addTexts('cs', texts)
/**
 * In seconds, as the archive tells time, while the dates of the test count in milliseconds.
 */
const HOUR = 3600
const asked: URLSearchParams[] = []
/** Of days from this one on the archive doesn't answer. */
let downFrom = '9999'

/** Says the hours of the days that it is asked for as the archive does: in UTC, with the rain of the hour before. */
const archive = createServer((request, response) => {
  const question = new URL(request.url!, 'http://archive').searchParams
  // Dates written this way compare as text, so '9999' lies after all of them and nothing is down
  // at first. A question turned away isn't noted in asked.
  if (question.get('start_date')! >= downFrom) return void response.writeHead(503).end()
  asked.push(question)
  const [first, last] = ['start_date', 'end_date'].map(name => Date.parse(question.get(name)!) / 1000) as [
    number,
    number,
  ]
  // The last day counts in full, though its date stands for its midnight: a question with the same
  // first and last day gives 0 + 24 hours.
  const time = Array.from({ length: (last - first) / HOUR + 24 }, (_, i) => first + i * HOUR)
  const hourly = Object.fromEntries(
    question
      .get('hourly')!
      .split(',')
      .map(name => [name, time.map(() => 5)]),
  )
  // The rain is the hour of the day in UTC, which shows whether it was moved by one: the hour from
  // 22:00 must get the 23 that is told at 23:00.
  const rain = time.map(hour => (hour / HOUR) % 24)
  response.end(
    JSON.stringify({ hourly: { ...hourly, time, surface_pressure: time.map(() => 962.4), precipitation: rain } }),
  )
})

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  settings.registers = undefined
  server = await testServer()
  await new Promise<void>(resolve => archive.listen(0, '127.0.0.1', resolve))
})
afterAll(async () => {
  await server.close()
  await new Promise(resolve => archive.close(resolve))
})

test('missing hours come from the archive, once, and never from the sample farm whose people repair the station', async () => {
  const jana = await server.person('jana@farma.cz')
  const support = await server.person('podpora@orvana.example')
  rememberPerson('farmer', support.userId!)
  Users.update(support.userId, { $set: { 'roles.__global_roles__': ['admins'] } })
  const address = 'AB12'
  Sensors.insert({
    name: 'Za humny',
    address,
    type: 'meteo2',
    location: { lat: 49.7, lng: 15.23 },
    user_id: [jana.userId!],
  })
  // the night on which the clock goes back
  const night = { fromDate: new Date('2025-10-25T00:00+02:00'), toDate: new Date('2025-10-27T00:00+01:00') }
  const complete = () =>
    support.call('Orvana_Sensors_CompleteDataAdmin', { addr: address, ...night, dataFor: ['temp1', 'rainVolume'] })
  const stored = () => Raw.read(address, 0, Date.now())

  await expect(complete()).rejects.toMatchObject({ reason: 'sensors.pastWeatherOff' })
  expect(stored()).toEqual([])

  settings.pastWeather = { url: `http://127.0.0.1:${(archive.address() as AddressInfo).port}`, key: 'klíč' }
  const measured = new Date('2025-10-26T02:10+02:00').getTime()
  void Raw.add(address, measured, { data: { temp1: 9, hum1: 80 }, rain: { volumeMm: 1 } })
  await complete()
  const completed = stored()
  const daily = recordsOf(address, 'daily', night.fromDate, night.toDate)
  // The first day has 24 hours and the second 25. The record measured at 02:10 stands for its
  // hour, or there would be 50.
  expect([completed.length, daily.length]).toEqual([24 + 25, 2])
  expect(completed[0]).toMatchObject({
    time: night.fromDate.getTime(),
    reading: { data: { temp1: 5, pressure: 96_240 }, rain: { volumeMm: 23 }, service: { type: 'insert' } },
  })
  // 02:00 in summer time is midnight in UTC
  const { reading } = completed.find(({ time }) => time === measured)!
  expect(reading).toMatchObject({ data: { temp1: 5, hum1: 80 }, rain: { volumeMm: 1 }, service: { type: 'update' } })
  expect(daily[1]).toMatchObject({ service: { name: 'forecastio' } })

  await complete()
  expect(stored()).toEqual(completed)
  // One question did for both days and both runs, because an answer reaches 13 days on from the
  // day asked for.
  expect(asked.map(question => [question.get('timezone'), question.get('apikey')])).toEqual([['GMT', 'klíč']])

  downFrom = '2025-11-05'
  const completeSince = (day: string) =>
    support.call('Orvana_Sensors_CompleteDataAdmin', {
      addr: address,
      fromDate: new Date(`${day}T00:00+01:00`),
      toDate: new Date('2025-11-20T00:00+01:00'),
      dataFor: ['temp1'],
    })
  const reason = (sentence: RegExp) => ({ reason: expect.stringMatching(sentence) as string })
  // The kept answer ends on 6 November at 22:00 UTC, an hour before that local day does. So the
  // days up to the 5th are completed from it, and the 6th needs a new question from 2025-11-05,
  // which fails.
  await expect(completeSince('2025-10-30')).rejects.toMatchObject(
    reason(/^Archiv počasí teď neodpovídá.* do 06\.11\.2025 00:00 ale doplněné/),
  )
  // Here the first day already fails, so the sentence names no time up to which data were
  // completed; a time would bring a colon.
  await expect(completeSince('2025-11-12')).rejects.toMatchObject(reason(/^Archiv počasí teď neodpovídá[^:]*$/))
})
