import { expect, test } from 'vitest'
import { begunOn, eachOnce } from './passedOnCrops.ts'

test('a crop that grew on through two divisions is one, and began on the first field', () => {
  const [sown, first, second, end] = [2, 4, 5, 7].map(month => new Date(2026, month, 1))
  const grown = (crop_id: string, valid_from: Date, valid_to: Date, passed_on = false) => ({
    crop_id,
    valid_from,
    valid_to,
    passed_on,
  })
  const barley = grown('barley', second!, end!)
  const before = grown('wheat', new Date(2024, 9, 1), new Date(2025, 7, 1))
  const all = [before, grown('barley', sown!, first!, true), grown('barley', first!, second!, true), barley]
  expect(eachOnce(all)).toEqual([before, barley])
  expect(begunOn(barley, all)).toEqual(sown)
  // the former field's own page has the same crop without its continuation
  expect(eachOnce(all.slice(0, 2))).toHaveLength(2)
  // a part turned out to have had another crop: the barley went on beside it
  const whole = all.slice(0, 2).map(crop => ({ ...crop, land_area_id: 'whole' }))
  const rye = { ...grown('rye', first!, end!), land_area_id: 'part' }
  expect(eachOnce([...whole, rye], ['whole'])).toEqual([whole[0], rye])
})

test('what a part of a divided field has by its group is one crop, though the former field has kept it', () => {
  const [sown, divided, end] = [new Date(2025, 8, 20), new Date(2026, 2, 2), new Date(2026, 7, 10)]
  const rape = { crop_id: 'rape', valid_from: sown, valid_to: end, land_areas_group_id: 'group' }
  const kept = { ...rape, valid_to: divided, passed_on: true, land_areas_group_id: undefined, land_area_id: 'whole' }
  const lastYear = { valid_from: new Date(2024, 8, 20), valid_to: new Date(2025, 7, 10) }
  const all = [rape, kept, { ...rape, ...lastYear }, { ...kept, ...lastYear, passed_on: false }]
  expect(eachOnce(all, ['whole'])).toEqual([all[0], all[2]])
  // beside the group's crop on the other half of a field
  expect(eachOnce([rape, { ...kept, passed_on: false }], [])).toHaveLength(2)
})
