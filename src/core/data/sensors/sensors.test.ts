/*
 * Runs the sensor helpers on hand-built readings and checks battery percentages and map pictures,
 * online status, report periods, random places and the names of channels and winds. The clock is
 * frozen for each test, so an age in minutes is exact and a limit can be tried closely from both
 * sides. The tables hold plain voltages and minutes, and the tests turn the minutes into dates.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { windDirClass } from '../given.ts'
import { SensorsHelpers, type SensorReadings, periodMinutes, sensorDataType, windDirCs } from './index.ts'

beforeEach(() => void vi.useFakeTimers({ now: new Date('2021-06-01T12:00') }))
afterEach(() => void vi.useRealTimers())

/**
 * `rest` is spread last, so a `last_data` in it would replace the voltage.
 */
const sensor = (batt: number, rest: SensorReadings = {}): SensorReadings => ({ last_data: { data: { batt } }, ...rest })
/**
 * The first 14 characters choose the family, with a drop of 0.19 V. From 3.6 that makes 3.41
 * empty, so 3.505 is 0.095 / 0.19, or 50 %.
 */
const family = { address: 'FA3333A3AA00A3B7', settings: { max_voltage: 3.6 } }

test.each([
  ['half of the narrow range', sensor(3.505, family), 50],
  ['empty where others still have charge', sensor(3.41, family), 0],
  ['flat, which is a reading too', sensor(0, family), 0],
  ['above full', sensor(3.7, family), 100],
  ['another family', sensor(3.39, { address: '0011223344556677' }), 50],
  ['another family, empty', sensor(3, { address: '0011223344556677' }), 0],
  ['a fixed range of its own', sensor(2.83, { address: 'FA3333A3AA00B401' }), 50],
  ['no full voltage given', sensor(3.545, { address: 'FA3333A3AA00FA01' }), 50],
  ['tells no voltage', sensor(3.5, { address: '48FFFFFF00000001' }), undefined],
  ['never reported', {}, undefined],
])('battery: %s', (_, readings, expected) => {
  expect(SensorsHelpers.getSimpleBatteryPercentage(readings)).toBe(expected)
})

/**
 * Expected whenever no percentage is known; the picture is then the plain one, even for a meteo2.
 */
const full = { percentage: 100, color: '#769149', faIcon: 'fa-battery-full', marker: '/icons/mapa_sonda.svg' }

test('battery on the map', () => {
  const { getBatteryPercentage } = SensorsHelpers
  expect(getBatteryPercentage(sensor(1, { type: 'meteo2', settings: { battery: false } }))).toEqual(full)
  expect(getBatteryPercentage(sensor(1, { type: 'meteo2', address: '48FFFFFF00000001' }))).toEqual(full)
  // Without an address the range is 3.18 to 3.6, so 3.327 gives 0.147 / 0.42, or 35 %, which falls
  // in the state from 30.
  expect(getBatteryPercentage(sensor(3.327, { type: 'meteo2' }))).toEqual({
    percentage: 35,
    color: '#f1be27',
    faIcon: 'fa-battery-quarter',
    marker: '/icons/mapa_meteostanica_batt.svg',
  })
  expect(getBatteryPercentage(sensor(3.1, { type: 'cropcable' })).marker).toBe('/icons/mapa_sonda_silo_lowbatt.svg')
})

/**
 * Call it inside a test: the tables are built before `beforeEach` freezes the clock.
 */
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000)

test('a sensor is online while its last report is young enough', () => {
  const online = (minutes: number, within?: number) =>
    SensorsHelpers.getSensorOnlineStatus({ last_data: { date: ago(minutes) } }, within)
  expect([online(59), online(61), online(61, 120)]).toEqual([true, false, true])
  expect(SensorsHelpers.getSensorOnlineStatus({})).toBe(false)
})

// Code C is 12, the twelfth period, 1440 minutes. Ten to spare make 1450, which lies between 1445
// and 1451.
test.each([
  ['C', 1445, '0011', true],
  ['C', 1451, '0011', false],
  [12, 1445, '0011', true],
  [20, 29, '48FFFFFF', true], // plain minutes
  [20, 31, '48FFFFFF', false],
  [undefined, 1, '0011', false],
])('period %s, last report %d minutes ago, device %s: %s', (period, minutes, address, expected) => {
  const readings: SensorReadings = { address, last_data: { ld: ago(minutes), data: period ? { period } : {} } }
  expect(SensorsHelpers.getSensorOnlineStatusLegacy(readings)).toBe(expected)
})

// '15' has two characters and is read as decimal, 'F' as hexadecimal. 0 and null look before the
// first period, 16 past the last.
test('a code beyond the table has no period', () => {
  expect([1, '9', 'F', '15', 15, 0, 16, null].map(periodMinutes)).toEqual([
    1,
    480,
    10_080,
    10_080,
    10_080,
    undefined,
    undefined,
    undefined,
  ])
})

test('a random place stays within the range, yet never on the spot', () => {
  for (let i = 0; i < 200; i++) {
    // With the default range of 100 the offsets are whole metres from 1 to 99; the bounds below
    // leave 0.01 for rounding.
    const { lat, lng } = SensorsHelpers.getRandomPositionInRange(50, 15)
    const north = Math.abs(lat - 50) * 111_319.49 // metres of a degree on this sphere
    // 0.642788 is the cosine of 50°, by which a degree of longitude is shorter there.
    const east = Math.abs(lng - 15) * 111_319.49 * 0.642_788
    for (const metres of [north, east]) {
      expect(metres).toBeGreaterThan(0.99)
      expect(metres).toBeLessThan(99.01)
    }
  }
})

test('names of channels and winds', () => {
  expect([sensorDataType('meteo2', 'temp1'), sensorDataType('crop3', 'temp1')]).toEqual(['air_temp1', 'temp1'])
  expect([windDirCs('SE'), windDirClass('NE'), windDirCs('err'), windDirClass('err')]).toEqual([
    'JV',
    'wi wi-wind wi-middle from-225-deg',
    '',
    '',
  ])
})
