/*
 * Pins down the rules for track colours, for how machines are asked about in turns, and for
 * averaging a place.
 */
import { expect, test } from 'vitest'
import { PlaceAveraging, Slices } from './placeAveraging.ts'
import { categoryOf, segmentsOf } from './tracks.ts'

const [green, orange, red] = ['#00ff00', '#ffb52e', '#ff0000']
const rows = [
  { speed: 0, color: green! },
  { speed: '30', color: orange! },
  { speed: 50, color: red! },
]

test.each([
  [10, green, green],
  [30, green, orange],
  [40, orange, orange],
  [50, orange, red],
  [60, red, red],
  [0, undefined, green],
])('at %d km/h a recorded track is %s and a driving machine draws %s', (speed, recorded, live) => {
  // The last argument tells live from recorded. A live speed of 30 reaches the row of 30 and is
  // orange; a recorded one must exceed it and stays green.
  expect([categoryOf(speed, rows, false)?.color, categoryOf(speed, rows, true)?.color]).toEqual([recorded, live])
})

test('pieces of a track share the place where its colour changes', () => {
  // The index serves as latitude, so the expected numbers tell which records a piece holds.
  const track = [10, 10, 40, 40, 10].map((speed, lat) => ({ speed, lat }))
  const pieces = segmentsOf(track, rows).map(({ color, records }) => [color, records.map(({ lat }) => lat)])
  expect(pieces).toEqual([
    [green, [0, 1, 2]],
    [orange, [2, 3, 4]],
    [green, [4]],
  ])
  expect(segmentsOf([])).toEqual([])
})

test.each([
  [2000, [7, 7, 7]],
  [10_000, [7, 1, 1, 1, 1, 3, 1]],
])('seven machines looked at every %d ms are asked for %j at a time', (period, sizes) => {
  const machines = 'abcdefg'.split('')
  const slices = new Slices(period)
  const asked = sizes.map((_, i) => {
    const { items, done } = slices.take(machines, i === 0)
    done()
    return items
  })
  expect(asked.map(items => items.length)).toEqual(sizes)
  // After the first full round, five turns of 1, 1, 1, 1 and 3 name each machine once, in order.
  if (period > 5000) expect(asked.slice(1, 6).flat()).toEqual(machines)
})

test('an unanswered question is asked again', () => {
  const slices = new Slices(10_000)
  const first = slices.take([1, 2, 3, 4, 5], false).items
  // `done` was not called, so the same slice comes again.
  expect(slices.take([1, 2, 3, 4, 5], false).items).toEqual(first)
})

test('a place stands in the middle of where its unit has seen it', () => {
  const places = new PlaceAveraging()
  const shown = [49, 50, 52].map(lat => places.next('silo', { lat, lng: 15 }).lat)
  // The third value averages the new place with the two earlier results, not with the raw
  // sightings: about 50.17 instead of 50.33.
  expect(shown).toEqual([49, 49.5, (52 + 49 + 49.5) / 3])
})
