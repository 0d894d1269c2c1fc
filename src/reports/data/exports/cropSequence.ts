import { formatDatesFromToShort, formatDateTimeNS, number, toLocaleString } from '../../../core/data/formatting.ts'
import { textTable } from '../../../platform/data.ts'
import type { CropsReportRow } from '../cropSequence.ts'
import { codeOf, line, mixtureOf, quoted } from './csv.ts'

const headings = [
  'district',
  'square',
  'code',
  'area',
  'coveredArea',
  'plantingDate',
  'crop',
  'cropCode',
  'variety',
  'mixture',
  'harvestingDate',
] as const
const heading = textTable('packages.ui-reports.pages.Crops_report_page.exportHeaders.', headings)

/** The crops of the fields as a table. */
export function cropSequenceCsv(report: readonly CropsReportRow[]): string {
  const lines = report.map(row =>
    line([
      quoted(row.landArea),
      quoted(row.square),
      codeOf(row),
      quoted(number(row.landAreaHa)),
      quoted(number(row.coveredAreaHa)),
      [row.fromDate, row.toDate].flatMap(date => (date ? formatDateTimeNS(date) : [])).join(' - '),
      quoted(row.crop),
      quoted(row.crop_id),
      quoted(row.variety),
      row.crops.length ? mixtureOf(row) : '',
      formatDatesFromToShort(row.harvestingFromDate, row.harvestingToDate),
    ]),
  )
  return line(headings.map(name => heading(name))) + lines.join('')
}

/** By the crop register; whoever applies for subsidies leaves it out. */
const NOT_APPLIED_FOR = '350'

/** A crop that the farm has added for itself has an id of ours, and no code. */
const cropCodeOf = (crop_id: string) => (/^\d{1,6}$/.test(crop_id) ? crop_id : '')

const appliedFor = (report: readonly CropsReportRow[]) => report.filter(row => row.crop_id !== NOT_APPLIED_FOR)

/** How many fields of the application lie on no land block, by which alone its file names them. */
export const unknownToOffice = (report: readonly CropsReportRow[]): number =>
  new Set(appliedFor(report).flatMap(({ code, _id }) => (code ? [] : _id))).size

/** A field a line, as the application for subsidies takes it over: without headings, and without an end of the last cell. */
export const subsidiesCsv = (report: readonly CropsReportRow[]): string =>
  appliedFor(report)
    .map(({ square = '', code = '', coveredAreaHa, crop_id = '', crop }) =>
      [square, code, toLocaleString(coveredAreaHa), cropCodeOf(crop_id), quoted(crop?.toLowerCase())].join(';'),
    )
    .map(cells => `${cells}\n`)
    .join('')
