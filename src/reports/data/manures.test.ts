import { expect, test } from 'vitest'
import type { LandStats } from '../../core/data/landBlocks.ts'
import type { ActivityInput } from './fertilizerInputs.ts'
import { type ManureRow, manureRow, manureSums, type ManureTables } from './manures.ts'

const tables: ManureTables = {
  animals: [
    {
      _id: 'cows',
      name: 'Dojnice',
      feeding_category_ids: ['9'],
      facts: { 1: 13, 3: 21 },
      // the register lacks the slurry
      fertilizer: [{ a1A_types_id: 1, fertilizer_id: 'dung' }],
    },
  ],
  stalls: [
    { value: 1, label: 'Stelivové ustájení, denní odkliz' },
    { value: 2, label: 'Hluboká podestýlka' },
    { value: 3, label: 'Bezstelivové ustájení' },
  ],
  feedingCategory: Kod => ({ Kod, PrumernaHmotnost: 250 }),
  nitrogenIn: id => (id === 'dung' ? 0.5 : undefined),
}
const year = { _id: 'work', from_date: new Date(2025, 0, 1), to_date: new Date(2025, 11, 31, 23, 59) }
const herd = (number: number, number_unit: string, stalling_type = 1, code = '9') =>
  ({ livestock: { feeding_category_id: `CZ1/4-${code}`, number, number_unit, stalling_type } }) as ActivityInput

test.each([
  ['heads by their weight', herd(10, 'ks'), 5],
  ['livestock units as they are', herd(10, 'VJ'), 10],
])('%s', (_, input, units) => {
  const row = manureRow(year, input, tables)!
  expect(row).toMatchObject({ barn: 'CZ1/4', animal_name: 'Dojnice', days_in_stall: 364, animal_units: units })
  const tonnes = (units / 365) * 364 * 13
  expect(row.yearly_manures_production).toBeCloseTo(tonnes, 9)
  expect(row.nitrogen_input_kg).toBeCloseTo(tonnes * 5, 9)
})

test.each([
  ['a stall that gives no manure by the decree', herd(10, 'ks', 2)],
  ['a manure that the register lacks', herd(10, 'ks', 3)],
  ['animals that the decree does not know', herd(10, 'ks', 1, '99')],
])('%s can’t be counted', (_, input) => expect(manureRow(year, input, tables)).toBeUndefined())

const gave = (tonnes: number, nitrogen: number) =>
  [{ yearly_manures_production: tonnes, nitrogen_input_kg: nitrogen }] as ManureRow[]
const land = (hectares: number, arable?: number): LandStats => ({
  land_area_ha: hectares,
  land_area_types: arable ? { R: { number: arable, unit: 'ha', title: 'orná půda' } } : {},
})
test.each([
  ['just below and just above the limits', gave(100.1, 4249), land(25, 20), true, true],
  ['exactly at both limits', gave(100, 4250), land(25, 20), false, false],
  ['a farm whose land nobody knows', gave(100, 4250), land(0), false, false],
])('%s', (_, rows, stats, nitrogen, dzes6) => {
  expect(manureSums(rows, stats)).toMatchObject({ nitrogen_rule_passed: nitrogen, dzes6_passed: dzes6 })
})
