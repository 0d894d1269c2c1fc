// @vitest-environment jsdom
import { XMLParser } from 'fast-xml-parser'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test, vi } from 'vitest'
import { phone } from '../../../platform/browser.ts'
import { downloadDatedCsvFromAoAData, downloadDatedXlsxFromCsvData } from './download.ts'

/**
 * Nothing is really saved. The mock has to return a promise, because saveFile calls catch on what
 * it gets.
 */
const saved = vi.spyOn(phone, 'saveAndOpen').mockResolvedValue()
const lastSaved = () => saved.mock.lastCall!

interface Cell {
  v?: string
  t?: string
}

/** Cells as any program sees them that knows nothing of the one that wrote the file. */
async function cellsOf(file: Blob): Promise<(string | number | undefined)[][]> {
  // An xlsx file is a zip archive of XML parts.
  const parts = unzipSync(new Uint8Array(await file.arrayBuffer()))
  // The parser makes a list only of what repeats; without this a single row or cell would come as
  // a bare object and break map.
  const isArray = (name: string) => ['row', 'c', 'si'].includes(name)
  const parser = new XMLParser({
    isArray,
    attributeNamePrefix: '',
    ignoreAttributes: false,
    parseTagValue: false,
    trimValues: false,
  })
  const read = (name: string) => parser.parse(strFromU8(parts[name]!)) as unknown
  // A text whose element has attributes is parsed into an object, with the text itself under
  // #text.
  const { sst } = read('xl/sharedStrings.xml') as { sst: { si: { t: string | { '#text': string } }[] } }
  const texts = sst.si.map(({ t }) => (typeof t === 'string' ? t : t['#text']))
  const { worksheet } = read('xl/worksheets/sheet1.xml') as { worksheet: { sheetData: { row: { c: Cell[] }[] } } }
  // With type s the value is a place in the shared texts, otherwise it is the number itself.
  return worksheet.sheetData.row.map(({ c }) =>
    c.map(({ v, t }) => (v === undefined ? undefined : t === 's' ? texts[Number(v)] : Number(v))),
  )
}

test('a spreadsheet holds the cells that were exported', async () => {
  // The leading zeros must survive, while 1 234,5 has to arrive as a number. Quotes let a cell
  // hold a semicolon or a line break.
  await downloadDatedXlsxFromCsvData('"IČO";"Poznámka";"Výměra"\n"00006947";"jih; sever\núvoz";"1\u00a0234,5"', 'pole')
  const [file, name] = lastSaved()
  expect(name).toMatch(/^Orvana-export-pole-[\d-]+\.xlsx$/)
  expect(await cellsOf(file)).toEqual([
    ['IČO', 'Poznámka', 'Výměra'],
    ['00006947', 'jih; sever\núvoz', 1234.5],
  ])
})

test('a text for spreadsheets says that it is in UTF-8', async () => {
  downloadDatedCsvFromAoAData([['Žito', null, 0, 'null']], 'sklady')
  const bytes = new Uint8Array(await lastSaved()[0].arrayBuffer())
  expect([...bytes.slice(0, 3)]).toEqual([0xef, 0xbb, 0xbf])
  // TextDecoder drops the mark at the start. Both null and the text "null" end up empty, but 0 is
  // kept.
  expect(new TextDecoder().decode(bytes)).toBe('"Žito";;"0";')
})
