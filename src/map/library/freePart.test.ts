import { expect, test } from 'vitest'
import { freeEdges } from './freePart.ts'

const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})
const desk = box(256, 64, 580, 736)
const phone = box(0, 64, 390, 714)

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
