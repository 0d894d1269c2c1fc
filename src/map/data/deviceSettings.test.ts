/*
 * Sends stored texts through `readDeviceSettings` and the result on to `pollingPeriod`; unreadable
 * texts and arrays must end as an empty record.
 */
import { expect, test } from 'vitest'
import { pollingPeriod, readDeviceSettings } from './deviceSettings.ts'

// '10' becomes 10 000 ms, while 'auto' parses to NaN, which isn't above zero, so no period
// results.
test.each([
  [null, {}, undefined],
  ['null', {}, undefined],
  ['{oops', {}, undefined],
  ['[1]', {}, undefined],
  ['{"cleverSampling":true}', { cleverSampling: true }, undefined],
  ['{"methodObservation":"auto"}', { methodObservation: 'auto' }, undefined],
  ['{"methodObservation":"10","theirs":1}', { methodObservation: '10', theirs: 1 }, 10_000],
])('settings stored as %s', (stored, settings, period) => {
  const read = readDeviceSettings(stored)
  expect([read, pollingPeriod(read)]).toEqual([settings, period])
})
