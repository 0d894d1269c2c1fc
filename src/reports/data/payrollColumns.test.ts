/*
 * Fixes what the payroll export gives for a line: the text of the file, the faults found, the
 * colour of the row and the sums. The tests vary one valid row that is paid by the hour, so a
 * fault comes from the change alone. Messages are compared as Czech texts, which have to be loaded
 * first.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { addTexts } from '../../platform/data.ts'
import type { EkosoftExportRow } from './payroll.ts'
import { checkErrors, getErrorText, getItemClass, payrollCsv, sumOf } from './payrollColumns.ts'

beforeAll(() => {
  const texts = readFileSync(join(import.meta.dirname, '../texts/cs.json'), 'utf8')
  addTexts('cs', JSON.parse(texts) as Record<string, string>)
})

const row: EkosoftExportRow = {
  _id: 'a',
  version: '1',
  person_id: 'tomas',
  person_name: 'Tomáš Dvořák',
  activities: [],
  errors: [],
  exported: false,
  hasLeft: false,
  cprac: '0012',
  pvedl: '0',
  doklad: '202603',
  datpr: '2026-03-10',
  prace: '20',
  druhm: '101',
  sazba: 210.5,
  dny: 1,
  hodiny: 8,
  mzda: 1684,
  multiplication: 'hodiny',
}

test('the file is what the accounting program takes in, to the byte', () => {
  // A missing field leaves its cell bare, an empty text gives a quoted empty one, and 0 is written
  // as 0. Quotes inside a text are doubled, and the semicolon there is no separator as the text is
  // quoted.
  const other = { ...row, doklad: 'list "B"; 2', prof: '', vnitr: '111', sazba: 0, mzda: 0, mnoz: 12.25 }
  expect(payrollCsv([row, other])).toBe(
    '"CPRAC";"PVEDL";"DOKLAD";"PROF";"DATPR";"PRACE";"DRUHM";"TYPPR";"DODPR";"VNITR";"SAZBA";"DNY";"HODINY";"MNOZ";"MZDA";"CENAPR"\n' +
      '"0012";"0";"202603";;"2026-03-10";"20";"101";;;;210.5;1;8;;1684;\n' +
      '"0012";"0";"list ""B""; 2";"";"2026-03-10";"20";"101";;;"111";0;1;8;12.25;0;',
  )
  expect(payrollCsv([])).toMatch(/^"CPRAC";.*"CENAPR"$/)
})

// Which amount must be above 0 depends on multiplication. The quantity case changes nothing else,
// as the row has no mnoz to begin with.
test.each<[string, Partial<EkosoftExportRow>, string[]]>([
  ['nothing is missing', {}, []],
  [
    'the number comes first, then the document, then what the server says',
    { cprac: undefined, doklad: '', errors: ['X'] },
    ['Chybí údaj Číslo pracovníka.', 'Údaj Číslo dokladu chybí nebo je 0.', 'X'],
  ],
  ['hours are needed where they are paid', { hodiny: 0 }, ['Údaj Hodiny chybí nebo je 0.']],
  ['days are not', { dny: 0 }, []],
  ['days are needed where they are paid', { multiplication: 'dny', dny: 0, hodiny: 0 }, ['Údaj Dny chybí nebo je 0.']],
  ['so is the quantity', { multiplication: 'množství' }, ['Údaj Množství chybí nebo je 0.']],
])('%s', (_, change, faults) => {
  const changed = { ...row, ...change }
  expect(checkErrors(changed)).toEqual(faults)
  expect(getItemClass(changed)).toBe(faults.length ? 'red' : undefined)
  const exported = { ...changed, exported: true }
  // Faults outrank the export: orange marks only an exported line without any.
  expect(getItemClass(exported)).toBe(faults.length ? 'red' : 'orange')
  // The notice of the export stands before the faults and doesn't replace them.
  expect(getErrorText(exported)).toEqual(['Tento záznam už byl exportován.', ...faults])
})

// In binary 0.1 + 0.2 gives 0.30000000000000004, so an exact 0.3 needs rounding. The line without
// hours adds nothing and must not turn the sum into NaN.
test('sums are those of all lines, without the crumbs of binary numbers', () => {
  expect(
    sumOf(
      [
        { ...row, hodiny: 0.1 },
        { ...row, hodiny: 0.2 },
        { ...row, hodiny: undefined },
      ],
      'hodiny',
    ),
  ).toBe(0.3)
})
