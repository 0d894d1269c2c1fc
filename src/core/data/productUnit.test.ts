/*
 * Checks in which unit a product is dosed, in which it is kept, and how an amount gets from one to
 * the other. The first two tables pass the dose unit on to keptUnit, so both answers must agree
 * for the same product. The last table converts by area and density, and expects undefined
 * wherever no conversion is possible.
 */
import { expect, test } from 'vitest'
import { fertilizerDoseUnit, inKeptUnit, keptUnit, protectionDoseUnit, seedDoseUnit } from './productUnit.ts'

// Organic substance decides before TYP_MJ, so slurry marked "O" is still in tonnes. Calcium makes
// lime only without nitrogen, phosphorus and potassium, which is why saltpetre with 27 of nitrogen
// stays in kilograms.
test.each([
  ['cattle manure', { CH_N: 0.5, CH_P: 0.31, CH_K: 0.71, organic_substance: 17, TYP_MJ: 'H' }, 't/ha', 't'],
  ['slurry, though it is liquid', { CH_N: 0.32, organic_substance: 5.9, TYP_MJ: 'O' }, 't/ha', 't'],
  ['ground limestone', { CH_N: 0, CH_P: 0, CH_K: 0, CH_CA: 38, TYP_MJ: 'H' }, 't/ha', 't'],
  ['saltpetre with lime', { CH_N: 27, CH_CA: 7, TYP_MJ: 'H' }, 'kg/ha', 'kg'],
  ['a nitrogen solution', { CH_N: 30, TYP_MJ: 'O' }, 'l/ha', 'l'],
])('%s is dosed and kept in its own unit', (_, fertilizer, dose, kept) => {
  expect(fertilizerDoseUnit(fertilizer)).toBe(dose)
  expect(keptUnit(dose)).toBe(kept)
})

const approved = (...doses: string[]) => ({ POUZITI: doses.map(DAVKA => ({ DAVKA })) })
// "2 l/t" doesn't match a dose per hectare, so the FS in the name decides.
test.each([
  ['a range', { ROZHODNUTI: approved('0,2-0,25 l/ha') }, 'l/ha', 'l'],
  ['grams are weighed out, kilograms kept', { ROZHODNUTI: [approved('20 g/ha')] }, 'g/ha', 'kg'],
  ['a use without a dose is passed over', { ROZHODNUTI: approved('neředěný', '6 kg / ha') }, 'kg/ha', 'kg'],
  ['the last decision counts', { ROZHODNUTI: [approved('2 kg/ha'), approved('2 l/ha')] }, 'l/ha', 'l'],
  [
    'litres for a tonne of seed say nothing of a hectare',
    { OJP: 'X 25 FS', ROZHODNUTI: approved('2 l/t') },
    'l/ha',
    'l',
  ],
  ['a farm’s own product', { OJP: 'Výluh', ROZHODNUTI: [{ UL: { MJ: 'g/l' } }] }, 'l/ha', 'l'],
  ['granules by their name', { OJP: 'Boskalid 500 WG' }, 'kg/ha', 'kg'],
])('%s', (_, product, dose, kept) => {
  expect(protectionDoseUnit(product)).toBe(dose)
  expect(keptUnit(dose)).toBe(kept)
})

test.each([
  ['Kukuřice na siláž', 'ks/ha'],
  ['Pšenice ozimá', undefined],
  [undefined, undefined],
])('of %s people tell the seed in %s', (crop, unit) => expect(seedDoseUnit(crop)).toBe(unit))

test('of what nobody described no unit is invented', () => {
  expect(protectionDoseUnit({ OJP: 'Vlastní směs' })).toBeUndefined()
})

// 130 kg/ha on ten hectares are 1300 kg, and divided by 1.3 they are 1000 l. From litres to litres
// the density plays no part.
test.each([
  ['kg/ha', 'l', 130, 1.3, 1000],
  ['l/ha', 't', 100, 1.3, 1.3],
  ['l/ha', 'l', 100, 1.3, 1000],
  ['kg/ha', 'l', 130, 0, undefined],
  ['kg/ha', 'l', 130, undefined, undefined],
  ['ks/ha', 'l', 130, 1.3, undefined],
  ['kg/ha', 'VJ', 130, 1.3, undefined],
])('%s on a card in %s: %d on ten hectares at %s kg/l', (from, kept, dose, density, amount) => {
  const taken = inKeptUnit(from, kept, dose, 10, density)
  if (amount === undefined) expect(taken).toBeUndefined()
  else expect(taken).toBeCloseTo(amount, 9)
})
