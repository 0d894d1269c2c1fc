import { Failure } from '../methods/failure.ts'

/** Signs of a row, far more than any table has: whoever uses one looks at all of its cells at once. */
const LONGEST_ROW = 100_000

export interface CsvRow {
  /** Where the row begins in the file, from 1, as an editor counts. */
  line: number
  cells: string[]
  /** A quote in this line has no end: what it holds can't be told from the rows below, so it has no cells. */
  isUnclosed?: true
}

/**
 * The rows of a file as spreadsheets and accounting programs write it: cells parted by semicolons, tabs or commas,
 * those in quotes with anything in them. Blank rows are left out.
 */
export function readCsv(file: string): CsvRow[] {
  // older programs end lines with the one sign or with both
  const text = file.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
  const [firstLine = '', told] = SEPARATOR.exec(text) ?? []
  const separator = told ?? separatorOf(text)
  const rows: CsvRow[] = []
  let line = told ? 2 : 1
  let begun = line
  let cells: string[] = []
  let cell = ''
  let isBegun = false
  let quote: { at: number; line: number } | undefined
  const add = (sign: string) => {
    cell += sign
    isBegun ||= !!sign.trim()
  }
  const emptyCell = () => {
    cell = ''
    isBegun = false
  }
  const endCell = () => {
    cells.push(cell.trim())
    emptyCell()
  }
  const endRow = () => {
    endCell()
    if (cells.join(';').length > LONGEST_ROW) throw new Failure(413, 'common.tooMuchAtOnce')
    if (cells.some(Boolean)) rows.push({ line: begun, cells })
    cells = []
  }
  /** After a quote that ends a cell comes another cell, another row or nothing. */
  const endsCell = (at: number) => {
    while (text[at] === ' ') at++
    return [separator, '\n', undefined].includes(text[at])
  }

  for (let at = firstLine.length; at < text.length || quote; at++) {
    const sign = text[at]
    if (sign === '\n') line++
    if (quote) {
      if (sign === '"' && text[at + 1] === '"') add(text[++at]!)
      else if (sign && sign !== '"') add(sign)
      else if (sign && (line === quote.line || endsCell(at + 1))) quote = undefined
      else {
        // it was the beginning of another cell further down, or the end of the file: the lines between are rows
        rows.push({ line: quote.line, cells: [], isUnclosed: true })
        cells = []
        emptyCell()
        line = begun = quote.line + 1
        const end = text.indexOf('\n', quote.at)
        at = end < 0 ? text.length : end
        quote = undefined
      }
    } else if (sign === '"' && !isBegun) quote = { at, line }
    else if (sign === separator) endCell()
    else if (sign === '\n') {
      endRow()
      begun = line
    } else add(sign!)
  }
  if (cell || cells.length) endRow()
  return rows
}

/** The line by which spreadsheets are told what parts the cells. */
const SEPARATOR = /^"?sep=(.)"?(?:\n|$)/i

/** The sign that the first row has most of; names with a comma in them stand in quotes or in files with semicolons. */
function separatorOf(text: string): string {
  const first = text
    .trimStart()
    .split('\n', 1)[0]!
    .replace(/"[^"]*"/g, '')
  const count = (sign: string) => first.split(sign).length
  return [';', '\t', ','].reduce((best, sign) => (count(sign) > count(best) ? sign : best))
}
