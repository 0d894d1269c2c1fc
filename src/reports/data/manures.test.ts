/*
 * Checks how manureRow counts the manure and nitrogen of a herd in a period, and how manureSums
 * judges the totals. A herd passes from the small tables below through manureRow, which returns
 * either a row or a word saying why nothing can be counted; hence the casts where a row is
 * expected. Later tests vary the days of the stay, then the period, and last the sums against the
 * limits.
 */
import { expect, test } from 'vitest'
import type { LandStats } from '../../core/data/landBlocks.ts'
import type { ActivityInput } from './fertilizerInputs.ts'
import { calendarYear, judgedYear, type ManureRow, manureRow, manureSums, type ManureTables } from './manures.ts'

/**
 * Facts and fertilizers are keyed by the kind of stall. Kind 1 has both, 2 has no tonnes and 3 has
 * tonnes but no fertilizer, so each gap can be tried alone.
 */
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
  // At this weight 10 heads are 2500 kg and come out as 5 units, so a unit is 500 kg.
  feedingCategory: Kod => ({ Kod, PrumernaHmotnost: 250 }),
  // In per cent: a tonne of dung holds 5 kg of nitrogen.
  nitrogenIn: id => (id === 'dung' ? 0.5 : undefined),
}
const of2025 = calendarYear(2025)
/**
 * Lasts the whole year, so the yearly amounts aren't cut down by days.
 */
const year = { _id: 'work', from_date: new Date(2025, 0, 1), to_date: new Date(2025, 11, 31, 23, 59) }
/**
 * What stands before the dash comes back as the barn, what follows it picks the animals from the
 * tables.
 */
const herd = (number: number, number_unit: string, stalling_type = 1, code = '9') =>
  ({ livestock: { feeding_category_id: `CZ1/4-${code}`, number, number_unit, stalling_type } }) as ActivityInput

test.each([
  ['heads by their weight', herd(10, 'ks'), 5],
  ['livestock units as they are', herd(10, 'VJ'), 10],
])('%s', (_, input, units) => {
  const row = manureRow(year, input, tables, of2025) as ManureRow
  expect(row).toMatchObject({ barn: 'CZ1/4', animal_name: 'Dojnice', days_in_stall: 365, animal_units: units })
  // For 10 heads 5 × 13 = 65 t, and with 5 kg in each tonne 325 kg of nitrogen.
  const tonnes = units * 13
  expect(row.yearly_manures_production).toBeCloseTo(tonnes, 9)
  expect(row.nitrogen_input_kg).toBeCloseTo(tonnes * 5, 9)
})

test.each([
  ['a stall that gives no manure by the decree', 'norm', herd(10, 'ks', 2)],
  ['a manure that the register lacks', 'norm', herd(10, 'ks', 3)],
  ['animals that the decree does not know', 'norm', herd(10, 'ks', 1, '99')],
  ['a herd that nobody has counted', 'number', herd(0, 'ks')],
  ['a stall without animals', 'animals', {}],
])('%s can’t be counted, and the book says why: %s', (_, why, input) =>
  expect(manureRow(year, input, tables, of2025)).toBe(why),
)

/**
 * A text with a time but no zone is read as local time, so days begin at local midnight wherever
 * the tests run.
 */
const stood = (from: string, to: string) => ({ _id: 'work', from_date: new Date(from), to_date: new Date(to) })
const cows = { ...tables, feedingCategory: (Kod: string) => ({ Kod, PrumernaHmotnost: 650 }) }
/** Counted on paper: cows of 1.3 units that give 13 t a year. */
test.each([
  ['a summer', 50, '2026-05-01T00:00', '2026-10-31T00:00', 2026, 183, 423.66],
  ['of a winter the days after New Year', 100, '2025-11-01T00:00', '2026-04-30T00:00', 2026, 119, 550.99],
  ['and those before it', 100, '2025-11-01T00:00', '2026-04-30T00:00', 2025, 61, 282.44],
  ['a year between two others', 1, '2025-06-01T00:00', '2027-06-01T00:00', 2026, 365, 16.9],
  // 16 days of October, 30 of November, 24 of December
  ['whole days', 50, '2026-10-16T00:00', '2026-12-24T23:59', 2026, 70, 162.05],
  ['of them those after New Year', 50, '2026-12-30T00:00', '2027-01-02T23:59', 2027, 2, 4.63],
  ['and before it', 50, '2026-12-30T00:00', '2027-01-02T23:59', 2026, 2, 4.63],
  ['ends at midday count like ends at midnight', 50, '2026-05-01T08:00', '2026-10-31T12:00', 2026, 183, 423.66],
])('%s: %d cows from %s to %s in %d', (_, count, from, to, of, days, tonnes) => {
  // For the summer: 50 × 1.3 × 13 = 845 t a year, and 845 × 183 / 365 = 423.66 t. An end at
  // midnight doesn't count its day, one at 23:59 does.
  const row = manureRow(stood(from, to), herd(count, 'ks'), cows, calendarYear(of)) as ManureRow
  expect(row.days_in_stall).toBe(days)
  // Two places, as the expected tonnes are rounded to hundredths.
  expect(row.yearly_manures_production).toBeCloseTo(tonnes, 2)
})

test('a herd of another year, or one that came and left on a day, has no days', () => {
  // The first stay ends before 2026 begins; the second lies in 2026 but ends at the minute it
  // starts.
  const [before, day] = [stood('2025-01-01', '2025-03-01'), stood('2026-03-01T08:00', '2026-03-01T08:00')]
  for (const work of [before, day]) expect(manureRow(work, herd(1, 'ks'), cows, calendarYear(2026))).toBe('time')
})

test.each([
  ['a year that has ended', calendarYear(2025), 'ended'],
  ['the running one', calendarYear(2026), 'running'],
  ['half a year', { from: calendarYear(2025).from, to: new Date('2025-06-30T23:59') }, undefined],
  ['two years', { from: calendarYear(2024).from, to: calendarYear(2025).to }, undefined],
] as const)('%s is judged as: %s', (_, period, judged) => {
  // The present day is handed in, so the outcome doesn't depend on when the tests run.
  expect(judgedYear(period, new Date('2026-12-25T10:00'))).toBe(judged)
  // Without a judged year the verdict is left out altogether; a false would read as a rule that
  // was broken.
  if (!judged) expect(manureSums([], undefined, judged)).not.toHaveProperty('dzes6_passed')
})

/**
 * Only the two amounts that the verdicts rest on, hence the cast.
 */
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
  // On 25 ha 4249 kg are 169.96 kg/ha and pass, while 4250 kg are just 170 and fail. On 20 arable
  // hectares 100.1 t are 5.005 t/ha and pass, while 100 t are just 5 and fail. With no hectares
  // both are false.
  expect(manureSums(rows, stats, 'ended')).toMatchObject({ nitrogen_rule_passed: nitrogen, dzes6_passed: dzes6 })
})
