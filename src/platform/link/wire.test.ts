/*
 * Holds encodeInPieces to encode: random nested values must give the same text both ways, and a
 * long inner list must come out entry by entry.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { encode, encodeInPieces } from './wire.ts'

const scalar = fc.oneof(
  fc.string(),
  fc.double(),
  fc.boolean(),
  fc.constantFrom(null, undefined, new Date(0), 'sealed:1:x'),
)
const { value } = fc.letrec<{ value: unknown }>(tie => ({
  value: fc.oneof(
    { maxDepth: 4 },
    scalar,
    fc.array(tie('value'), { maxLength: 4 }),
    fc.dictionary(fc.constantFrom('report', 'rows', '$date', '$escape', '"'), tie('value'), { maxKeys: 3 }),
  ),
}))

test('an answer in pieces is the same text as one written at once', async () => {
  await fc.assert(
    fc.property(value, given => {
      // JSON has no text for a bare undefined: encode would return undefined where join gives an
      // empty string.
      expect([...encodeInPieces(given ?? null)].join('')).toBe(encode(given ?? null))
    }),
  )
})

test('a long list is taken apart wherever it stands in an answer', () => {
  const rows = Array.from({ length: 1000 }, (_, i) => ({ i }))
  expect([...encodeInPieces({ report: { rows, sum: 1 }, at: new Date(0) })].length).toBeGreaterThan(1000)
})
