import { expect, test } from 'vitest'
import { hectaresForWork, hectaresOn } from './pastLand.ts'

const on = (covered_area: number, more: object = {}) => [{ land_area_id: 'A', covered_area, ...more }]

test.each<[what: string, work: Parameters<typeof hectaresForWork>[1], known: number | undefined, hectares: unknown]>([
  ['a part of what the field measures', { land_areas: on(5) }, 21, 21],
  ['all of a field that was corrected to less', { land_areas: on(22.14) }, 21, 22.14],
  ['a part of a field that was drawn anew since', { land_areas: on(5, { full_area: 22.14 }) }, 10.58, 22.14],
  ['other land', { land_areas: [{ land_area_id: 'B', covered_area: 30, full_area: 30 }] }, 21, 21],
  ['land that nobody has measured', { land_areas: on(5) }, undefined, undefined],
])('%s', (_, work, known, hectares) => {
  expect(hectaresForWork({ _id: 'A' }, work, known)).toBe(hectares)
})

test('the registry measures its land itself', () => {
  const work = { land_areas: on(4, { full_area: 9 }) }
  expect(hectaresForWork({ _id: 'A', can_update: true }, work, 5)).toBe(5)
})

test.each([
  ['follows the registry', true, 3, 6],
  ['has stopped following it', false, 3, 6],
  ['was measured by the farmer since', false, 3.2, 3.2],
])('a field that %s has had so many hectares before', (_, can_update, size, hectares) => {
  const PARCELAVERZE = [
    { PARCELAVERZEOD: '2015-05-01', PARCELAVERZEDO: '2025-03-09', VYMERA: '6.00' },
    { PARCELAVERZEOD: '2025-03-10', VYMERA: '3.00' },
  ]
  expect(hectaresOn({ can_update, size, parcel: { PARCELAVERZE } }, new Date('2024-06-01'))).toBe(hectares)
})
