// What the book of crops tells of each. A column stands here once, for the file and for the page, which is printed too; one that
// lacks either doesn't compile.
import { endsWorked } from '../../activities/data/whenWorked.ts'
import { formatDatesFromToShort, number } from '../../core/data/formatting.ts'
import { t, textTable } from '../../platform/data.ts'
import type { CropsReportRow } from './cropSequence.ts'
import { codeIn, cropIn, mixtureIn, quoted } from './exports/csv.ts'
import { type CellTexts, type OnPage, pageColumns, textsByCell } from './pageTexts.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const names = [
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
const heading = textTable('packages.ui-reports.pages.Crops_report_page.exportHeaders.', names)

/** Cells of the page that follow the field's own. */
export const pageCells = pageColumns({
  hectares: { heading: () => t('reports.sequence.fieldHectares'), align: 'right' },
  crop: { heading: () => t('reports.sequence.crop') },
  sowing: { heading: () => t('reports.sequence.sowing') },
  harvest: { heading: () => t('reports.sequence.harvest') },
})
type PageCell = keyof typeof pageCells

/** A cell without a text is empty in the file. The page says the same as the file, or has words of its own. */
type Text = (row: CropsReportRow) => string | undefined
type Column = { file: Text; withoutQuotes?: true } & (
  | (OnPage<PageCell> & { page?: Text })
  // every book names fields and crops alike
  | { on: 'name of the field'; page?: never }
  | { on: 'name of the crop'; page?: never }
)

/** A crop that the farm has added for itself has an id of ours, and no code. */
export const cropCodeOf = ({ crop_id = '' }: Pick<CropsReportRow, 'crop_id'>): string =>
  /^\d{1,6}$/.test(crop_id) ? crop_id : ''

const columns: Record<(typeof names)[number], Column> = {
  district: { on: 'name of the field', file: row => row.landArea },
  square: { on: 'name of the field', file: row => row.square },
  code: { on: 'name of the field', file: row => codeIn(row) },
  area: { on: 'hectares', file: row => number(row.landAreaHa) },
  coveredArea: { on: 'hectares', leads: true, file: row => number(row.coveredAreaHa) },
  // programs have always read its dates without quotes
  plantingDate: {
    on: 'sowing',
    leads: true,
    withoutQuotes: true,
    file: row => endsWorked(row.fromDate, row.toDate).filter(Boolean).join(' - '),
    page: row => formatDatesFromToShort(row.fromDate, row.toDate),
  },
  crop: { on: 'name of the crop', file: row => cropIn(row) },
  cropCode: {
    on: 'crop',
    file: row => cropCodeOf(row) || undefined,
    page: row => (cropCodeOf(row) ? t('reports.sequence.code', { code: cropCodeOf(row) }) : undefined),
  },
  variety: { on: 'crop', file: row => row.variety },
  mixture: { on: 'name of the crop', file: row => (row.crops.length ? mixtureIn(row) : undefined) },
  harvestingDate: {
    on: 'harvest',
    leads: true,
    withoutQuotes: true,
    file: row => formatDatesFromToShort(row.harvestingFromDate, row.harvestingToDate),
  },
}

export const fileHeadings = (): string[] => names.map(name => heading(name))
export const fileCells = (row: CropsReportRow): string[] =>
  names.map(name => {
    const { file, withoutQuotes } = columns[name]
    return withoutQuotes ? (file(row) ?? '') : quoted(file(row))
  })

export const pageTexts = (row: CropsReportRow): Record<PageCell, CellTexts> =>
  textsByCell(
    pageCells,
    Object.values(columns).flatMap(column =>
      column.on === 'name of the field' || column.on === 'name of the crop'
        ? []
        : { ...column, text: (column.page ?? column.file)(row) },
    ),
  )
