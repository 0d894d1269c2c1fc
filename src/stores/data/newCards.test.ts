/*
 * Checks what the form of a new card fills in by itself: its type, its unit and the hint below the
 * unit. The functions are called with plain values, and each row of a table is one situation in
 * which the form may or may not step in.
 */
import { expect, test } from 'vitest'
import { mostCommonType, unitForProduct, unitHint } from './newCards.ts'

// In a tie the type that comes first stays, as another has to be strictly more frequent. In the
// last row `no_crop_product` is dropped before counting, so a single `feeds` wins against two.
test.each([
  { store: 'an empty store', types: [], first: undefined },
  { store: 'a store of fertiliser', types: ['crop', 'fertilizer', 'fertilizer'], first: 'fertilizer' },
  { store: 'as many of each', types: ['crop', 'fertilizer'], first: 'crop' },
  {
    store: 'products that can’t be chosen any more',
    types: ['no_crop_product', 'no_crop_product', 'feeds'],
    first: 'feeds',
  },
] as const)('a new card begins as most others: $store', ({ types, first }) => {
  expect(mostCommonType(types.map(type => ({ type })))).toBe(first)
})

/**
 * The state of a form that has filled in tonnes and replaced nothing yet, hence no `before`.
 */
const tonnes = { unit: 't' }
test.each([
  { product: 'saltpetre', keptIn: 'kg', card: { unit: 't' }, filled: { unit: 'kg', before: 't' } },
  { product: 'manure', keptIn: 't', card: { unit: 't' }, filled: undefined },
  { product: 'one that no register describes', keptIn: undefined, card: { unit: 't' }, filled: undefined },
  { product: 'saltpetre, in a unit that somebody has chosen', keptIn: 'kg', card: { unit: 'g' }, filled: undefined },
  {
    product: 'saltpetre, of which ten tonnes are typed',
    keptIn: 'kg',
    card: { unit: 't', opening_amount: 10 },
    filled: undefined,
  },
])('the unit of a new card follows its product: $product', ({ keptIn, card, filled }) => {
  // `undefined` means that the card's unit is left alone.
  expect(unitForProduct(keptIn, tonnes, card)).toEqual(filled)
})

// A unit of another measure is reported first. The note about a replaced unit needs the card to
// have the filled unit still, so it goes away once somebody changes it back.
test.each([
  { why: 'kilograms and tonnes are one measure', unit: 't', keptIn: 'kg', filled: tonnes, hint: undefined },
  { why: 'litres of what is weighed', unit: 'l', keptIn: 'kg', filled: tonnes, hint: 'stores.card.usualUnit' },
  {
    why: 'changed by the form',
    unit: 'kg',
    keptIn: 'kg',
    filled: { unit: 'kg', before: 't' },
    hint: 'stores.card.unitReplaced',
  },
  { why: 'changed back by somebody', unit: 't', keptIn: 'kg', filled: { unit: 'kg', before: 't' }, hint: undefined },
])('what is said below a unit: $why', ({ unit, keptIn, filled, hint }) => {
  expect(unitHint(unit, keptIn, filled)).toBe(hint)
})
