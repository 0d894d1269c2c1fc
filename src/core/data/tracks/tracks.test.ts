/*
 * Builds small tracks by hand and sends them through the steps from raw records to a drawn line:
 * dropping bad records, cutting into drives, thinning and colouring. Most inputs sit exactly on a
 * limit or just past it, so a comparison changed from "greater" to "at least" shows up here.
 * Records are told apart by their index or by identity with the input.
 */
import { describe, expect, test } from 'vitest'
import { FieldHelpers } from '../given.ts'
import * as tracks from './index.ts'

/**
 * The place is spread last, so it may override the position and the time as well.
 */
const at = (seconds: number, place: object = {}) => ({
  lat: 50,
  lng: 15,
  logger_date: new Date(seconds * 1000),
  ...place,
})
/**
 * With logger_date at 0, `ms` is both the delay of the record and its distance in time from
 * another one.
 */
const received = (ms: number, lat = 50) => ({ lat, lng: 15, logger_date: 0, local_date: new Date(ms) })

// The jump of 0.02 degrees exceeds the 0.015 allowed for latitude, but positions are compared only
// when the records are less than 60,000 ms apart.
test.each([
  ['delivered ten minutes late', received(600_000), undefined, true],
  ['delivered later still', received(600_001), undefined, false],
  ['a jump within half a minute', received(30_000, 50.02), received(0), false],
  ['the same jump within a minute', received(60_000, 50.02), received(0), true],
  ['no record', undefined, received(0), false],
])('%s', (_, record, previous, valid) => {
  expect(tracks.hasValidGPSCoords(record, previous)).toBe(valid)
})

// The first record stays although it came 700 seconds late. The third is a whole degree away after
// ten seconds and goes; the fourth is measured against that dropped one, lies at the same place
// and stays.
test('records are judged by the one before, even if that was dropped; the first stays', () => {
  const records = [received(700_000), received(10_000), received(20_000, 51), received(30_000, 51)]
  expect(tracks.filterMalformerCoords(records)).toEqual([records[0], records[1], records[3]])
})

// The pause from 10 to 35 is 25 seconds and cuts; one of exactly 20 does not.
test('a silent tracker begins a new drive', () => {
  expect(tracks.cutToTracks([0, 10, 35, 40].map(s => at(s))).map(track => track.length)).toEqual([2, 2])
  expect(tracks.cutToTracks([0, 20].map(s => at(s)))).toHaveLength(1)
  expect(tracks.cutToTracks([])).toEqual([])
})

test('a standstill keeps its first record', () => {
  const records = [0, 0, 5, 0, 0].map((speed, i) => ({ ...at(i), speed }))
  expect(FieldHelpers.removeZeroSpeeds(records)).toEqual([records[0], records[2], records[3]])
})

describe('thinning', () => {
  const straight = (count: number) => Array.from({ length: count }, (_, i) => ({ i, lat: 50 + i * 2e-5, lng: 15 }))

  // 1500 points give a step of 1, 4000 give round(4000 / 1333.3) = 3. Point 100 is no multiple of
  // 3, so it survives only by its bend: moved sideways by half the spacing, it has an angle of
  // about 127 degrees, below the limit of 170.
  test('short tracks stay, long ones keep every third point and each bend', () => {
    expect(tracks.sampleTrack(straight(1500))).toHaveLength(1500)
    const long = straight(4000)
    long[100]!.lng += 1e-5
    const kept = tracks.sampleTrack(long).map(({ i }) => i)
    expect(kept.slice(0, 3)).toEqual([0, 3, 6])
    expect(kept).toContain(100)
    expect(kept.at(-1)).toBe(3999)
    expect(tracks.sampleTracks([[], straight(2)]).map(track => track.length)).toEqual([0, 2])
  })

  // The points lie 0.00002 degrees apart, twice the default tolerance, so the quick pass drops
  // none and both modes give the same result.
  test.each([true, false])('only what the shape rests on, in high quality: %s', hightQuality => {
    const corner = [...straight(5), { i: 5, lat: 50.00008, lng: 15.001 }]
    expect(tracks.cleverSampleTrack(corner, { hightQuality }).map(({ i }) => i)).toEqual([0, 4, 5])
    expect(tracks.cleverSampleTrack([], { hightQuality })).toEqual([])
  })
})

describe('colours by speed', () => {
  const categories = [
    { speed: 0, color: 'green' },
    { speed: '30', color: 'amber' },
    { speed: 50, color: 'red' },
  ]
  const drive = (...speeds: number[]) => speeds.map((speed, i) => ({ ...at(i), speed }))
  const colours = (...speeds: number[]) =>
    tracks.colorTracksBySpeed([drive(...speeds)], categories).map(segment => segment.map(({ color }) => color))

  // A threshold belongs to the category below it: at 30 the first one not below the speed is '30'
  // itself, and the one before that is green. At 0 nothing comes before, hence white.
  test.each([
    [0, '#ffffff'],
    [10, 'green'],
    [30, 'green'],
    [45, 'amber'],
    [60, 'red'],
  ])('%d km/h is %s', (speed, colour) => {
    expect(colours(speed, speed)).toEqual([[colour, colour]])
  })

  // The first record at 45 closes the green segment and opens the amber one, so four records
  // become five. Tracks of fewer than two records are left out.
  test('segments share the record where the speed changes, drives share none', () => {
    expect(colours(10, 10, 45, 45)).toEqual([
      ['green', 'green', 'green'],
      ['amber', 'amber'],
    ])
    expect(tracks.colorTracksBySpeed([drive(10), drive(10, 10), []], categories)).toHaveLength(1)
  })
})
