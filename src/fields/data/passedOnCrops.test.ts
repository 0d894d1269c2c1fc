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
})
