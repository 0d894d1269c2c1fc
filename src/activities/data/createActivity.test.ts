/*
 * Checks what a new form starts with, and when hectares count as told, by comparing plain objects
 * without any stored records.
 */
import { expect, test } from 'vitest'
import { areCoveredAreasSetProperly, createActivity } from './createActivity.ts'

const from_date = new Date(2026, 4, 1, 8)
const to_date = new Date(2026, 4, 1, 10)

// Only the fields listed are compared, so the current time in the others doesn't matter. From 8 to
// 10 o'clock is 7,200,000 ms; without an end the duration stays 0.
test.each([
  [
    { activity_type: 'harvesting', from_date, to_date },
    { activity_data: { yield_unit: 't/ha' }, duration: 7_200_000 },
  ],
  [
    { activity_type: 'movingToField', from_date },
    { activity_data: { unit: 't' }, duration: 0 },
  ],
  [
    { activity_type: 'pasturing', feeding_category_id: 'CZ1/1-5', land_areas_ids: ['A'] },
    {
      inputs: [{ input_type: 'pasture', livestock: { feeding_category_id: 'CZ1/1-5' } }],
      land_areas: [{ land_area_id: 'A', covered_area: 0 }],
    },
  ],
  [{}, { activity_type: 'not_selected', machine_id: null, land_areas: [], inputs: [] }],
])('a form begun with %o', (given, expected) => expect(createActivity(given)).toMatchObject(expected))

// A single 0 makes the answer false, and so does having no land at all.
test.each([
  [{ land_areas: [{ covered_area: 2 }], land_areas_groups: [{ covered_area: 1 }] }, true],
  [{ land_areas: [{ covered_area: 2 }, { covered_area: 0 }] }, false],
  [{ land_areas: [], land_areas_groups: null }, false],
])('hectares of %o are told: %s', (activity, told) => expect(areCoveredAreasSetProperly(activity)).toBe(told))
