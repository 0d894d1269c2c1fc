import { fileCells, fileHeadings, linesOf } from '../protectionColumns.ts'
import type { PlantProtectionRow } from '../protections.ts'
import { line, quoted } from './csv.ts'

/** The plant-protection record as a table. */
export const protectionsCsv = (report: readonly PlantProtectionRow[], showFieldNames = false): string =>
  line(fileHeadings(showFieldNames)) +
  report
    .flatMap(linesOf)
    .map(each => line(fileCells(each, showFieldNames).map(quoted)))
    .join('')
