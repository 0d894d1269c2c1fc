/*
 * Checks which hectares a field had on a past day, from registry versions, the farmer's own
 * measurings and what finished works have noted. Most cases measure a sample field with
 * `measuredByFarmer`, spread the result over it and ask again through `hectaresOn` or
 * `hasNotedWrong`. The cases share the registry versions below and a clock that stands still.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { hasNotedWrong, hectaresForWork, hectaresOn, measuredByFarmer } from './pastLand.ts'

// A small change without a `since` begins a version on the current day, so today has to equal the
// last of `days` for the new size to show there and not earlier.
vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-10-15T09:00Z') })
afterAll(() => void vi.useRealTimers())

const on = (covered_area: number, more: object = {}) => [{ land_area_id: 'A', covered_area, ...more }]

test.each<[what: string, work: Parameters<typeof hectaresForWork>[1], known: number | undefined, hectares: unknown]>([
  ['a part of what the field measures', { land_areas: on(5) }, 21, 21],
  ['all of a field that was corrected to less', { land_areas: on(22.14) }, 21, 22.14],
  ['a part of a field that was drawn anew since', { land_areas: on(5, { full_area: 22.14 }) }, 10.58, 22.14],
  ['other land', { land_areas: [{ land_area_id: 'B', covered_area: 30, full_area: 30 }] }, 21, 21],
  ['land that nobody has measured', { land_areas: on(5) }, undefined, undefined],
])('%s', (_, work, known, hectares) => {
  // Worked hectares are a lower bound: 22.14 worked beats 21 known. Without any known or noted
  // size the result stays undefined, though 5 were worked.
  expect(hectaresForWork({ _id: 'A' }, work, known)).toBe(hectares)
})

test('the registry measures its land itself', () => {
  const work = { land_areas: on(4, { full_area: 9 }) }
  // `can_update` makes the noted 9 irrelevant, so the result is the larger of 5 known and 4
  // worked.
  expect(hectaresForWork({ _id: 'A', can_update: true }, work, 5)).toBe(5)
})

/**
 * Oldest first, as `versionsOf` takes the last for the current one; without an end it still holds.
 */
const PARCELAVERZE = [
  { PARCELAVERZEOD: '2015-05-01', PARCELAVERZEDO: '2025-03-09', VYMERA: '6.00' },
  { PARCELAVERZEOD: '2025-03-10', VYMERA: '3.00' },
]
const parcel = { PARCELAVERZE }
const days = ['2024-06-01', '2026-06-01', '2026-10-15'].map(day => new Date(day))

// 3 equals the last version's '3.00', so the versions count even without `can_update`. 3.2 does
// not, so they are ignored and each day gets the field's size.
test.each([
  ['follows the registry', true, 3, 6],
  ['has stopped following it', false, 3, 6],
  ['was measured by the farmer on an unknown day', false, 3.2, 3.2],
])('a field that %s has had so many hectares before', (_, can_update, size, hectares) => {
  // work may be written down for a day before the first that anybody knows of
  for (const day of [new Date('2014-06-01'), days[0]!])
    expect(hectaresOn({ can_update, size, parcel }, day)).toBe(hectares)
})

const numbered = [...PARCELAVERZE.slice(0, 1), { ...PARCELAVERZE[1], PARCELAVERZEDO: '2026-07-31' }]
/**
 * 3.00 and 3.01 pass for one measuring of the same land, so a correction to 2 changes both and
 * leaves the 6.
 */
const numberedAnew = { PARCELAVERZE: [...numbered, { PARCELAVERZEOD: '2026-08-01', VYMERA: '3.01' }] }
test.each<
  [what: string, field: Parameters<typeof measuredByFarmer>[0], sizes: number[], had: number[], since?: string]
>([
  ['a corner is moved', { can_update: true, size: 3, parcel }, [3.01], [6, 3, 3.01]],
  ['a corner is moved and put back', { can_update: true, size: 3, parcel }, [3.01, 3], [6, 3, 3]],
  ['the hectares were wrong', { can_update: true, size: 3, parcel }, [2], [6, 2, 2]],
  ['they were wrong for two measurings', { can_update: true, size: 3.01, parcel: numberedAnew }, [2], [6, 2, 2]],
  ['what was no mistake is put right', { can_update: true, size: 3, parcel }, [6, 3], [6, 3, 3]],
  ['some land is gone', { can_update: true, size: 3, parcel }, [2], [6, 3, 2], '2026-09-01'],
  ['it was gone before the registry measured', { can_update: true, size: 3, parcel }, [2], [2, 2, 2], '2024-01-01'],
  ['no registry knows the field', { size: 3 }, [2], [2, 2, 2]],
  ['he had measured it on an unknown day', { can_update: false, size: 3.2, parcel }, [3.21], [3.21, 3.21, 3.21]],
])('a field keeps what was right when the farmer measures it: %s', (_, field, sizes, had, since) => {
  // Each step builds on the one before. After 3 became 6 the last version still carries '3.00' as
  // `registered`, so going back to 3 does not touch the older 6.
  const measured = sizes.reduce(
    (so, size) => ({ ...so, ...measuredByFarmer(so, size, since ? new Date(since) : undefined) }),
    field,
  )
  expect(days.map(day => hectaresOn(measured, day))).toEqual(had)
})

test.each<[what: string, field: Parameters<typeof measuredByFarmer>[0], size: number, noted: object, wrong: boolean]>([
  ['a part of hectares that were wrong', { size: 10 }, 5, { covered_area: 5, full_area: 10 }, true],
  ['all that there was', { size: 10 }, 12, { covered_area: 10, full_area: 10 }, false],
  ['a part, and it is measured a little otherwise', { size: 10 }, 9.6, { covered_area: 5, full_area: 10 }, false],
  ['a part of other land that it was then', { size: 10 }, 5, { covered_area: 5, full_area: 22 }, false],
  ['a part of what the registry had', { size: 3, parcel }, 2, { covered_area: 2, full_area: 6 }, false],
])('a work has noted wrong hectares or not: %s', (_, field, size, noted, wrong) => {
  const now = { ...field, ...measuredByFarmer(field, size) }
  // On this day the registry sample had 6, which a correction from 3 to 2 leaves alone, so a note
  // of 6 was right.
  expect(hasNotedWrong(noted, days[0]!, field, now)).toBe(wrong)
  // since a day there is less or more land
  expect(hasNotedWrong(noted, days[0]!, field, { ...field, ...measuredByFarmer(field, size, days[1]) })).toBe(false)
})
