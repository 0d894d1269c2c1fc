import { XMLParser } from 'fast-xml-parser'
import { unzipSync } from 'fflate'
import { readFileSync } from 'node:fs'

interface Cell {
  '@r': string
  '@t'?: string
  v: string
}
interface Sheet {
  worksheet: { sheetData: { row: { c?: Cell[] }[] } }
}
type Text = string | { '#text': string }

const parser = new XMLParser({
  ignoreAttributes: false,
  attributeNamePrefix: '@',
  parseTagValue: false,
  trimValues: false,
  isArray: name => ['row', 'c', 'si'].includes(name),
})

/** Rows of a spreadsheet's first sheet, as an office program reads them; an empty cell is null. */
export function readSheet(file: string): (string | number | null)[][] {
  const parts = unzipSync(readFileSync(file))
  const read = (part: string) => parser.parse(new TextDecoder().decode(parts[`xl/${part}.xml`])) as unknown
  const { sst } = read('sharedStrings') as { sst: { si: { t: Text }[] } }
  const texts = sst.si.map(({ t }) => (typeof t === 'string' ? t : t['#text']))
  return (read('worksheets/sheet1') as Sheet).worksheet.sheetData.row.map(({ c = [] }) => {
    const row: (string | number | null)[] = []
    for (const { '@r': place, '@t': type, v } of c) {
      const column = place.charCodeAt(0) - 'A'.charCodeAt(0)
      while (row.length < column) row.push(null)
      row.push(type === 's' ? texts[Number(v)]! : Number(v))
    }
    return row
  })
}
