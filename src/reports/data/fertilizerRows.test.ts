import { expect, test } from 'vitest'
import type { Activity } from '../../activities/data/activities.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import {
  countedNitrogen,
  countsMoreNitrogen,
  createReportRow,
  isInLimit,
  isOverLimit,
  type Registers,
} from './fertilizerRows.ts'

const registers = {
  fertilizer: () => ({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27 }),
} as unknown as Registers

/** Kilograms of LAV 27 a hectare. */
function spread(covered_area: number, dose: number, more: object = {}, land: object = {}): Activity {
  return {
    _id: String(dose),
    activity_type: 'fertilizing',
    from_date: new Date(2026, 2, 10),
    to_date: new Date(2026, 2, 10),
    land_areas: [{ land_area_id: 'A', covered_area, ...land }],
    inputs: [{ input_type: 'fertilizer', input_id: 'nitrate', dose, dose_unit: 'kg/ha' }],
    ...more,
  } as unknown as Activity
}
const wheat = { _id: 'wheat', crop_id: '105', valid_from: new Date(2025, 8, 20), valid_to: new Date(2026, 6, 31) }
const onHa = (covered_area: number) => ({ ...wheat, covered_area })
const mustard = { ...wheat, crop_id: '250', fertilizer: true }

test.each<[what: string, size: number, crop: object, works: Activity[], N: number, isOver: boolean]>([
  ['all of the field', 22.14, wheat, [spread(22.14, 600)], 162, false],
  ['all of it, before its hectares were corrected', 21, wheat, [spread(22.14, 600)], 162, false],
  ['a half, before it was drawn anew', 10.58, onHa(10.58), [spread(11.07, 600, {}, { full_area: 22.14 })], 81, false],
  ['all of a crop, beside which its field has got more land', 9, onHa(6), [spread(6, 600)], 162, false],
  ['one half after the other', 20, wheat, [spread(10, 600), spread(10, 600)], 162, false],
  ['too much', 20, wheat, [spread(20, 600), spread(20, 100)], 189, true],
  ['straw that is to rot', 20, wheat, [spread(20, 400), spread(20, 300, { straw_decomposition: true })], 108, false],
  ['an intercrop', 20, mustard, [spread(20, 600)], 0, false],
])('nitrogen that counts: %s', (_, size, crop, works, N, isOver) => {
  const land_area = { VYNOSHLADINA: [{ VYNOSHLADINAKOD: '1', PLATNOSTOD: '2015-01-01' }] }
  const field = { _id: 'A', size, land_area }
  const areas = { getAreaByActivityDate: () => size, getFieldAreaByActivityDate: () => size }
  const done = works.map(activity => ({ activity, land: field, part: 1 }))
  const row = createReportRow({ field, crop: crop as FieldCrop }, done, areas, registers)
  expect(countedNitrogen(row)).toBeCloseTo(N)
  expect(isOverLimit(row)).toBe(isOver)
})

test.each<[what: string, crop: string, dose: number, isIn: boolean, isOver: boolean]>([
  ['as much as each level allows', '96', 300, true, false],
  ['between the levels', '96', 400, false, false],
  ['more than any level allows', '96', 500, false, true],
])('on land without a yield level the range of limits decides what it can: %s', (_, crop_id, dose, isIn, isOver) => {
  const row = rowOf({ ...wheat, crop_id }, [spread(20, dose)])
  expect(row).toMatchObject({ nitrogenInputLimits: [90, 130], nitrogenInputError: expect.any(String) as string })
  expect([isInLimit(row), isOverLimit(row)]).toEqual([isIn, isOver])
})

test.each([
  ['what the law limits at no yield level', { ...wheat, crop_id: '253' }],
  ['an intercrop', mustard],
])('%s lacks no limit', (_, crop) => {
  const row = rowOf(crop, [spread(20, 400)])
  expect([row.nitrogenInputError, isInLimit(row), isOverLimit(row)]).toEqual([undefined, false, false])
})

test.each([
  ['a fertiliser that nobody knows any more', { input_id: 'gone', dose: 30, dose_unit: 't/ha' }],
  ['sacks that nobody has weighed', { input_id: 'nitrate', dose: 3, dose_unit: 'ks/ha' }],
  ['a dose that is still to be filled in', { input_id: 'nitrate', dose_unit: 'kg/ha' }],
  ['a fertiliser that is still to be filled in', undefined],
])('a crop is in order only when all that it got is counted: %s', (_, input) => {
  const inputs = input && [{ input_type: 'fertilizer', ...input }]
  const works = [spread(20, 100), spread(20, 0, { inputs })]
  const row = rowOf({ ...wheat, crop_id: '260' }, works)
  expect(row).toMatchObject({ nitrogenInputLimit: 230, averageN: 27 })
  expect([isInLimit(row), isOverLimit(row)]).toEqual([false, false])
})

test('of what isn’t counted the book names the days that it doesn’t list', () => {
  const autumn = new Date(2025, 9, 10)
  const manure = spread(20, 0, { from_date: autumn, inputs: [{ input_type: 'fertilizer', input_id: 'nitrate' }] })
  const works = [spread(20, 100), manure]
  const ofSpring = ({ _id }: Activity) => _id === '100'
  const daysNamed = [rowOf(wheat, works, ofSpring, () => true), rowOf(wheat, works, ofSpring), rowOf(wheat, works)]
  expect(daysNamed.map(row => row.uncounted)).toEqual([[autumn], undefined, undefined])
})

test.each([
  ['lime in sacks', { input_id: 'lime', dose: 3, dose_unit: 'ks/ha' }],
  ['lime without a dose', { input_id: 'lime', dose_unit: 't/ha' }],
  ['what was never spread', { input_id: 'gone', dose: 0, dose_unit: 't/ha' }],
])('%s has no nitrogen, whatever else nobody knows of it', (_, input) => {
  const works = [spread(20, 100), spread(20, 0, { inputs: [{ input_type: 'fertilizer', ...input }] })]
  expect(isInLimit(rowOf({ ...wheat, crop_id: '260' }, works))).toBe(true)
})

test.each([
  ['nitrogen', {}, true],
  ['nitrogen for straw that is to rot', { straw_decomposition: true }, false],
])('whether more counts than the listed works: %s that isn’t listed', (_, more, counts) => {
  const works = [spread(20, 100), spread(20, 300, more)]
  expect(countsMoreNitrogen(rowOf(wheat, works))).toBe(false)
  expect(countsMoreNitrogen(rowOf(wheat, works, ({ _id }) => _id === '100'))).toBe(counts)
})

type Which = (work: Activity) => boolean
function rowOf(crop: object, works: Activity[], shown?: Which, named?: Which) {
  const field = { _id: 'A', size: 20 }
  const areas = { getAreaByActivityDate: () => 20, getFieldAreaByActivityDate: () => 20 }
  const done = works.map(activity => ({ activity, land: field, part: 1 }))
  return createReportRow({ field, crop: crop as FieldCrop }, done, areas, knowsNitrate, shown, named)
}
const knowsNitrate = {
  fertilizer: (id: string) =>
    ({ nitrate: registers.fertilizer(id), lime: { _id: 'lime', NAZ: 'Vápenec', CH_N: 0, CH_CA: 50 } })[id],
} as unknown as Registers
