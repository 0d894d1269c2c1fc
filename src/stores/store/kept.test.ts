/*
 * Hands the finders of `kept` remembered answers directly, to check which questions they answer
 * from those and which they refuse.
 */
import { expect, test } from 'vitest'
import { addDays } from '../../core/data/dates.ts'
import kept from './kept.ts'

/**
 * The finders take different arguments, so the casts to `never` let one helper call any of them by
 * its method name.
 */
const answerTo = (method: string, known: unknown, asked: unknown) =>
  (kept.finders as Record<string, { find(known: never, asked: never): unknown }>)[method]!.find(
    known as never,
    asked as never,
  )
const stats = { urea: { amount: 3.8 } }
const found = { results: [{ _id: 'lav', NAZ: 'Ledek' }] }

test.each([
  ['what lies there today', 'Orvana_StoreItems_GetStats', stats, { date_to: new Date() }, stats],
  [
    'what a card holds',
    'Orvana_UserFertilizers_GetSelectOptions',
    found,
    { list: ['lav'] },
    [{ text: 'Ledek', value: 'lav' }],
  ],
])('without a signal the device tells %s', (_, method, known, asked, answer) => {
  expect(answerTo(method, known, asked)).toEqual(answer)
})

// Thirty days back is never today, and without a `list` the finder refuses before it looks at
// `results`.
test.each([
  ['the stock of another day', 'Orvana_StoreItems_GetStats', stats, { date_to: addDays(new Date(), -30) }],
  ['all products to choose from', 'Orvana_UserFertilizers_GetSelectOptions', found, {}],
])('without a signal it does not pretend to know %s', (_, method, known, asked) => {
  expect(() => answerTo(method, known, asked)).toThrow('stores.refusals.needsSignal')
})
