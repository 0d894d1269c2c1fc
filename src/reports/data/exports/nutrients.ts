import { number, semiPreciseNumber } from '../../../core/data/formatting.ts'
import { t, textTable } from '../../../platform/data.ts'
import { cropCell, type FertilizerColumn, inputCell } from '../fertilizerColumns.ts'
import type { FertilizerInputRow } from '../fertilizerInputs.ts'
import type { FertilizerReportRow } from '../fertilizerRows.ts'
import type { Nutrient } from '../nutrients.ts'
import { cropIn, line, quoted } from './csv.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const names = [
  'cadastralCommunityCode',
  'square',
  'code',
  'crop',
  'cropSeason',
  'catchCrop',
  'mixture',
  'size',
  'coveredArea',
  'datePasture',
  'tillingDate',
  'manureAnimals',
  'doseKgHa',
  'doseLHa',
  'nKgHa',
  'pKgHa',
  'kKgHa',
  'caKgHa',
  'mgKgHa',
  'sKgHa',
] as const
const heading = textTable('packages.ui-reports.pages.ReportFieldsNutrientsPage.exportHeaders.', names)

interface OwnColumn {
  crop?(row: FertilizerReportRow): string
  input?(input: FertilizerInputRow): string
}
const amountOf = (nutrient: Nutrient): OwnColumn => ({
  crop: ({ nutrients }) => semiPreciseNumber(nutrients[nutrient]),
  input: ({ nutrients }) => semiPreciseNumber(nutrients[nutrient]),
})

/** Most of them stand in the book of fertilisers too, by the name that is given here. */
const columns: Record<(typeof names)[number], FertilizerColumn | OwnColumn> = {
  cadastralCommunityCode: 'district',
  square: 'square',
  code: 'code',
  crop: { crop: row => cropIn(row, t('packages.ui-reports.pages.ReportFieldsNutrientsPage.noCrop')) ?? '' },
  cropSeason: 'cropSeason',
  catchCrop: 'catchCrop',
  mixture: 'mixture',
  size: 'area',
  coveredArea: 'coveredArea',
  datePasture: 'datePasture',
  tillingDate: 'dateTiling',
  manureAnimals: { input: input => inputName(input) || '-' },
  doseKgHa: 'doseKgHa',
  doseLHa: 'doseLHa',
  nKgHa: amountOf('N'),
  pKgHa: amountOf('P'),
  kKgHa: amountOf('K'),
  caKgHa: amountOf('Ca'),
  mgKgHa: amountOf('Mg'),
  sKgHa: amountOf('S'),
}

/** "Jalovice (pastva 24,00 ks)" */
function inputName({ fertilizerSource = '', inputType, animalsCount, animalsCountUnit }: FertilizerInputRow) {
  if (inputType !== 'pasture') return fertilizerSource
  const herd = { count: number(animalsCount) as never, unit: animalsCountUnit ?? '' }
  return `${fertilizerSource} ${t('packages.ui-reports.pages.ReportFieldsNutrientsPage.headers.inputName', herd)}`.trim()
}

/** The nutrient balance as a table: a line for the crop of each field, then one for each input. */
export function nutrientsCsv(report: readonly FertilizerReportRow[]): string {
  const cells = (write: (column: FertilizerColumn | OwnColumn) => string | undefined) =>
    line(names.map(name => quoted(write(columns[name]))))
  const lines = report
    .filter(row => row.activities.length)
    .flatMap(row => [
      cells(column => (typeof column === 'string' ? cropCell(column, row) : column.crop?.(row))),
      ...row.activities.flatMap(work =>
        work.inputs.map(input =>
          cells(column => (typeof column === 'string' ? inputCell(column, work, input) : column.input?.(input))),
        ),
      ),
    ])
  return line(names.map(name => heading(name))) + lines.join('')
}
