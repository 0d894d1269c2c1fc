/*
 * Checks what a field shows for a season, which of its crops clash, and when a further crop still
 * has room. Records come from one builder and lie on the same field unless a case says otherwise.
 * The clash cases also go through clashesAmong, so that both ways of telling a clash agree. The
 * last cases pin the usual end of a crop, by its name and its day of sowing.
 */
import { expect, test } from 'vitest'
import { instantAt } from '../../core/data/clock.ts'
import { dayOf, startOfDay } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { clashesAmong } from './clashes.ts'
import { usualEnd } from './season.ts'
import { byLatestEnd, cropsOfSeason, freeIn } from './seasonCrops.ts'

/**
 * The id doubles as crop_id. An end without a day falls on the first of its month, and without an
 * end valid_to is left out altogether. What is in `more` comes last and so overrides the field.
 */
const grown = (
  _id: string,
  from: [number, number, number?],
  to?: [number, number, number?],
  more?: Partial<FieldCrop>,
) =>
  ({
    _id,
    crop_id: _id,
    land_area_id: 'humna',
    valid_from: instantAt(...from),
    ...(to && { valid_to: instantAt(to[0], to[1], to[2] ?? 1) }),
    ...more,
  }) as FieldCrop

/**
 * Sorted beforehand, as the expected lists below are in this order: a missing end counts as the
 * earliest, which puts grass last.
 */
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
    cropsOfSeason(crops, year, { _id: 'humna' }, only).map(
      ({ fieldCrop, clashes }) => fieldCrop._id + (clashes ? '!' : ''),
    ),
  ).toEqual(shown)
})

// On 15 ha, 9 and 5 fit together, and a crop without an area takes the 10 that 5 leaves. Beside
// one on all 15 nothing is left, and 12 and 10 exceed the field by far.
test.each([
  ['each on a part of the field', 9, 5, ''],
  ['one on what the other leaves', undefined, 5, ''],
  ['both on all of it', undefined, 15, '!'],
  ['on more than there is', 12, 10, '!'],
])('two crops of a season: %s', (_, one, other, mark) => {
  // Equal dates make the two overlap for certain, so only their areas decide.
  const sown = [one, other].map((covered_area, i) => grown(`${i}`, [2026, 3], [2026, 8], { covered_area }))
  const told = cropsOfSeason(sown, 2026, { _id: 'humna', size: 15 }).map(({ clashes }) => (clashes ? '!' : ''))
  // A clash is mutual: both crops carry the mark or neither does.
  expect(told).toEqual([mark, mark])
  const landArea = { _id: 'humna', name: 'Za humny', size: 15 }
  const placed = sown.map((fieldCrop, index) => ({ ...fieldCrop, index, item: { landArea, year: 2026, fieldCrop } }))
  expect(clashesAmong(placed).size).toBe(mark ? 2 : 0)
})

const wheat = grown('winter wheat', [2026, 9, 25], [2027, 8, 31])
// In 2025 mustard ends on 1 November, so the land is free from the 2nd. Grass without an end
// leaves no day of 2027, and a season with no crops gives undefined too, not the whole year. Oats
// entered until 31 December count as gone after 31 August; wheat sown on 25 September then closes
// the gap on the 24th.
test.each([
  ['until what was sown in autumn', 2024, crops, '2024-01-01 2024-08-31'],
  ['after the last harvest', 2025, crops, '2025-11-02 2025-12-31'],
  ['nowhere beside what has no end', 2027, crops, undefined],
  ['in all of a free season', 2023, crops, undefined],
  ['between two crops', 2026, [grown('barley', [2026, 3], [2026, 8, 10]), wheat], '2026-08-11 2026-09-24'],
  [
    'after the usual harvest of a whole year',
    2026,
    [grown('oats', [2026, 1], [2026, 12, 31])],
    '2026-09-01 2026-12-31',
  ],
  ['not over a winter crop', 2026, [grown('oats', [2026, 1], [2026, 12, 31]), wheat], '2026-09-01 2026-09-24'],
])('a further crop can grow %s', (_, year, others, days) => {
  const free = freeIn(others, year)
  expect(free && `${dayOf(free.from)} ${dayOf(free.to)}`).toBe(days)
})

// Rape and mustard are sown on the same day in August: only the winter crop's name moves the start
// of autumn from September to August, and with it the end into the next year.
test.each([
  ['a winter crop ends in the year after its sowing', 'Pšenice ozimá', '2027-10-01', '2028-08-31'],
  ['rape is sown in August', 'Řepka ozimá', '2027-08-20', '2028-08-31'],
  ['an intercrop is not', 'Hořčice bílá', '2027-08-20', '2027-12-31'],
  ['a spring crop holds the field for its year', 'Ječmen jarní', '2027-03-01', '2027-12-31'],
])('%s', (_, name, sown, end) => {
  expect(dayOf(usualEnd(startOfDay(sown), name))).toBe(end)
})
