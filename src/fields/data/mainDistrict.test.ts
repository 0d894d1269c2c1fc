/*
 * Checks which cadastral area is picked by size, order and validity, told by its latinised name.
 */
import { expect, test } from 'vitest'
import { findMainDistrict } from './mainDistrict.ts'

const lhota = { KUNAZEV: 'Lhota', VYMPREKRYV: '2.5', PLATNOSTOD: '2015-01-01', PLATNOSTDO: null }
/**
 * As text '10.1' sorts before '2.5', so this one wins only when compared as a number.
 */
const zdar = { KUNAZEV: 'Žďár', VYMPREKRYV: '10.1', PLATNOSTOD: '2015-01-01', PLATNOSTDO: '2020-12-31' }

test.each([
  ['the largest', [lhota, zdar], 'zdar'],
  ['the first of equals', [lhota, { ...lhota, KUNAZEV: 'Ves' }], 'lhota'],
  ['one that has ended gives way', [lhota, { ...zdar, PLATNOSTDO: '2019-12-31' }], 'lhota'],
  ['a single record stands for itself', zdar, 'zdar'],
  ['no record', undefined, undefined],
])('%s', (_, overlaps, name) => {
  // Months count from 0, so the day is 1 June 2020.
  expect(findMainDistrict(overlaps, new Date(2020, 5, 1))?.KUNAZEV_na).toBe(name)
})
