/*
 * Checks when a redrawn field keeps its stored hectares and when it takes those of the new
 * outline.
 */
import { expect, test } from 'vitest'
import { drawnHectares, storedHectares } from './outlineCheck.ts'

const square = (east: number) => {
  const ring = [
    [15, 49],
    [east, 49],
    [east, 49.003],
    [15, 49.003],
    [15, 49],
  ]
  return { type: 'Polygon' as const, coordinates: [ring] }
}
const block = square(15.005)
/**
 * Some 12 ha, so a field of 9 ha has only part of the block.
 */
const all = storedHectares(block)

// An east side at 15.00501 widens the block by 0.2 %, too little to count as a border of its own.
test.each([
  ['of a part of the block whose outline was hardly touched', 9, square(15.00501), 9],
  ['of a part whose own border was drawn', 9, square(15.004), storedHectares(square(15.004))],
  ['of a field that has all of its outline', all, square(15.00501), storedHectares(square(15.00501))],
])('hectares %s', (_, size, drawn, expected) => {
  expect(drawnHectares({ polygon: block, size }, drawn, storedHectares(drawn))).toBe(expected)
})
