import { expect, test } from 'vitest'
import { instantAt } from '../../core/data/clock.ts'
import { dayOf, startOfDay } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { usualEnd } from './season.ts'
import { byLatestEnd, cropsOfSeason, freeSince } from './seasonCrops.ts'

const grown = (_id: string, from: [number, number], to?: [number, number], more?: Partial<FieldCrop>) =>
  ({
    _id,
    crop_id: _id,
    land_area_id: 'humna',
    valid_from: instantAt(...from),
    ...(to && { valid_to: instantAt(...to, 1) }),
    ...more,
  }) as FieldCrop

const crops = [
  grown('wheat', [2024, 9], [2025, 8]),
  grown('mustard', [2025, 8], [2025, 11]),
  grown('barley', [2026, 3], [2026, 8]),
  grown('grass', [2026, 8]),
  grown('of the group', [2026, 5], [2026, 9], { land_area_id: undefined, land_areas_group_id: 'hon' }),
].sort(byLatestEnd)

test.each([
  // wheat is harvested on the day on which mustard is sown: both hold then
  [2025, undefined, ['mustard!', 'wheat!']],
  // what was sown in autumn stands in both seasons
  [2024, undefined, ['wheat']],
  // what has no end comes last; a group's crop clashes with none of the field's own
  [2026, undefined, ['of the group', 'barley!', 'grass!']],
  [2027, undefined, ['grass']],
  // a clash is told also when the other crop is left out
  [2025, 'wheat', ['wheat!']],
])('season %d, only %s: %j', (year, only, shown) => {
  expect(
    cropsOfSeason(crops, year, only).map(({ fieldCrop, clashes }) => fieldCrop._id + (clashes ? '!' : '')),
  ).toEqual(shown)
})

test.each([
  [2024, ''], // wheat holds the field until the next year
  [2025, '2025-11-02'],
  [2026, ''], // grass has no end
  [2023, ''], // all of the season is free
])('a further crop of %d begins on "%s"', (year, day) => {
  expect(dayOf(freeSince(crops, year))).toBe(day)
})

test.each([
  ['a winter crop ends in the year after its sowing', 'Pšenice ozimá', '2027-10-01', '2028-08-31'],
  ['rape is sown in August', 'Řepka ozimá', '2027-08-20', '2028-08-31'],
  ['an intercrop is not', 'Hořčice bílá', '2027-08-20', '2027-12-31'],
  ['a spring crop holds the field for its year', 'Ječmen jarní', '2027-03-01', '2027-12-31'],
])('%s', (_, name, sown, end) => {
  expect(dayOf(usualEnd(startOfDay(sown), name))).toBe(end)
})
