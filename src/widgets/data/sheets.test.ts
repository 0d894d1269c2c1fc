import { expect, test } from 'vitest'
import { readCsv, sheetCell, sheetName, withoutNothings, writeCsv } from './sheets.ts'

test.each([
  ['12,5', { value: 12.5, format: '0.0' }],
  ['2.50', { value: 2.5, format: '0.00' }],
  ['-1\u00a0234\u00a0567,89', { value: -1_234_567.89, format: '#,##0.00' }],
  ['0', { value: 0, format: '0' }],
  [0, { value: 0, format: 'General' }],
  ['00020478', '00020478'], // a registration number
  ['1234567890123456', '1234567890123456'], // a spreadsheet would lose its last digit
  ['0.0726442678777954', { value: 0.0726442678777954, format: '0.00000000000000' }],
  ['123456789012345.5', { value: 123456789012345.5, format: '0' }],
  ['12,5 kg', '12,5 kg'],
  ['1 234', '1 234'],
  ['1.', '1.'],
  ['-', '-'],
  ['=1+1', '=1+1'],
  ['Pole "U Křížku"', 'Pole U Křížku'],
  ['undefined', null],
  ['', null],
])('the cell %j becomes %j', (text, cell) => {
  expect(sheetCell(text)).toEqual(cell)
})

test('cells come back from a text as they were, but for quotes', () => {
  const rows = [
    ['Pole', 'Poznámka'],
    ['U "Křížku"; dolní', 'dva\nřádky'],
    ['', 'a"b'],
  ]
  expect(readCsv(writeCsv(rows))).toEqual(rows.map(row => row.map(cell => cell.replaceAll('"', ''))))
})

test('no cell runs as a formula in a spreadsheet, and numbers stay numbers', () => {
  expect(writeCsv([["=cmd|' /C calc'!A0", '@SUM(A1)', '-5,2', '+420 777 123 456', '- 2 ks']])).toBe(
    `"'=cmd|' /C calc'!A0";"'@SUM(A1)";"-5,2";"+420 777 123 456";"'- 2 ks"`,
  )
})

test('numbers have the comma that a Czech spreadsheet reads, and nought is a number', () => {
  expect(writeCsv([[11.6, 0, -572911.38, 56.78 + 0.01, 0.1 + 0.2, NaN, '', null, undefined]])).toBe(
    '"11,6";"0";"-572911,38";"56,79";"0,3";"";;;',
  )
})

test.each([
  ['a;b\nc', [['a', 'b'], ['c']]],
  ['"a";;\r\n', [['a', '', ''], ['']]],
  ['2" trubka;"5"', [['2" trubka', '5']]],
  ['"a"b;c', [['"a"b', 'c']]],
  ['', [['']]],
])('%j reads as %j', (text, rows) => {
  expect(readCsv(text)).toEqual(rows)
})

test('only whole cells count as missing', () => {
  expect(withoutNothings('"null";"undefined";"null a null";"x"')).toBe(';;"null a null";"x"')
})

test('a sheet has a name that spreadsheets take', () => {
  expect(sheetName('Bilance živin: pole/louky [2024] za celý podnik')).toBe('Bilance živin  pole louky  2024')
})
