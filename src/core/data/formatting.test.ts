/*
 * Checks how numbers, dates, durations and missing values are written for people, and how typed
 * days are read back, along with the quality of grain and the helpers that compare and search
 * nested objects. The clock is stopped at noon on 1 June 2021, because relative times and the year
 * of an open period depend on it. The formatting functions are called by name from one table.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as formats from './formatting.ts'
import { formatDateYear, formatPressure, parseDate } from './given.ts'
import { ProductQualityApi } from './grain.ts'
import { element, flattenObject, objectDiff } from './objects.ts'

beforeEach(() => void vi.useFakeTimers({ now: new Date('2021-06-01T12:00') }))
// Without this the stopped clock would outlast the test that needed it.
afterEach(() => void vi.useRealTimers())

const formatting = { ...formats, formatDateYear, formatPressure }
type Written = (...given: never[]) => unknown
/**
 * The looser type lets one table call functions that take different arguments.
 */
const f = formatting as unknown as Record<keyof typeof formatting, (...given: unknown[]) => unknown>
/**
 * "_" marks a no-break space in the table, which would otherwise look like a plain one.
 */
const hard = (text: string) => text.replaceAll('_', '\u00a0')

// Several rows sit on an edge. 1.005 is stored slightly below its written value and must still
// round up to 1,01. 999.6 m would round to 1000 m, so it moves on to kilometres, and 59.7 minutes
// become a full hour. From 7:00 to 8:29:50 the next day is 25:29:50, rounded to 25:30, while the
// last argument `true` cuts the seconds off, giving 01:29. Plain numbers in a range are seconds: a
// difference of 3600 is one hour.
test.each<[keyof typeof formatting, unknown[], string]>([
  ['number', [1234.565], '1_234,57'],
  ['number', [1.005], '1,01'],
  ['number', [-0.001], '0,00'],
  ['number', [null], '-'],
  ['number', [3, 0], '3'],
  ['wholeNumber', [1999.5], '2_000'],
  ['semiPreciseNumber', ['12.3456'], '12,346'],
  ['preciseNumber', ['12,5'], '12,5000'],
  ['formatNumber2Digits', [undefined, '0'], '0'],
  ['formatNumber2Digits', [1_500_000], '1_500_000,00'],
  ['formatNumber', [0.5], '0,5'],
  ['__localizedNumber', [0.5, { minimumFractionDigits: 1, maximumFractionDigits: 1 }], '0,5'],
  ['formatPressure', [101_325], '1_013,3'],
  ['humanFilesize', [0], '0_kB'],
  ['humanFilesize', [1_572_864], '1,5_MB'],
  ['formatDistance', [850.4], '850_m'],
  ['formatDistance', [999.6], '1,00_km'],
  ['formatDistance', [12_345], '12,35_km'],
  ['formatDate', ['2021-03-05'], '05.03.2021'],
  ['formatDateTime', [new Date(2021, 2, 5, 7, 30, 9)], '05.03.2021 07:30'],
  ['formatDateTime', [new Date(2021, 2, 5, 7, 30, 9), true], '05.03.2021 07:30:09'],
  ['formatTime', [new Date(2021, 2, 5, 7, 30, 9), true], '07:30:09'],
  ['formatDateYear', ['2019-12-31'], '2019'],
  ['formatDateYear', ['3000-01-01'], '2021'], // still holds
  ['dateFrom', [new Date('2021-06-01T11:55')], 'před 5 minutami'],
  ['dateFrom', [new Date('2021-05-30T09:00')], 'před 2 dny'],
  ['dateFrom', [new Date('2021-06-01T11:59:40')], 'nyní'],
  ['formatMinutes', [510], '8_h 30_min'],
  ['formatMinutes', [59.7], '1_h'],
  ['formatMinutes', [0], '0_min'],
  ['formatDuration', [5_400_000], '1_h 30_min'],
  ['formatDuration2', [5_400_000], '1_<small>h</small> 30_<small>min</small>'],
  ['formatHectares', ['31.4366'], '31,44'],
  ['formatDurationFromRange', [new Date(2021, 2, 5, 7), new Date(2021, 2, 6, 8, 29, 50)], '25:30'],
  ['formatDurationFromRange', [new Date(2021, 2, 5, 7), new Date(2021, 2, 5, 8, 29, 50), '', true], '01:29'],
  ['formatDurationFromRange', [1_600_000_000, 1_600_003_600], '01:00'],
  ['formatDurationFromRange', [new Date(), null, '00:00'], '00:00'],
])('%s %j is %s', (name, given, expected) => expect(f[name](...given)).toBe(hard(expected)))

test('what is missing is written nowhere as a value', () => {
  // These are exempt from the rule of the empty text; `number`, for one, writes "-" for null.
  const dashed = new Set(['number', 'formatDateYear', 'm2toHa'])
  // The loop takes in whatever formatting.ts exports, so a function added there must also return
  // '' for a missing first argument or be listed above.
  for (const [name, write] of Object.entries(formatting as Record<string, Written>))
    for (const missing of [undefined, null, '', NaN])
      if (!dashed.has(name)) expect([name, write(missing as never)]).toEqual([name, ''])
})

// Unlike `readDay`, which carries 31 February over into March, `parseDate` refuses a day that
// doesn't exist, and one without a year.
test.each([
  ['5.3.2021', '2021-03-05'],
  ['5. 3. 2021', '2021-03-05'],
  ['2021-03-05', '2021-03-05'],
  ['31.2.2021', null],
  ['5.3.', null],
  ['zítra', null],
  ['', null],
])('the day "%s" is read as %s', (text, day) => expect(parseDate(text)).toBe(day))

test('only wheat has its quality recorded', () => {
  const { getQualityProperties, isCropWithQuality, label, unit } = ProductQualityApi
  // Case doesn't matter, and a missing crop name counts as a crop without quality.
  expect(['Pšenice ozimá', 'PŠENICE JARNÍ', 'Ječmen jarní', '', null].map(isCropWithQuality)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ])
  expect(getQualityProperties('Ječmen jarní')).toEqual([])
  // The name is split at its bracket, and the space before it stays with the label.
  expect([label('Vlhkost [%]'), unit('Vlhkost [%]')]).toEqual(['Vlhkost ', '%'])
})

test('changed leaves by their paths', () => {
  const day = new Date(2021, 0, 1)
  const before = { crop_id: 1, valid_from: day, nitro: { q_96: 5, q_97: 1 }, varieties: [{ name: 'A', share: 50 }] }
  // `valid_from` is another Date object for the same instant and must not count as a change. List
  // entries are compared by position, so only the name at index 0 differs and its equal share is
  // left out.
  const now = { crop_id: 1, valid_from: new Date(day), nitro: { q_96: 6 }, varieties: [{ name: 'B', share: 50 }] }
  expect(flattenObject(objectDiff(now, before))).toEqual({
    'nitro.q_96': 6,
    'nitro.q_97': undefined,
    'varieties.0.name': 'B',
  })
})

test('a member is found under its path, and under a name that looks like one', () => {
  // "a.b" is a single key here, found although it reads like a path, while a path that breaks off
  // halfway gives undefined instead of throwing.
  const record = { data: { temp1: 5 }, 'lpi:NAZEV': 'Lhota', 'a.b': 1 }
  expect(['data.temp1', 'lpi:NAZEV', 'a.b', 'data.x.y'].map(path => element(record, path))).toEqual([
    5,
    'Lhota',
    1,
    undefined,
  ])
})
