/*
 * Checks what `readCsv` makes of separators, quotes, blank rows and ends of lines, by which line
 * it tells each row, and how it deals with a quote that has no end and with an overlong row.
 */
import { expect, test } from 'vitest'
import { readCsv } from './csv.ts'

test.each([
  [
    'semicolons, with a comma in a name',
    '1;Orba, hluboká\r\n2;Setí\r\n',
    [
      ['1', 'Orba, hluboká'],
      ['2', 'Setí'],
    ],
  ],
  [
    'commas, with names in quotes',
    '1,"Orba, hluboká"\n2,"Setí ""Fox"""',
    [
      ['1', 'Orba, hluboká'],
      ['2', 'Setí "Fox"'],
    ],
  ],
  ['a mark of the encoding, an empty cell and an inch', '\uFEFF1;;Trubka 3"\n', [['1', '', 'Trubka 3"']]],
  [
    'lines that end as on old computers',
    '1;Orba\r2;Setí\r',
    [
      ['1', 'Orba'],
      ['2', 'Setí'],
    ],
  ],
  ['a first line that names the separator', 'sep=,\r\n1,Orba; mělká\r\n', [['1', 'Orba; mělká']]],
  ['a single column', 'ranní\nnoční', [['ranní'], ['noční']]],
  ['nothing', '\n\n', []],
])('%s', (_, text, cells) => {
  expect(readCsv(text).map(row => row.cells)).toEqual(cells)
})

test('rows are told by their lines, as an editor counts them', () => {
  const text = '1;"na dvou\nřádcích"\n\n;;\n2;dál'
  expect(readCsv(text).map(({ line }) => line)).toEqual([1, 5])
  expect(readCsv(`sep=;\n${text}`).map(({ line }) => line)).toEqual([2, 6])
})

test.each([
  ['to the end of the file', '1;Orba\n2;"Setí\n3;Sklizeň\n4;Pastva', [1, 3, 4]],
  ['to a quote further down', '1;Orba\n2;"Setí\n3;"Sklizeň"\n4;Pastva', [1, 3, 4]],
  ['in the last line', '1;Orba\n2;"Setí', [1]],
  ['twice', '"Orba\n"Setí\nSklizeň\n"Pastva', [3]],
])('a quote that would reach %s costs its own line alone', (_, text, read) => {
  const rows = readCsv(text)
  // No case has a blank line, so each line has to turn up, either read or unclosed.
  const lines = text.split('\n').map((_, i) => i + 1)
  expect(rows.filter(row => !row.isUnclosed).map(({ line }) => line)).toEqual(read)
  expect(rows.filter(row => row.isUnclosed).map(({ line }) => line)).toEqual(lines.filter(n => !read.includes(n)))
})

// A quote closed in its own line may have text behind it, which joins the same cell.
test('a name that only begins with a word in quotes is read', () => {
  expect(readCsv('1;"Fox" sečka\n2;Setí').map(row => row.cells[1])).toEqual(['Fox sečka', 'Setí'])
})

// Separators count too: 60,000 cells of one letter make 120,000 signs, above the limit of 100,000.
test.each([
  ['cells', 'a;'.repeat(60_000)],
  ['signs in a cell', `1;"${'a'.repeat(110_000)}"`],
])('a row of more %s than any table has is refused where it is read', (_, row) => {
  expect(() => readCsv(`1;Orba\n${row}\n2;Setí`)).toThrow(expect.objectContaining({ error: 413 }))
})
