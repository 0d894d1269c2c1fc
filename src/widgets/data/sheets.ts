import { withoutFormula } from '../../core/data/strings.ts'
import { formatDateTimeFilename } from '../../core/data/formatting.ts'

/** What a screen hands over to be exported: texts mostly, and nothing where a cell is empty. */
export type ExportCell = string | number | boolean | null | undefined
export type ExportRows = readonly (readonly ExportCell[])[]

/** A cell of a spreadsheet; the format shows a number as it was written. */
export type SheetCell = string | null | { value: number; format: string }

const printedNothing = new Set(['undefined', 'null'])
const numberForm = /^-?(\d+|\d{1,3}([\u00a0\u202f]\d{3})+)([.,]\d+)?$/

/** Digits that a spreadsheet counts with. */
const COUNTED = 15

/**
 * Texts that are numbers become numbers that can be added up. Registration numbers begin with zeros and codes are longer
 * than a spreadsheet counts, so those stay texts; of a fraction only the end goes, which nobody has measured.
 */
export function sheetCell(cell: ExportCell): SheetCell {
  if (cell === null || cell === undefined || cell === '') return null
  if (typeof cell === 'number') return Number.isFinite(cell) ? { value: cell, format: 'General' } : null
  const text = withoutQuotes(String(cell))
  if (printedNothing.has(text)) return null
  const [, whole = '', , decimals = ''] = numberForm.exec(text) ?? []
  const { length } = whole.replace(/\D/g, '')
  if (!whole || /^0\d/.test(whole) || length > COUNTED) return withoutControls(text)
  const value = Number(text.replace(/[\u00a0\u202f]/g, '').replace(',', '.'))
  const places = Math.min(decimals.length - 1, COUNTED - length)
  const decimalPart = places > 0 ? `.${'0'.repeat(places)}` : ''
  return { value, format: (/^\d+$/.test(whole) ? '0' : '#,##0') + decimalPart }
}

/** Programs that read these files take a quote inside a cell for its end. */
const withoutQuotes = (text: string) => text.replaceAll('"', '')

/** Signs that no spreadsheet file may hold; they come in with pasted texts. */
// eslint-disable-next-line no-control-regex
const withoutControls = (text: string) => text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, '')

/**
 * A number as Czech spreadsheets read it: with a point, 1.2 would be the first of February. Of a fraction only the end goes
 * that comes from adding up.
 */
export const csvNumber = (value: number): string =>
  Number.isFinite(value) ? String(Number(value.toPrecision(COUNTED))).replace('.', ',') : ''

/** A cell of every CSV file; nothing where there is none. */
export const csvCell = (cell: ExportCell): string => {
  if (cell === null || cell === undefined || cell === false) return ''
  return `"${typeof cell === 'number' ? csvNumber(cell) : withoutQuotes(withoutFormula(String(cell)))}"`
}

export const writeCsv = (rows: ExportRows): string =>
  rows.map(row => row.map(cell => (cell === '' ? '' : csvCell(cell))).join(';')).join('\n')

/** Cells of a text whose cells are separated by ";"; a quoted one may hold that, quotes and line ends. */
export function readCsv(text: string): string[][] {
  const rows: string[][] = [[]]
  const cells = /(?: *"((?:[^"]|"")*)"|([^;\r\n]*))(;|\r?\n|$)/g
  for (let at = 0; at <= text.length;) {
    cells.lastIndex = at
    const [whole = '', quoted, plain = '', end] = cells.exec(text) ?? []
    rows.at(-1)?.push(quoted === undefined ? plain : quoted.replaceAll('""', '"'))
    if (!end) break
    if (end !== ';') rows.push([])
    at += whole.length
  }
  return rows
}

/** Cells that a screen filled with a missing value are empty. */
export const withoutNothings = (csv: string): string => csv.replace(/(^|;|\n)"(?:undefined|null)"(?=;|\r?\n|$)/g, '$1')

export const exportName = (base: string, ending: 'csv' | 'xlsx', now = new Date()): string =>
  `Orvana-export-${base}-${formatDateTimeFilename(now)}.${ending}`

/** A sheet's name has 31 letters at most, and some signs are not for it. */
export const sheetName = (base: string): string =>
  base
    .replace(/[\\/?*[\]:]/g, ' ')
    .slice(0, 31)
    .trim() || 'Export'
