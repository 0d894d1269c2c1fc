/*
 * Checks how a period is cut into days, how loading those days deals with failure and cancelling,
 * and how a replay finds a machine's place. The loading tests go through run, which plays the
 * server with three machines and records what take and tell are given. The replay tests use points
 * that differ only in minute and logger.
 */
import { expect, test } from 'vitest'
import type { Track } from '../../../machines/data/tracks.ts'
import { daysOf, loadPeriod } from './loadPeriod.ts'
import { inOrder, pointAt, type ReplayRecord } from './replay.ts'

const pointOf = (minute: number, logger_id = 'unit') => {
  const time = new Date(Date.UTC(2026, 2, 1, 8, minute))
  return { lat: 49, lng: 15, logger_id, local_date: time } as ReplayRecord
}

// The times carry no zone, so they are local: the 23 and 25 hour days come out only where clocks
// change on 29 March and 25 October 2026. A day runs from the starting hour to the same hour of
// the next date, not from midnight.
test.each([
  ['two whole days', '2026-03-01T00:00', '2026-03-03T00:00', [24, 24]],
  ['a day and a half', '2026-03-01T06:00', '2026-03-02T18:00', [24, 12]],
  ['clocks set forward', '2026-03-28T06:00', '2026-03-30T06:00', [23, 24]],
  ['clocks set back', '2026-10-24T06:00', '2026-10-26T06:00', [25, 24]],
  ['nothing', '2026-03-01T06:00', '2026-03-01T06:00', []],
])('%s is loaded day by day', (_, from, to, hours) => {
  const days = daysOf({ from: new Date(from), to: new Date(to) })
  expect(days.map(([start, end]) => (end.getTime() - start.getTime()) / 3_600_000)).toEqual(hours)
  // Dropping the first day shifts the index, so days[i] is the day before: each must start exactly
  // where that one ended.
  days.slice(1).forEach(([start], i) => expect(start).toEqual(days[i]![1]))
})

/** Two days of three machines; `answer` is asked for each day. */
async function run(answer: (machine: string, day: number) => Track, goesOn = () => true) {
  const taken: Record<string, [lines: number, failed: boolean]> = {}
  const progress: number[] = []
  const from = new Date('2026-03-01T00:00')
  await loadPeriod(
    { machine_id: ['tractor', 'sprayer', 'lorry'], from, to: new Date('2026-03-02T12:00') },
    {
      // Only the second day starts later than the period itself, which is how the day's number is
      // told.
      load: async (machine, start) => answer(machine, start > from ? 2 : 1),
      take: (machine, track, failure) => (taken[machine] = [track.length, !!failure]),
      tell: percent => progress.push(Math.round(percent)),
      goesOn,
    },
  )
  return { taken, progress }
}

test('a day that fails ends the way of its machine alone', async () => {
  const { taken, progress } = await run((machine, day) => {
    if (machine === 'tractor' && day === 2) throw new Error('No signal')
    return [[pointOf(day) as Track[0][0]]]
  })
  expect(taken).toEqual({ tractor: [1, true], sprayer: [2, false], lorry: [2, false] })
  // Three machines with two days each make six steps of 16.7 percent. The tractor's failed day is
  // passed over but still counted, so 33 follows 17 and the end is 100.
  expect(progress).toEqual([17, 33, 50, 67, 67, 83, 100, 100])
})

test('who cancels still gets what has come of the machine that was being loaded', async () => {
  let asked = 0
  const { taken } = await run(
    () => [[pointOf(++asked) as Track[0][0]]],
    () => asked < 3,
  )
  // goesOn turns false after the third answer: the tractor has both days, the sprayer its first
  // without counting as failed, and the lorry is never taken.
  expect(taken).toEqual({ tractor: [2, false], sprayer: [1, false] })
})

test('a replay shows each machine where it was at the time', () => {
  const tractor = [1, 3, 7].map(minute => pointOf(minute))
  const at = (minute: number) => pointAt(tractor, pointOf(minute).local_date.getTime())
  // Minute 5 lies between the points at 3 and 7 and gives the earlier, index 1. Minutes 0 and 8
  // lie outside the way, so pointAt gives undefined and indexOf -1.
  expect([0, 1, 2, 5, 7, 8].map(minute => tractor.indexOf(at(minute)!))).toEqual([-1, 0, 0, 1, 2, -1])
  const lorry = [2, 4].map(minute => pointOf(minute, 'other'))
  // By minute the points are 1, 2, 3, 4 and 7, so the two loggers take turns.
  expect(inOrder([tractor, lorry]).map(point => point.logger_id)).toEqual(['unit', 'other', 'unit', 'other', 'unit'])
})
