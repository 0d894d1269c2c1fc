/*
 * Both exports are called with small literal records and the text that comes back is compared line
 * by line, so the tests fix the order of the cells, the quoting, the number format and the line
 * breaks.
 */
import { expect, test } from 'vitest'
import { storeDetailExport, storeItemDetailExport } from './detailExports.ts'

/**
 * Labels come out here as their translation keys; cutting the long prefix leaves `title` or
 * `note`, while `stores.card.unit` stays whole. Every exported line ends in a line break, so the
 * last element is always an empty text.
 */
const lines = (text: string) =>
  text.replaceAll(/packages\.ui-stores\.components\.\w+\.(export|headers)\./g, '').split('\n')

test('a store without a note and cards has five lines, and a card one more', () => {
  const day = new Date(2025, 11, 31, 12)
  const columns = '"name";"type";"product";"amount (stores.onDay)";"note";"stores.card.unit";'
  const heading = ['"title";', '"store";"Sklad";', '"note";"";', '', columns]
  expect(lines(storeDetailExport({ name: 'Sklad' }, [], day))).toEqual([...heading, ''])
  const item = { name: 'Ledek; "starý"', typeText: 'Hnojivo', product: 'LAD', note: 'u vrat\nvzadu', unit: 'kg' }
  // Index 5 is the first card, after the five lines of the heading. A semicolon in a name becomes
  // a comma and a line break in a note a space, so neither can split the row.
  expect(lines(storeDetailExport({ name: 'Sklad' }, [{ ...item, stats: { amount: 1250.125 } }], day))[5]).toBe(
    '"Ledek, starý";"Hnojivo";"LAD";"1\u00a0250,125";"u vrat vzadu";"kg";',
  )
})

test('a stock card names its unit, and what has no price leaves its cells empty', () => {
  const item = { name: 'Močovina', unit: 't' }
  const date = new Date(2024, 4, 1, 12)
  const moves = [
    { date, typeText: 'Nákup', change: 10, price: -5000, unit_price: 500, receipt_id: 'F1' },
    { date, typeText: 'Spotřeba', change: -0.125, told: 'jaro' },
  ]
  // The title, the store and the card's name are skipped.
  expect(lines(storeItemDetailExport({ name: 'Sklad' }, item, moves)).slice(3)).toEqual([
    '"unit";"t";',
    '"note";"";',
    '',
    '"date";"source";"change (t)";"price (Kč)";"unitPrice (Kč/t)";"note";"receipt";',
    '"01.05.2024";"Nákup";"10,00";"-5\u00a0000,00";"500,00";"";"F1";',
    '"01.05.2024";"Spotřeba";"-0,125";"";"";"jaro";"";',
    '',
  ])
})
