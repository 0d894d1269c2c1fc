/*
 * Checks how the series behind the live graphs grows report by report, and how machines that
 * report now get to the front of a list. Reports are made at a number of seconds after one fixed
 * start and fed to `grown` one after another, each call getting the series that the last one gave.
 */
import { expect, test } from 'vitest'
import type { CurrentTracker } from '../data/trackers.ts'
import { publicSettings } from '../../platform/data.ts'
import { grown } from './liveSeries.ts'
import { onlineFirst } from './machineOrder.ts'

publicSettings.tracker = { onlineTimeout: 300_000, checkTimeout: 15_000 }

const start = Date.UTC(2026, 5, 1, 8)
const told = (second: number, speed: number, moto?: object) =>
  ({
    tracker_id: 'unit',
    last_position_record: { speed, logger_date: new Date(start + second * 1000) },
    ...(moto && { moto }),
  }) as unknown as CurrentTracker
/**
 * Begins with an empty series, so the first report has no sample before it to take engine values
 * from.
 */
const seriesOf = (...reports: CurrentTracker[]) => reports.reduce(grown, [])

// The report at second 10 has no `moto`, so its sample takes 1500 and 120 over from the one
// before.
test('the engine keeps its values between its own reports', () => {
  const series = seriesOf(told(0, 5, { t: 80, s: 1500, f: 120 }), told(10, 6), told(20, 7, { t: 82, s: 1600, f: 119 }))
  expect(series.map(({ speed, mrpm, fuel }) => [speed, mrpm, fuel])).toEqual([
    [5, 1500, 120],
    [6, 1500, 120],
    [7, 1600, 119],
  ])
})

// The first sample goes only when more than 300 seconds lie between it and the new one: 300 is not
// more, 301 is.
test.each([
  ['a report of the same moment takes the place of the one before', [0, 10, 10], [0, 10]],
  ['five minutes are kept', [0, 10, 300], [0, 10, 300]],
  ['one goes for each that comes later', [0, 10, 301], [10, 301]],
])('%s', (_, seconds, kept) => {
  const series = seriesOf(...seconds.map(second => told(second, 5)))
  expect(series.map(({ time }) => (time.getTime() - start) / 1000)).toEqual(kept)
})

test('a light record, which tells no time, adds nothing to the graphs', () => {
  expect(grown([], { tracker_id: 'unit', last_record: { speed: 5 } } as CurrentTracker)).toEqual([])
})

// `a` was heard too long ago, `c` never, and the last has no tracker id at all; these three keep
// their order behind `b` and `d`.
test('machines that report now come first, each half in its order', () => {
  const heard = { b: new Date(), d: new Date(), a: new Date(0) } as Record<string, Date>
  const machines = ['a', 'b', 'c', 'd', ''].map(tracker_id => ({ tracker_id }))
  const trackerOf = (id: string) => heard[id] && ({ last_record: { local_date: heard[id] } } as CurrentTracker)
  expect(onlineFirst(machines, trackerOf).map(({ tracker_id }) => tracker_id)).toEqual(['b', 'd', 'a', 'c', ''])
})
