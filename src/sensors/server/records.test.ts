import { expect, test } from 'vitest'
import type { Measured } from '../data/measurements.ts'
import { condense } from './records.ts'

test.each<[string, Measured[], object]>([
  [
    'temperatures are averaged and keep their extremes',
    [{ data: { temp1: 4 } }, { data: { temp1: 7 } }],
    { data: { temp1: 5.5 }, min_temp1: 4, max_temp1: 7 },
  ],
  ['one value alone has no extremes', [{ data: { temp1: 4 } }, { data: {} }], { data: { temp1: 4 } }],
  [
    'the air’s pressure has its extremes beside it',
    [{ data: { pressure: 97_000 } }, { data: { pressure: 98_000 } }],
    { data: { pressure: 97_500, min_pressure: 97_000, max_pressure: 98_000 } },
  ],
  [
    'rain adds up',
    [{ rain: { volumeMm: 0.2 } }, {}, { rain: { volumeMm: 0.5 } }],
    { data: {}, rain: { volumeMm: 0.7 } },
  ],
  [
    'wind is averaged',
    [{ windSpeed: 10 }, { windSpeed: 20 }],
    { data: {}, windSpeed: 15, min_windSpeed: 10, max_windSpeed: 20 },
  ],
  [
    'the usual direction stands for the wind, whenever the vane worked',
    [{ data: { windDir: 'err' } }, { data: { windDir: 'err' } }, { data: { windDir: 'SW' } }],
    { data: { windDir: 'SW' } },
  ],
  ['a vane that failed all the time', [{ data: { windDir: 'err' } }], { data: { windDir: 'err' } }],
  [
    'a probe in the soil has two values',
    [{ data: { soil1: { hum: 20, temp: 8 } } }, { data: { soil1: { hum: 30 } } }],
    { data: { soil1: { hum: 25, temp: 8 } } },
  ],
  [
    'what nobody has named yet is averaged',
    [{ data: { nc5: 1 } }, { data: { nc5: 2 } }],
    { data: { nc5: 1.5 }, min_nc5: 1, max_nc5: 2 },
  ],
])('%s', (_, parts, whole) => {
  expect(condense(parts)).toEqual(whole)
})
