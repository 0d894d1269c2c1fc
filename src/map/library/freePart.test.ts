/*
 * Checks, with boxes in pixels, how much `freeEdges` keeps clear at each edge of the map and which
 * way `wayOut` moves a field from under a card.
 */
import { expect, test } from 'vitest'
import { freeEdges, wayOut } from './freePart.ts'

const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})
const desk = box(256, 64, 580, 736)
const phone = box(0, 64, 390, 714)

// The numbers stand for left, right, top and bottom. A card ending at 626 on a map beginning at
// 256 gives 626 - 256 + 24 = 394.
test.each([
  ['nothing floats', desk, [], [24, 24, 24, 24]],
  ['a card at the left', desk, [box(266, 192, 360, 480)], [394, 24, 24, 24]],
  ['a sheet at the lower edge', phone, [box(8, 430, 374, 340)], [24, 24, 24, 372]],
  ['a legend beside a card', box(0, 64, 939, 736), [box(380, 241, 76, 420), box(10, 192, 360, 480)], [480, 24, 24, 24]],
  ['room only above the legend', desk, [box(636, 241, 76, 420), box(266, 192, 360, 480)], [394, 24, 24, 583]],
  ['a card beside the map', desk, [box(900, 100, 300, 300)], [24, 24, 24, 24]],
  ['a card that leaves no room', box(0, 0, 300, 300), [box(10, 10, 280, 280)], [24, 24, 24, 24]],
])('%s', (_, map, cards, [left, right, top, bottom]) => {
  expect(freeEdges(map, cards)).toEqual({ left, right, top, bottom })
})

const sheet = box(8, 560, 374, 150)
// The sheet begins at 560 and the half-covered field ends at 600: 560 - 600 - 24 = -64.
test.each([
  ['lies beside it', box(100, 200, 50, 50), { x: 0, y: 0 }],
  ['is half under it', box(100, 500, 100, 100), { x: 0, y: -64 }],
  ['has no room above it', box(100, 70, 100, 600), undefined],
])('a field that %s moves no further than it must', (_, field, way) => {
  expect(wayOut(phone, sheet, field)).toEqual(way)
})
