/*
 * Tests how timed readings are stored for each source, read back, and handed from one source to
 * another. Every test runs between `openSeries` and `closeSeries`, and the helpers below keep its
 * moments short to write.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readings } from './readings.ts'
import { closeSeries, openSeries } from './series.ts'

const Stations = readings<{ temp?: number; wind?: string }>('stations')
beforeEach(() => openSeries())
afterEach(closeSeries)

/**
 * The time serves as the temperature too, so a reading shows which moment it was said for.
 */
const say = (source: string, ...times: number[]) =>
  times.forEach(time => void Stations.add(source, time, { temp: time }))
const times = (source: string, most?: number) => Stations.read(source, 0, 100, most).map(({ time }) => time)

test('each moment keeps what was said, the last word of it counts, and a limit takes the newest', () => {
  say('yard', 3, 1, 2)
  // Replaces the whole reading of moment 2; `temp` is not merged into it.
  void Stations.add('yard', 2, { wind: 'NE' })
  say('wood', 2)
  expect(Stations.read('yard', 1, 2)).toEqual([
    { time: 1, reading: { temp: 1 } },
    { time: 2, reading: { wind: 'NE' } },
  ])
  expect(times('yard', 2)).toEqual([2, 3])
  expect([Stations.latest('yard')?.time, Stations.latest('yard', 2)?.time, Stations.latest('nobody')]).toEqual([
    3,
    2,
    undefined,
  ])
  expect([Stations.begins('yard', 0), Stations.begins('yard', 2, 1), Stations.begins('yard', 4)]).toEqual([
    1,
    3,
    undefined,
  ])
})

test('a source takes over what another has said before a moment, or since', () => {
  say('old', 1, 2, 3)
  say('new', 2, 4)
  // The bound `before` is exclusive, so 3 stays with `old`.
  Stations.give('old', 'new', { before: 3 })
  expect([times('old'), times('new')]).toEqual([[3], [1, 2, 4]])
  expect(Stations.read('new', 2, 2)).toEqual([{ time: 2, reading: { temp: 2 } }])
  // The bound `from` is inclusive, so 2 goes along with 4.
  Stations.give('new', 'aside', { from: 2 })
  expect([times('new'), times('aside')]).toEqual([[1], [2, 4]])
})
