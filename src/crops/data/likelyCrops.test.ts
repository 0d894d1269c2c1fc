/*
 * Ranks crops by what the farm sows and then by what is common, and checks that the search for
 * typed letters keeps that order among equally close names.
 */
import { expect, test } from 'vitest'
import { closestFirst } from '../../core/data/czech.ts'
import { likelyFirst } from './likelyCrops.ts'

const crops = [
  { value: '114', label: 'Pšenice dvouzrnka' },
  { value: '104', label: 'Pšenice jarní' },
  { value: '105', label: 'Pšenice ozimá' },
  { value: '106', label: 'Pšenice tvrdá' },
]

// 114 and 106 have no rank on a new farm, so they stay in the order of the list.
test.each([
  ['a new farm', [], ['105', '104', '114', '106']],
  ['a farm that sows durum, and sometimes spring wheat', ['106', '104'], ['106', '104', '105', '114']],
])('whoever types "pšen" is offered what is grown: %s', (_, sownMost, expected) => {
  const hits = closestFirst(likelyFirst(crops, sownMost), 'pšen', ({ label }) => label)
  expect(hits.map(({ value }) => value)).toEqual(expected)
})
