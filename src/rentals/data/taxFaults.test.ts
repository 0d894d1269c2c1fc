/*
 * Runs the checks of a tax return, first on single parcels and buildings, then on a whole
 * cadastral area after typed changes have been laid over its records. The area cases take the path
 * that a return takes: withTyped puts the typed figures into the rows, the checks read those rows,
 * and the totals count only once no fault is left. The remaining tests cover what a later year
 * takes over and which typed values are kept at all. The area tests share one set of records,
 * which withTyped copies instead of changing.
 */
import { expect, test } from 'vitest'
import type { TaxBuilding } from './buildingTax.ts'
import type { TaxLandType, TaxParcel } from './landTax.ts'
import { type AreaChange, onlyTyped, type ParcelChange, stillHolding, withTyped } from './taxDrafts.ts'
import { taxTotals } from './taxes.ts'
import { areaFaults, buildingFaults, countFaults, parcelFaults } from './taxFaults.ts'

/**
 * The checks ask only whether there is a reason and don't look the code up.
 */
const REASON = '106'
test.each<[string, TaxParcel, object]>([
  ['nothing typed', {}, {}],
  ['half of it exempt', { claimForLiberation: REASON, claimForLiberationArea: 500 }, {}],
  ['all of it exempt', { claimForLiberation: REASON, claimForLiberationArea: 1000 }, {}],
  [
    'more exempt than there is',
    { claimForLiberation: REASON, claimForLiberationArea: 1000.5 },
    { claimForLiberationArea: 'exemptTooLarge' },
  ],
  [
    'exempt under a house',
    { claimForLiberation: REASON, claimForLiberationArea: 900, builtArea: 200 },
    { claimForLiberationArea: 'exemptTooLarge' },
  ],
  ['an area without a reason', { claimForLiberationArea: 10 }, { claimForLiberation: 'noReason' }],
  ['a reason without an area', { claimForLiberation: REASON }, { claimForLiberationArea: 'noExemptArea' }],
  [
    'exempt until last year',
    { claimForLiberation: REASON, claimForLiberationArea: 10, claimForLiberationLastYear: 2025 },
    { claimForLiberationLastYear: 'ended' },
  ],
  ['a house larger than its parcel', { builtArea: 1001 }, { builtArea: 'builtTooLarge' }],
  ['less than nothing', { builtArea: -5 }, { builtArea: 'negative' }],
  ['its area emptied', { overlay_area: null }, { overlay_area: 'noArea' }],
])('a parcel with %s', (_, typed, faults) => {
  const keys = Object.entries(faults).map(([field, key]) => [field, `rentals.tax.faults.${key}`])
  // The whole result is compared, so a fault too many fails as well. With 200 m² built on 1000 m²,
  // 800 m² may be exempt, hence 900 is too much, while without a house exactly 1000 passes.
  expect(parcelFaults({ overlay_area: 1000, ...typed }, 2026)).toEqual(Object.fromEntries(keys))
})

test.each<[string, Partial<TaxBuilding>, string[]]>([
  ['a part exempt for a reason', { areaRatio: 0.5, claimForLiberation: '203' }, []],
  ['more than all of it exempt', { areaRatio: 1.5, claimForLiberation: '203' }, ['areaRatio']],
  ['a part without a reason', { areaRatio: 0.5 }, ['claimForLiberation']],
  ['a reason without a part', { claimForLiberation: '203' }, ['areaRatio']],
])('a building with %s', (_, typed, fields) => {
  // Only the fields are compared here, not which fault stands at them.
  expect(Object.keys(buildingFaults({ type: 'building', area: 100, ...typed }, 2026))).toEqual(fields)
})

const CODE = '999001'
/**
 * A price of 0 is what makes the area ask for one. With 5 Kč typed, the tax is 10,000 × 5 × 1.35 %
 * = 675.
 */
const field: TaxLandType = {
  type: 'A',
  landPrice: 0,
  taxRateAD: 1.35,
  taxRateEG: 0,
  plats: [{ _id: 'p', overlay_area: 10_000 }],
}
/**
 * Not farmland, so it needs no typed price and follows localCoefficient, not fieldCoefficient.
 */
const yard: TaxLandType = { type: 'G', landPrice: 3.8, taxRateEG: 0.35, plats: [{ _id: 'y', overlay_area: 1000 }] }
/**
 * It has bySize but no coefficient yet, so the size of the municipality is missing until it is
 * typed.
 */
const house: TaxBuilding = { _id: 'h', c_katuz: CODE, type: 'building', area: 100, taxRate: 3.5, bySize: true }
const records = { land: [{ c_katuz: CODE, isUnlisted: true, landTypes: [field, yard] }], buildings: [house] }

// Faults are listed in the order in which areaFaults builds them. With 1.2 for fields and 1.4 for
// size, the field gives 675 × 1.2 = 810 and the house 350 × 1.4 = 490.
test.each<[string, Omit<AreaChange, '_id'>, string[], number]>([
  ['nothing known', {}, ['price', 'sizeCoefficient'], 0],
  // 10,000 m² by 5 Kč by 1.35 %, the yard by 0.35 Kč, the house by 3.50 Kč
  ['its price and size', { price: 5, sizeCoefficient: 1 }, [], 675 + 350 + 350],
  ['a coefficient for the rest', { price: 5, sizeCoefficient: 1, localCoefficient: 2 }, [], 675 + 700 + 700],
  ['one for fields', { price: 5, sizeCoefficient: 1.4, fieldCoefficient: 1.2 }, [], 810 + 350 + 490],
  [
    'coefficients that no municipality may set',
    { price: 5, sizeCoefficient: 1, localCoefficient: 7, fieldCoefficient: 2 },
    ['localCoefficient', 'fieldCoefficient'],
    0,
  ],
])('an area that the list lacks, with %s', (_, area, faults, tax) => {
  const typed = { head: {}, parcels: {}, buildings: {}, areas: { [CODE]: { _id: CODE, ...area } } }
  const { land, buildings } = withTyped(records, typed, '460')
  expect(Object.keys(areaFaults(land[0], buildings))).toEqual(faults)
  // The parcels and the house have no faults of their own, and land and house share one code, so
  // the area's faults are counted once.
  expect(countFaults(land, buildings, 2026)).toBe(faults.length)
  if (!faults.length) expect(taxTotals(land, buildings).totalTax).toBeCloseTo(tax)
})

test('land of another office is in no other return', () => {
  // A typed office outweighs the one that the return is asked for, for land and buildings alike.
  const typed = { head: {}, parcels: {}, buildings: {}, areas: { [CODE]: { _id: CODE, regionOffice: '461' } } }
  expect(withTyped(records, typed, '460')).toEqual({ land: [], buildings: [] })
  expect(withTyped(records, typed, '461').land).toHaveLength(1)
})

test.each<[string, Omit<ParcelChange, '_id'>, object | undefined]>([
  [
    'an exemption without an end',
    { claimForLiberation: REASON, claimForLiberationArea: 10, builtArea: 5 },
    { claimForLiberation: REASON, claimForLiberationArea: 10 },
  ],
  [
    'one that ends this year',
    { claimForLiberation: REASON, claimForLiberationArea: 10, claimForLiberationLastYear: 2026 },
    { claimForLiberation: REASON, claimForLiberationArea: 10, claimForLiberationLastYear: 2026 },
  ],
  [
    'one that has ended',
    { claimForLiberation: REASON, claimForLiberationArea: 10, claimForLiberationLastYear: 2025 },
    undefined,
  ],
  ['an area without a reason', { claimForLiberationArea: 10 }, undefined],
])('of the return of 2025 the next one takes over %s', (_, typed, taken) => {
  const before = { parcels: { p: { _id: 'p', ...typed } }, buildings: {}, areas: { [CODE]: { _id: CODE, price: 5 } } }
  // The last year itself still counts, so an exemption until 2026 goes on into 2026. The built
  // area is dropped, since only the exemption's own fields are carried over, but the typed price
  // of the area stays.
  expect(stillHolding(before, 2026)).toEqual({ ...before, parcels: taken ? { p: { _id: 'p', ...taken } } : {} })
})

test('what was typed back to the record follows it again', () => {
  const record = { overlay_area: 1000, plat_code: '12', builtArea: null }
  // An emptied plat_code stays null because the record has "12", while null over null says nothing
  // new. Fields equal to the record come back undefined, which toEqual treats as absent.
  expect(onlyTyped({ _id: 'p', overlay_area: 1000, plat_code: null, builtArea: null }, record)).toEqual({
    _id: 'p',
    plat_code: null,
  })
})
