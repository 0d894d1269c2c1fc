import { DatabaseSync } from 'node:sqlite'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { testServer } from '../../platform/testing.ts'
import './index.ts'
import { receiveAll } from './receive.ts'
import { Raw } from './records.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await testServer()
})
afterAll(async () => {
  vi.useRealTimers()
  await server.close()
})

const MINUTE = 60_000
const HOUR = 60 * MINUTE

const onTheWall = (time: number) => time - new Date(time).getTimezoneOffset() * MINUTE
const ahead = (minutes: number) => (time: number) => time + minutes * MINUTE

/** Numbers of messages, told at once so many minutes after the first was measured. */
type Sending = readonly [at: number, ...messages: number[]]
interface Course {
  begun: string
  /** Minutes between two messages. */
  every?: number
  clock?: (time: number) => number
  sent: Sending[]
}
const upTo = (end: number, from = 0) => Array.from({ length: end - from }, (_, i) => from + i)
const live = (end: number, from = 0, every = 10): Sending[] => upTo(end, from).map(i => [i * every, i])
const eachAt = (at: number, messages: number[]): Sending[] => messages.map(i => [at, i])

const july = '2026-07-10T06:00:00Z'
const january = '2026-01-10T06:00:00Z'
/** Twenty past one: clocks on the wall show the hour from two to three twice. */
const october = '2026-10-24T23:20:00Z'
/** One: they leave that hour out. */
const march = '2026-03-29T00:00:00Z'
const night = upTo(24, 3)

const courses: Record<string, Course> = {
  'a value told again with a correction': { begun: july, sent: [...live(12), [300, 2]] },
  'the same by a clock that is six minutes fast': { begun: july, clock: ahead(6), sent: [...live(12), [300, 2]] },
  'the night when summer ends, in one list twice': {
    begun: october,
    sent: [...live(3), [400, ...night], [410, ...night]],
  },
  'that night from its end': { begun: october, sent: [...live(3), [400, ...night.toReversed()]] },
  'that night one by one, twice': { begun: october, sent: [...live(3), ...eachAt(400, night), ...eachAt(410, night)] },
  'that night every half an hour': { begun: october, every: 30, sent: [...live(2, 0, 30), [400, ...upTo(10, 2)]] },
  'that night every hour': { begun: october, every: 60, sent: live(6, 0, 60) },
  'that night with the last three repeated, never at whole minutes': {
    begun: october,
    clock: time => onTheWall(time) + ((time / MINUTE / 10) % 7) * 1000,
    sent: upTo(30).map(i => [i * 10, ...upTo(i + 1, Math.max(0, i - 2))]),
  },
  'the evening before, told again the next day': {
    begun: '2026-10-24T18:20:00Z',
    sent: [...live(6), [900, 90], [910, 91], [920, ...upTo(6)]],
  },
  'the night when summer begins, one by one': { begun: march, sent: [...live(3), ...eachAt(240, night), [250, 25]] },
  'winter time all year, as summer begins': { begun: march, clock: ahead(60), sent: live(24) },
  'winter time all year, out of reach as summer begins': {
    begun: march,
    clock: ahead(60),
    sent: [...live(3), [240, ...night]],
  },
  'winter time all year, as summer ends': { begun: october, clock: ahead(60), sent: live(24) },
  'first what had to wait in winter': {
    begun: january,
    every: 60,
    sent: [[359, ...upTo(6)], ...live(12, 6, 60)],
  },
  'first what had to wait in summer, one by one': {
    begun: july,
    every: 120,
    sent: [...eachAt(719, upTo(6)), ...live(12, 6, 120)],
  },
}

test.each(Object.entries(courses))('each message keeps its own moment: %s', async (name, course) => {
  const { begun, every = 10, clock = onTheWall, sent } = course
  const start = Date.parse(begun)
  const address = name.replace(/\W+/g, '-')
  const values = new Map<number, number>()
  for (const [at, ...messages] of sent) {
    vi.setSystemTime(start + at * MINUTE)
    const said = messages.map(message => {
      const temp1 = values.has(message) ? message + 0.1 : message
      values.set(message, temp1)
      return { date: new Date(clock(start + message * every * MINUTE)), data: { temp1 }, rain: { volumeMm: 1 } }
    })
    await (
      await receiveAll(address, said)
    ).told
  }
  const stored = Raw.read(address, 0, Date.now() + 24 * HOUR)
  expect(stored.map(({ time, reading }) => [Math.floor((time - start) / MINUTE), reading.data?.temp1])).toEqual(
    [...values].sort(([one], [other]) => one - other).map(([message, temp1]) => [message * every, temp1]),
  )
})

test('a new station that has told of months keeps all of it, at each moment, as its clock is found to be local', async () => {
  const now = Date.parse(july)
  vi.setSystemTime(now)
  const said = (time: number) => ({ date: new Date(time), data: { temp1: 5 } })
  const past = upTo(6000).map(i => said(onTheWall(now - (i + 144) * 10 * MINUTE)))
  await (
    await receiveAll('months', past)
  ).told
  const stored = () => Raw.read('months', 0, now + 24 * HOUR)
  const counts = new Set<number>()
  const { exec } = DatabaseSync.prototype
  const watched = vi.spyOn(DatabaseSync.prototype, 'exec').mockImplementation(function (this: DatabaseSync, sql) {
    exec.call(this, sql)
    if (sql === 'COMMIT') counts.add(stored().length)
  })
  await (
    await receiveAll('months', [said(onTheWall(now))])
  ).told
  watched.mockRestore()
  expect([...counts]).toEqual([6000, 6001])
  expect(stored().at(-2)!.time).toBe(now - 24 * HOUR)
})
