/*
 * Turns rows or CSV text into files and saves them under a name made from a base. The CSV and the
 * xlsx functions each convert their input to the form they need, and both ways end in saveFile,
 * which doesn't wait for the saving and reports a failure through feedback.
 */
import {
  exportName,
  type ExportRows,
  readCsv,
  sheetCell,
  type SheetCell,
  sheetName,
  withoutNothings,
  writeCsv,
} from '../../data/sheets.ts'
import { phone } from '../../../platform/browser.ts'
import { feedback } from '../../store/feedback.ts'

/** Into the browser's downloads, or the phone app's folder, where it opens at once. */
export const saveFile = (content: Blob, name: string): void =>
  void phone.saveAndOpen(content, name).catch(() => feedback('common.downloadFailed'))

export function downloadBrowserCsv(csv: string, name: string): void {
  // spreadsheets read Czech letters only after this mark
  saveFile(new Blob(['\ufeff', withoutNothings(csv)], { type: 'text/csv' }), name)
}

export function downloadDatedCsv(csv: string, base: string): void {
  const name = exportName(base, 'csv')
  // The app gets the text as it is, without the mark and without withoutNothings.
  if (phone.isApp) saveFile(new Blob([csv], { type: 'text/csv' }), name)
  else downloadBrowserCsv(csv, name)
}

export const downloadDatedCsvFromAoAData = (rows: ExportRows, base: string): void =>
  downloadDatedCsv(writeCsv(rows), base)

export async function downloadDatedXlsx(rows: ExportRows, base: string): Promise<void> {
  // Loaded only when somebody exports a spreadsheet.
  const { default: write } = await import('write-excel-file/browser')
  const cells = rows.map(row => row.map(sheetCell))
  // The first row stays in view only if there are others to scroll beneath it.
  const options = { sheet: sheetName(base), columns: widths(cells), stickyRowsCount: cells.length > 1 ? 1 : 0 }
  saveFile(await write(cells, options).toBlob(), exportName(base, 'xlsx'))
}

export const downloadDatedXlsxFromCsvData = (csv: string, base: string): Promise<void> =>
  downloadDatedXlsx(readCsv(csv), base)

/** As wide as what stands in a column, within reason. */
function widths(rows: SheetCell[][]): { width: number }[] {
  const found: { width: number }[] = []
  for (const row of rows)
    row.forEach((cell, place) => {
      const length = typeof cell === 'string' ? cell.length : 10
      const column = (found[place] ??= { width: 8 })
      // Between 8 and 60: a text of 20 letters asks for 22, one of 70 gets 60, and a cell that
      // isn't text asks for 12.
      column.width = Math.min(60, Math.max(column.width, length + 2))
    })
  return found
}
