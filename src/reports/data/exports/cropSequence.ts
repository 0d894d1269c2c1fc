import { toLocaleString } from '../../../core/data/formatting.ts'
import type { CropsReportRow } from '../cropSequence.ts'
import { cropCodeOf, fileCells, fileHeadings } from '../cropSequenceColumns.ts'
import { line, quoted } from './csv.ts'

/** The crops of the fields as a table. */
export const cropSequenceCsv = (report: readonly CropsReportRow[]): string =>
  line(fileHeadings()) + report.map(row => line(fileCells(row))).join('')

/** By the crop register; whoever applies for subsidies leaves it out. */
const NOT_APPLIED_FOR = '350'

const appliedFor = (report: readonly CropsReportRow[]) => report.filter(row => row.crop_id !== NOT_APPLIED_FOR)

/** How many fields of the application lie on no land block, by which alone its file names them. */
export const unknownToOffice = (report: readonly CropsReportRow[]): number =>
  new Set(appliedFor(report).flatMap(({ code, _id }) => (code ? [] : _id))).size

/** A trace of a field, as fractions and measuring leave it, is no second crop. */
const WHOLE = 1.01

/** How many fields of the application stand in its file with more land than they have, as one crop followed another. */
export function sownAgain(report: readonly CropsReportRow[]): number {
  const shares = new Map<string, number>()
  for (const { _id, share = 1 } of appliedFor(report)) shares.set(_id, (shares.get(_id) ?? 0) + share)
  return [...shares.values()].filter(share => share > WHOLE).length
}

/** A field a line, as the application for subsidies takes it over: without headings, and without an end of the last cell. */
export const subsidiesCsv = (report: readonly CropsReportRow[]): string =>
  appliedFor(report)
    .map(row => {
      const { square = '', code = '', coveredAreaHa, crop } = row
      return [square, code, toLocaleString(coveredAreaHa), cropCodeOf(row), quoted(crop?.toLowerCase())].join(';')
    })
    .map(cells => `${cells}\n`)
    .join('')
