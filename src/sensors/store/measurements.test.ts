import { effectScope, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { setRoad } from '../../platform/methods/method.ts'
import type { Ranges, SensorRecord } from '../data/measurements.ts'
import { shownSince, useMeasurements } from './measurements.ts'

vi.mock('../../platform/browser.ts', () => ({ onUserChange: () => {}, useSubscription: () => {} }))
vi.mock('../data/sensors.ts', () => ({ Sensors: { findOne: () => undefined }, aliveSensors: {} }))

const MINUTE = 60_000
const MOST = 30_000

test('a period that holds too much begins with its newest records, without a hole, and says so', async () => {
  const calls: string[] = []
  // a reading a minute since 1970, of which the server gives the newest
  setRoad(async (_, [ranges]) => {
    const [[addr, asked]] = Object.entries(ranges as Ranges) as [[string, Ranges[string]]]
    calls.push(addr)
    const times = asked.flatMap(([from, to]) => {
      const first = Math.ceil(from.getTime() / MINUTE)
      return Array.from({ length: Math.floor(to.getTime() / MINUTE) - first + 1 }, (_, i) => (first + i) * MINUTE)
    })
    return times.slice(-MOST).map((time): SensorRecord => ({ _id: `${time}`, addr, date: new Date(time) }))
  })
  const scope = effectScope()
  const ask = (address: string, from: number, to: number) =>
    scope.run(() =>
      useMeasurements(() => ({ address, aggType: 'all', from: new Date(from * MINUTE), to: new Date(to * MINUTE) })),
    )!
  const shown = async (...question: Parameters<typeof ask>) => {
    const { records, state } = ask(...question)
    await expect.poll(() => state.value.ready).toBe(true)
    return [records.value[0]!.date.getTime() / MINUTE, records.value.length]
  }
  expect(await shown('A', 20_000, 20_100)).toEqual([20_000, 101])
  expect(shownSince.value).toBeUndefined()
  expect(await Promise.all([shown('A', 0, 79_999), shown('A', 0, 79_999), shown('B', 70_000, 79_999)])).toEqual([
    [50_000, MOST],
    [50_000, MOST],
    [70_000, 10_000],
  ])
  expect(calls).toEqual(['A', 'A', 'B'])
  await nextTick()
  expect(shownSince.value).toEqual(new Date(50_000 * MINUTE))
  // what was left out is asked for when somebody wants to see it alone
  expect(await shown('A', 19_000, 21_000)).toEqual([19_000, 2001])
  scope.stop()
  expect(shownSince.value).toBeUndefined()
})

test('what appears while an answer is on its way asks only for the rest', async () => {
  const calls: number[][] = []
  const answers: (() => void)[] = []
  setRoad((_, [ranges]) => {
    const spans = (ranges as Ranges).C!
    calls.push(...spans.map(span => span.map(Number)))
    return new Promise(resolve => answers.push(() => resolve([])))
  })
  const scope = effectScope()
  const ask = (to: number) =>
    scope.run(() => useMeasurements(() => ({ address: 'C', aggType: 'all', from: new Date(0), to: new Date(to) })))!
  const first = ask(100)
  await expect.poll(() => answers.length).toBe(1)
  const [same, longer] = [ask(100), ask(150)]
  answers[0]!()
  await expect.poll(() => answers.length).toBe(2)
  answers[1]!()
  await expect.poll(() => [first, same, longer].every(({ state }) => state.value.ready)).toBe(true)
  expect(calls).toEqual([
    [0, 100],
    [101, 150],
  ])
  scope.stop()
})
