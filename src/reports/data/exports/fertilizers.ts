import { cropCells, fileHeadings, inputCells } from '../fertilizerColumns.ts'
import type { FertilizerReportRow } from '../fertilizerRows.ts'
import { line, quoted } from './csv.ts'

/** The fertiliser record as a table: a line for the crop of each field, then one for each input. */
export const fertilizersCsv = (report: readonly FertilizerReportRow[], showFieldNames = false): string =>
  line(fileHeadings(showFieldNames)) +
  report
    .filter(row => row.activities.length)
    .flatMap(row => [
      cropCells(row, showFieldNames),
      ...row.activities.flatMap(work => work.inputs.map(input => inputCells(work, input, showFieldNames))),
    ])
    .map(cells => line(cells.map(quoted)))
    .join('')
