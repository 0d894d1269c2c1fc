/*
 * Checks how the crop plan turns typed days into the period of a crop, for one season and for
 * several, and what happens where another crop takes a former one's place. Clashes between planned
 * crops and what an edit keeps of a crop are covered too. The functions are called directly on
 * cells built here, without a server, and periods are mostly compared as days in text.
 */
import { expect, test } from 'vitest'
import { instantAt } from '../../core/data/clock.ts'
import { dayOf, endOfDay } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { type BulkEditItem, type CropPeriod, periodAfterFormer, periodOf } from './cells.ts'
import { clashesAmong } from './clashes.ts'
import { sownBy } from './edits.ts'

/**
 * Months count from 1 here, so "2024-09-15" is passed on as 2024, 9, 15.
 */
const day = (text: string) => instantAt(...(text.split('-').map(Number) as [number, number, number]))
/**
 * All cells lie on the same field, so only their days can tell them apart. Without a crop the key
 * is left out altogether.
 */
const cell = (year: number, fieldCrop?: Partial<FieldCrop>): BulkEditItem => ({
  year,
  landArea: { _id: 'humna', name: 'Za humny', size: 12, land_area: undefined },
  ...(fieldCrop && { fieldCrop: { _id: 'wheat', ...fieldCrop } as FieldCrop }),
})

// With `oneSeason` false the typed year is dropped. In a cell of 2026 the wheat would run from
// 2026-09-15 to 2026-07-31; as that ends before it begins, the end moves on to 2027.
test.each<[what: string, year: number, from: string, to: string, oneSeason: boolean, becomes: string]>([
  ['full dates hold as they are', 2024, '2024-09-15', '2025-07-31', true, '2024-09-15 2025-07-31'],
  ['day and month go to the season of each cell', 2026, '2024-03-01', '2024-12-31', false, '2026-03-01 2026-12-31'],
  ['winter wheat ends in the year after its sowing', 2026, '2024-09-15', '2024-07-31', false, '2026-09-15 2027-07-31'],
  ['29 February is the 28th elsewhere', 2025, '2024-02-29', '2024-10-01', false, '2025-02-28 2025-10-01'],
])('%s', (_, year, from, to, oneSeason, becomes) => {
  const { valid_from, valid_to } = periodOf(cell(year), { valid_from: day(from), valid_to: day(to) }, oneSeason)
  expect(`${dayOf(valid_from)} ${dayOf(valid_to)}`).toBe(becomes)
  // the last day counts whole
  expect(valid_to!.getTime() - day(dayOf(valid_to)).getTime()).toBe(86_399_999)
})

test.each([
  ['ticked in the year of its harvest, winter wheat keeps its years', 2025],
  ['as it does ticked in the year of its sowing', 2024],
])('%s', (_, year) => {
  // Both years come from the crop and not from the cell: it was sown in 2024 and harvested in
  // 2025, so the typed 1 October and 10 August land in those years.
  const wheat = cell(year, { valid_from: day('2024-09-15'), valid_to: day('2025-07-31') })
  const { valid_from, valid_to } = periodOf(
    wheat,
    { valid_from: day('2026-10-01'), valid_to: day('2026-08-10') },
    false,
  )
  expect(`${dayOf(valid_from)} ${dayOf(valid_to)}`).toBe('2024-10-01 2025-08-10')
})

type Days = [from: string, to?: string]
// "Put right" stands for undefined: no second crop begins, and the entry that is there is changed
// as a whole. That happens where it was sown for this very season, or where the new crop would not
// begin later than the former. Otherwise the new one takes over the former's end, and where there
// is none, the usual end of an annual crop: sown on 2026-09-20, it stays until 2027-08-31.
test.each<[what: string, grown: Days, year: number, said: Days | [], oneSeason: boolean, after: string]>([
  ['a meadow becomes a field with the season', ['2015-05-01'], 2027, [], true, '2027-01-01 2027-12-31'],
  ['on the day that is said', ['2015-05-01'], 2027, ['2027-04-20', '2027-12-31'], true, '2027-04-20 2027-12-31'],
  ['on that day of each of several seasons', ['2015-05-01'], 2028, ['2027-04-20'], false, '2028-04-20 2028-12-31'],
  [
    'what is sown in autumn stands over the winter',
    ['2015-05-01'],
    2026,
    ['2026-09-20'],
    true,
    '2026-09-20 2027-08-31',
  ],
  ['the other crop ends as clover would have', ['2024-04-10', '2028-08-31'], 2027, [], true, '2027-01-01 2028-08-31'],
  ['it is said to have been there always', ['2015-05-01'], 2027, ['2015-05-01'], true, 'put right'],
  ['spring barley of the season', ['2027-03-01', '2027-08-31'], 2027, [], true, 'put right'],
  ['a meadow in its first season', ['2027-04-01'], 2027, [], true, 'put right'],
  ['wheat that was sown in autumn for the season', ['2026-10-01', '2027-08-31'], 2027, [], true, 'put right'],
  ['the same in the season of its sowing', ['2026-10-01', '2027-08-31'], 2026, [], true, 'put right'],
  ['wheat without an end after its first harvest', ['2025-10-01'], 2027, [], true, '2027-01-01 2027-12-31'],
])('another crop in place of one that grows there: %s', (_, [from, to], year, said, oneSeason, after) => {
  const item = cell(year, { crop_id: '426', valid_from: day(from), ...(to && { valid_to: endOfDay(to) }) })
  const [valid_from, valid_to] = said.map(text => text && day(text)) as Date[]
  const asked = (crop_id?: string) => periodAfterFormer(item, { crop_id, valid_from, valid_to }, oneSeason)
  const period = asked('96')
  expect(period ? `${dayOf(period.valid_from)} ${dayOf(period.valid_to)}` : 'put right').toBe(after)
  // Neither the same crop nor an edit that names no crop may split the entry in two.
  expect([asked('426'), asked()], 'no other crop').toEqual([undefined, undefined])
})

test('a crop in place of a meadow that was ticked with two seasons is there in both', () => {
  // The beginning is reckoned in `year` and the end in `lastYear`, so one period spans both
  // seasons.
  const meadow = { ...cell(2027, { crop_id: '426', valid_from: day('2015-05-01') }), lastYear: 2028 }
  const daysOf = (said: CropPeriod) => {
    const { valid_from, valid_to } = periodAfterFormer(meadow, { crop_id: '433', ...said }, false)!
    return `${dayOf(valid_from)} ${dayOf(valid_to)}`
  }
  expect(daysOf({})).toBe('2027-01-01 2028-12-31')
  // Day and month are kept while the years differ: 20 April goes to 2027 and 31 October to 2028.
  expect(daysOf({ valid_from: day('2027-04-20'), valid_to: day('2027-10-31') })).toBe('2027-04-20 2028-10-31')
})

test('crops planned for two seasons of one field clash with each other', () => {
  // The index is the year, so the clashes found can be read as years.
  const placed = (year: number, from: string, to?: string) => ({
    item: cell(year),
    index: year,
    valid_from: day(from),
    valid_to: to ? day(to) : undefined,
  })
  // The first crop has no end and therefore reaches into 2025, and both are reported. Below it
  // ends in October 2024, before the other begins.
  expect([...clashesAmong([placed(2024, '2024-03-01'), placed(2025, '2025-03-01', '2025-10-01')])]).toEqual([
    2024, 2025,
  ])
  expect(clashesAmong([placed(2024, '2024-03-01', '2024-10-01'), placed(2025, '2025-03-01')]).size).toBe(0)
})

test('ticking straw for many crops keeps all else of each; a crop chosen anew keeps nothing', () => {
  const before = cell(2024, {
    crop_id: '1',
    varieties: [{ variety: 'Adéla', share: 100 }],
    nitro: { q_1_430: true },
  }).fieldCrop
  // The empty list of varieties does not wipe out those of the crop, and the tick for straw joins
  // the answer already in `nitro`.
  expect(sownBy({ nitro: { fertilizer_straw: true }, varieties: [] }, before)).toMatchObject({
    crop_id: '1',
    varieties: [{ variety: 'Adéla', share: 100 }],
    nitro: { q_1_430: true, fertilizer_straw: true },
  })
  // Varieties and `nitro` belonged to the former crop, so nothing but the new crop's number may
  // remain.
  expect(sownBy({ crop_id: '2' }, before)).toEqual({ crop_id: '2' })
})
