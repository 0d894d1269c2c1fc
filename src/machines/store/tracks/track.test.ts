/*
 * Checks how tracks are divided into running and finished ones, and which times count for a track.
 */
import { expect, test } from 'vitest'
import { type MachineTrack, splitTracks, timesOf } from './track.ts'

const track = (_id: string, more: object = {}) => ({ _id, ...more }) as MachineTrack

test('work that goes on is listed once, with all that is known of it', () => {
  // 'a' runs and takes its distance from the first list, 'b' is closed and so finished, and 'c' is
  // known from the second list alone.
  const tracks = [track('a', { distance: 5 }), track('b', { distance: 7 })]
  const current = [track('a'), track('b', { closed: true }), track('c')]
  expect(splitTracks(tracks, current)).toEqual({
    running: [track('a', { distance: 5 }), track('c')],
    finished: [tracks[1]],
  })
})

test('a track lasts from its first report to its last one, whatever was written down', () => {
  const written = { from_date: new Date(0), to_date: new Date(9000) }
  // The first eight hex digits of an id are its seconds: 0a is 10 and 14 is 20.
  const reported = { first_record_id: '0000000a' + '0'.repeat(16), last_record_id: '00000014' + '0'.repeat(16) }
  expect(timesOf(track('a', { ...written, ...reported }))).toEqual({ from: new Date(10_000), to: new Date(20_000) })
  expect(timesOf(track('a', written))).toEqual({ from: new Date(0), to: new Date(9000) })
})
