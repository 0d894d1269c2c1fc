import { expect, test } from 'vitest'
import { measuredOf } from './reported.ts'

test.each([
  ['temp1', 3.2, ['C', '°c', ' °C', 'ºC', '', 'deg C'], { data: { temp1: 3.2 } }],
  ['temp1', '3,2', ['°C'], { data: { temp1: 3.2 } }],
  ['hum1', 40, ['%RH', '% rh'], { data: { hum1: 40 } }],
  ['rainVolume', 1, ['MM'], { rain: { volumeMm: 1 } }],
  ['windSpeed', 10, ['M/S', 'm / s'], { windSpeed: 36 }],
  ['windSpeed', 36, ['kmh', 'KM/H', 'km/h '], { windSpeed: 36 }],
  ['windDir', 90, ['deg', '°'], { data: { windDir: 'E' } }],
  ['pressure', 1013, ['hpa', 'mbar'], { data: { pressure: 101_300 } }],
  ['pressure', 101.3, ['kPa'], { data: { pressure: 101_300 } }],
])('usual spellings of units are understood: %s %s', (channel, value, units, measured) => {
  for (const unit of units) expect(measuredOf([{ channel, value, unit }])).toEqual({ measured, refused: [] })
})
