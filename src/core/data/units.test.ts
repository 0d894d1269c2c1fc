/*
 * Checks conversions between units, doses per hectare and the labels, with undefined standing for
 * a conversion that has no answer. The area matters only when one unit is per hectare and the
 * other is not.
 */
import { expect, test } from 'vitest'
import { addTexts } from '../../platform/data.ts'
import { TillingTypes } from './tables/tillingTypes.ts'
import { Units } from './units.ts'

// Two tonnes on 4 ha are 2,000 kg, divided by 4 to give 500 kg/ha. Equal units return before the
// area or the kind is looked at, which is why VJ converts to itself although it has no measure.
test.each([
  ['t', 'kg', 2.5, undefined, 2500],
  ['ml', 'l', 750, undefined, 0.75],
  ['g/ha', 'kg/ha', 40, undefined, 0.04],
  ['t', 'kg/ha', 2, 4, 500],
  ['l/ha', 'ml', 0.4, 10, 4000],
  ['kg', 'kg', 5, 0, 5],
  ['ks/ha', 'ks', 80_000, 1.5, 120_000],
  ['VJ', 'VJ', 3, 2, 3],
  ['t/ha', 't', 6, 0, 0],
  ['t', 't/ha', 6, 0, undefined], // no land to spread it over
  ['l', 'kg', 1, 1, undefined], // depends on the density
  ['ks', 'kg/ha', 1, 1, undefined],
  ['VJ', 'ks', 1, 1, undefined],
])('%s as %s: %d on %s ha gives %s', (from, to, value, area, expected) => {
  const converted = Units.convert(from, to, value, area)
  if (expected === undefined) expect(converted).toBeUndefined()
  else expect(converted).toBeCloseTo(expected, 9)
})

// The amount is divided only for a known absolute unit and an area other than zero: 100 kg on 4 ha
// become 25 kg/ha, the other rows come back unchanged.
test.each([
  [100, 'kg', 4, { dose: 25, dose_unit: 'kg/ha' }],
  [3, 'VJ', 2, { dose: 3, dose_unit: 'VJ' }],
  [3, 'kg/ha', 2, { dose: 3, dose_unit: 'kg/ha' }],
  [100, 'kg', 0, { dose: 100, dose_unit: 'kg' }],
])('%d %s on %d ha', (dose, unit, area, expected) => {
  expect(Units.transformToRelative(dose, unit, area)).toEqual(expected)
})

test('a dose in the nutrient balance is in kilograms or litres', () => {
  expect(Units.weightToBaseValue(0.3, 't/ha')).toBe(300)
  expect(Units.weightToBaseValue(250, 'ml')).toBe(0.25)
  expect(Units.weightToBaseValue(7, 'ks')).toBe(7)
})

// Walks through the unit tables themselves, so a unit added there without its absolute counterpart
// fails here.
test('what a store may hold can be taken to a field, and any dose has an absolute unit', () => {
  for (const { value } of Units.ALL_STORE) expect(Units.ABSOLUTE_UNIT_VALUES).toContain(value)
  for (const value of Units.ALL_VALUES) expect(Units.ABSOLUTE_UNIT_VALUES).toContain(Units.getAbsoluteUnit(value))
})

// The texts are added after the modules were loaded, so a label fixed at import would miss them.
// Codes are matched in lower case, while tilling types are found by number and not by the text
// '2'.
test('labels are read when they are shown', () => {
  addTexts('cs', { 'common.units.kg/ha': 'kg/ha', 'packages.farm-lib.TillingTypes.2': 'Orba' })
  expect(Units.getUnitTranslation('KG/HA')).toBe('kg/ha')
  expect(Units.getUnitTranslation('m2')).toBe('')
  expect(TillingTypes.ALL[1].label).toBe('Orba')
  expect([TillingTypes.getLabel(2), TillingTypes.getLabel('2'), TillingTypes.getLabel(11)]).toEqual(['Orba', '', ''])
})
