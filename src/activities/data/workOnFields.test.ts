import { expect, test } from 'vitest'
import type { Activity } from './activityRecords.ts'
import { hectaresOn, workOnFields } from './workOnFields.ts'

const work = {
  land_areas: [
    { land_area_id: 'lan', covered_area: 30 },
    { land_area_id: 'hon', covered_area: 10 },
  ],
  inputs: [
    { input_type: 'fertilizer', dose: 8, dose_unit: 't' },
    { input_type: 'fertilizer', dose: 200, dose_unit: 'kg/ha' },
    { input_type: 'pasture', dose: 4, dose_unit: 'ks' },
  ],
  activity_data: { yield: 240, yield_unit: 't' },
  water: { amount: 400, unit: 'l' },
  fuel: { consumed: 300, unit: 'l' },
} as unknown as Activity

const amountsOf = ({ inputs, activity_data, water, fuel }: Activity) => [
  ...(inputs ?? []).map(({ dose }) => dose),
  activity_data?.yield,
  water?.amount,
  fuel?.consumed,
]

test('a part of a field that was divided since has its share of what was done there before', () => {
  const shares = new Map([['lan', 1 / 3]])
  expect(amountsOf(workOnFields(work, ['part', 'lan'], shares))).toEqual([2, 200, 4, 60, 100, 75])
  expect(hectaresOn(work, ['part', 'lan'], shares)).toBe(10)
})

test.each([
  ['one of its fields', ['hon'], work, [2, 200, 4, 60, 100, 75]],
  ['all of them', ['hon', 'lan'], work, [8, 200, 4, 240, 400, 300]],
  [
    'land that nobody has measured',
    ['hon'],
    { ...work, land_areas: [{ land_area_id: 'hon' }] },
    [8, 200, 4, 240, 400, 300],
  ],
  [
    'one, with fuel told by the hectare',
    ['hon'],
    { ...work, fuel: { consumed: 9, unit: 'l/ha' } },
    [2, 200, 4, 60, 100, 9],
  ],
  ['one, with fuel from before it had a unit', ['hon'], { ...work, fuel: { consumed: 300 } }, [2, 200, 4, 60, 100, 75]],
])('the amounts of a work on %s', (_, fields, done, amounts) => {
  expect(amountsOf(workOnFields(done as Activity, fields))).toEqual(amounts)
})
