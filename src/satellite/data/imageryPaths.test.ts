/*
 * Checks how a picture's address is taken apart, and that a missing one gives empty strings.
 */
import { expect, test } from 'vitest'
import { VultusImageryHelpers as helpers } from './imageryPaths.ts'

test('a picture says in its name what it shows', () => {
  const url = '/images/landsat-pds/2020-05-13_nitrogen_zones.png'
  expect(helpers.parseInfoFromPath(url)).toEqual({
    url,
    label: '2020-05-13_nitrogen_zones',
    date: '2020-05-13',
    type: 'png',
    filename: '2020-05-13_nitrogen_zones.png',
    model: 'nitrogen_zones',
    provider: 'landsat-pds',
  })
  // Without "landsat-pds" somewhere in the address the provider falls back to Sentinel, whatever
  // the folder is called.
  expect(helpers.parseInfoFromPath('/x/2020-05-13_rgb.png')).toMatchObject({ provider: 'sentinel-s2-l1c' })
  expect(helpers.labelFromPath(url)).toBe('13.05.2020')
  expect([helpers.labelFromPath(), helpers.parseInfoFromPath(undefined)]).toEqual(['', ''])
})
