import { number, semiPreciseNumber } from '../../../core/data/formatting.ts'
import { t, textTable } from '../../../platform/data.ts'
import { workCells } from '../fertilizerColumns.ts'
import type { FertilizerInputRow } from '../fertilizerInputs.ts'
import type { FertilizerReportRow } from '../fertilizerRows.ts'
import type { Amounts } from '../nutrients.ts'
import { blanks, codeOf, line, mixtureOf, quoted, validityOf } from './csv.ts'

const headings = [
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
const heading = textTable('packages.ui-reports.pages.ReportFieldsNutrientsPage.exportHeaders.', headings)

const amounts = ({ N, P, K, Ca, Mg, S }: Amounts): string[] =>
  [N, P, K, Ca, Mg, S].map(amount => quoted(semiPreciseNumber(amount)))

/** "Jalovice (pastva 24,00 ks)" */
export function inputName({ fertilizerSource = '', inputType, animalsCount, animalsCountUnit }: FertilizerInputRow) {
  if (inputType !== 'pasture') return fertilizerSource
  const herd = { count: number(animalsCount) as never, unit: animalsCountUnit ?? '' }
  return `${fertilizerSource} ${t('packages.ui-reports.pages.ReportFieldsNutrientsPage.headers.inputName', herd)}`.trim()
}

/** The nutrient balance as a table: a line for the crop of each field, then one for each input. */
export function nutrientsCsv(report: readonly FertilizerReportRow[]): string {
  const lines = report
    .filter(row => row.activities.length)
    .flatMap(row => [
      line([
        quoted(row.landArea),
        quoted(row.square),
        codeOf(row),
        quoted(row.crop || t('packages.ui-reports.pages.ReportFieldsNutrientsPage.noCrop')),
        quoted(validityOf(row)),
        quoted(row.catchCrop ? 'x' : ''),
        row.crops.length ? mixtureOf(row) : '',
        ...blanks(7),
        ...amounts(row.nutrients),
      ]),
      ...row.activities.flatMap(activity =>
        activity.inputs.map((input, i) =>
          line([
            ...blanks(6),
            ...(i ? blanks(5) : workCells(activity).map(quoted)),
            quoted(inputName(input) || '-'),
            quoted(semiPreciseNumber(input.doseKg)),
            quoted(semiPreciseNumber(input.isWeighed ? undefined : input.doseL)),
            ...amounts(input.nutrients),
          ]),
        ),
      ),
    ])
  return line(headings.map(name => heading(name))) + lines.join('')
}
