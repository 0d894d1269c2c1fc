// What the book of manures tells of each herd. A column stands here once, for the file and for the page, which is printed
// too; one that lacks either doesn't compile.
import { formatDatesFromTo, number } from '../../core/data/formatting.ts'
import { t, textTable } from '../../platform/data.ts'
import type { ManureRow } from './manures.ts'
import { type CellTexts, type OnPage, pageColumns, textsByCell } from './pageTexts.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const names = [
  'season',
  'category',
  'stallingType',
  'djPerYear',
  'djPerYearValue',
  'productionSH',
  'totalProductionSH',
  'totalProductionN',
  'ratioN',
  'barn',
] as const
const heading = textTable('packages.ui-reports.pages.Report_manures_page.exportHeaders.', names)

/** Cells of a herd on the page. */
export const pageCells = pageColumns({
  barn: { heading: () => t('reports.manures.stall') },
  animals: { heading: () => t('reports.manures.animals') },
  units: { heading: () => t('reports.manures.units'), align: 'right' },
  manure: { heading: () => t('reports.manures.manure'), align: 'right' },
  nitrogen: { heading: () => t('reports.manures.nitrogen'), align: 'right' },
})
type PageCell = keyof typeof pageCells
type Text = (row: ManureRow) => string

const columns: Record<(typeof names)[number], OnPage<PageCell> & { file: Text; page?: Text }> = {
  season: { on: 'barn', file: row => formatDatesFromTo(row.fromDate, row.toDate) },
  category: { on: 'animals', leads: true, file: row => row.animal_name },
  stallingType: { on: 'animals', file: row => row.stall },
  djPerYear: {
    on: 'units',
    file: row => `${number(row.animal_units)} DJ / 365 x ${row.days_in_stall} =`,
    page: row => `${number(row.animal_units)} DJ / 365 × ${row.days_in_stall}`,
  },
  djPerYearValue: { on: 'units', leads: true, file: row => number(row.animal_units_year) },
  productionSH: {
    on: 'manure',
    file: row => number(row.yearly_manures_per_dj),
    page: row => `${number(row.yearly_manures_per_dj)}\u00a0t/DJ`,
  },
  totalProductionSH: { on: 'manure', leads: true, file: row => number(row.yearly_manures_production) },
  totalProductionN: { on: 'nitrogen', leads: true, file: row => number(row.nitrogen_input_kg) },
  ratioN: {
    on: 'nitrogen',
    file: row => number(row.nitrogen_ratio),
    page: row => `${number(row.nitrogen_ratio)}\u00a0%`,
  },
  barn: { on: 'barn', leads: true, file: row => row.barn },
}

export const fileHeadings = (): string[] => names.map(name => heading(name))
export const fileCells = (row: ManureRow): string[] => names.map(name => columns[name].file(row))

export const pageTexts = (row: ManureRow): Record<PageCell, CellTexts> =>
  textsByCell(
    pageCells,
    Object.values(columns).map(({ file, page = file, ...place }) => ({ ...place, text: page(row) })),
  )
