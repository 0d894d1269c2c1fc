/*
 * Runs tables of sizes through both ways of matching a crop's hectares to a divided field's parts:
 * ownPart gives one part or none, partsSown gives every part where the choice stays open.
 */
import { expect, test } from 'vitest'
import { ownPart, partsSown } from './ownPart.ts'

// With 4 ha, parts of 4.4 and 3.7 miss by 0.09 and 0.075 of the larger figure; both lie within
// twice the least plus 0.01, so neither is chosen.
test.each<[what: string, hectares: number, sizes: number[], own: number | undefined]>([
  ['the line was drawn by hand where it ends', 4, [5.84, 4.17], 4.17],
  ['its hectares were guessed', 8, [19.12, 8.88], 8.88],
  ['its part is a little larger than the other', 5.4, [5.35, 4.65], 5.35],
  ['it may be on either half', 5, [5, 5.02], undefined],
  ['it may be on either of three parts', 4, [4.4, 3.7, 1.9], undefined],
  ['the line is elsewhere', 4, [7, 3], undefined],
])('a crop goes on with the part that has its hectares: %s', (_, hectares, sizes, own) => {
  const parts = sizes.map(size => ({ _id: `${size}`, size }))
  const field = { _id: 'whole', size: sizes.reduce((sum, size) => sum + size, 0) }
  expect(ownPart(hectares, { field, parts, at: new Date() })?.size).toBe(own)
})

// For 5 ha, [5] and [3, 2] fit equally well, and the choice of fewest parts wins.
test.each<[what: string, hectares: number, sizes: number[], parts: number[]]>([
  ['two parts together have its hectares', 8, [5, 3, 2], [5, 3]],
  ['one part has them, as two others have together', 5, [5, 3, 2], [5]],
  ['it may be on either half', 5, [5.1, 4.9], [5.1, 4.9]],
  ['the line is elsewhere', 2.5, [6, 4], []],
])('a crop that was sown on some of a field goes on with the parts that it may have: %s', (_, hectares, sizes, own) => {
  const parts = sizes.map(size => ({ _id: `${size}`, size }))
  const found = partsSown(hectares, { field: { _id: 'whole', size: 10 }, parts, at: new Date() })
  expect(found.map(({ size }) => size)).toEqual(own)
})
