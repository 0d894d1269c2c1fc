/*
 * Checks rounding, writing and reading of numbers by tables whose rows hold an input and what must
 * come out. In the table of written numbers the calls run while the table is built, so each test
 * there only compares finished results. Reading is tried in two languages as well, and that
 * language is state shared through the platform module. The last tests cover input that is huge,
 * infinite or full of special characters.
 */
import { expect, test } from 'vitest'
import { language, setLanguage } from '../../platform/data.ts'
import { escapeRegex, formattedNumber, roundTo, toArrayBuffer } from './given.ts'
import { isNumberText, readNumber, round, roundFixed, toLocaleFixed } from './numbers.ts'

// 1.005 becomes "1.005e2", which is 100.5, rounds to 101 and comes back as 1.01.
test.each([
  [1.005, 2, 1.01],
  [-1.005, 2, -1.01],
  [2.675, 2, 2.68],
  [-2.5, 0, -3],
  [0.000_000_4, 2, 0], // its text is "4e-7"
  [0.000_000_45, 7, 0.000_000_5],
  [1e21, 2, 1e21],
  [Infinity, 2, Infinity],
])('%d to %d places is %d', (value, places, expected) => expect(round(value, places)).toBe(expected))

// Halves differ by function: roundFixed(-2.5, 0) gives "-2.00", while round gives -3.
test.each([
  [roundFixed(12.3456, 3), '12.35'],
  [roundFixed(7, 1), '7.00'],
  [roundFixed(-2.5, 0), '-2.00'],
  [roundTo(7.5, 5), 5],
  [roundTo(8, 5), 10],
  [roundTo(-8, 5), -5],
  [toLocaleFixed(1_234_567.89, 1), '1\u00a0234\u00a0567,9'],
  [toLocaleFixed(0.125), '0,13'],
  [toLocaleFixed(3_000_000), '3\u00a0000\u00a0000'],
  [toLocaleFixed(-0.001), '0'],
  [formattedNumber(1_234_567.891, 2, ',', '\u00a0'), '1\u00a0234\u00a0567,89'],
  [formattedNumber(1_234_567.891, 2, ',', ''), '1234567,89'],
  [formattedNumber(-123_456), '-123,456'],
  [formattedNumber(3.1, 2), '3.1'],
])('%s is %s', (written, expected) => expect(written).toBe(expected))

// In "1,250.75" the last mark occurs once, so it starts the decimals; in "1.234.567" it has an
// earlier twin, so both points only group.
test.each([
  ['1\u00a0234,5', 1234.5],
  ['12.75', 12.75],
  ['3,5 t', 3.5],
  ['-0,25', -0.25],
  ['3,', 3], // its decimals are still to come
  [',5', 0.5],
  ['2.150.000,50 Kč', 2_150_000.5],
  ['Kč 2 150 000', 2_150_000],
  ['č. 5', 5],
  ['1.234.567', 1_234_567],
  ['1,250.75', 1250.75],
  ['0,125', 0.125],
  ['\u22125', -5],
  ['pět', null],
  ['', null],
])('"%s" is the number %s', (text, number) => expect(readNumber(text)).toBe(number))

test.each([
  ['1,234', 1.234],
  ['1,234,567.5', 1_234_567.5],
  ['1234,567', 1234.567],
])('in any language "%s" is the number %s', (text, number) => {
  // Put back afterwards, as later tests share the setting.
  const before = language()
  for (const tongue of ['en', 'cs-CZ']) {
    setLanguage(tongue)
    expect(readNumber(text)).toBe(number)
  }
  setLanguage(before)
})

test.each([
  [['3,5 t', 'Kč 2 150 000', '2.150.000,50 Kč', '1,250.75', '12,', ',5', '\u22125', '5 m2', '1.234.567'], true],
  [['', 'pět', '5+5', '5,,5', '12,5,0', '5,146,5', '10.5.2026', '1e2', '12x5'], false],
])('%j: each is one number: %s', (texts, isOne) => {
  // Collects the misjudged texts, so a failure names them.
  expect(texts.filter(text => isNumberText(text) !== isOne)).toEqual([])
})

test('a cell of a million marks is no number, and is told so at once', () => {
  for (const long of ['.'.repeat(1_000_000), `${'1'.repeat(1_000_000)},,`]) expect(isNumberText(long)).toBe(false)
})

test('infinity cannot be written', () => {
  expect(() => formattedNumber(Infinity)).toThrow(new TypeError('number is not valid'))
})

test('binary text keeps the low byte of each character', () => {
  // "ř" is U+0159, and its low byte 0x59 is 89.
  expect([...new Uint8Array(toArrayBuffer('Př\u0000'))]).toEqual([80, 89, 0])
})

test('a text becomes a pattern of itself', () => {
  expect(escapeRegex('Lhota (u č. 5)')).toBe('Lhota \\(u č\\. 5\\)')
  expect(escapeRegex(1.5)).toBe('1\\.5')
  const awkward = 'a.*+?=^!:${}()|[]/\\b'
  expect(new RegExp(`^${escapeRegex(awkward)}$`).test(awkward)).toBe(true)
})
