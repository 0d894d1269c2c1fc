import { formatDatesFromTo, number, semiPreciseNumber, wholeNumber } from '../../../core/data/formatting.ts'
import { t, textTable } from '../../../platform/data.ts'
import type { FertilizerInputRow } from '../fertilizerInputs.ts'
import { countedNitrogen, type FertilizerActivityRow, type FertilizerReportRow } from '../fertilizerRows.ts'
import { rangeOf, verdictOf } from '../nitrogenVerdict.ts'
import { blanks, codeOf, line, mixtureOf, quoted, validityOf } from './csv.ts'

const headings = [
  'district',
  'name',
  'square',
  'code',
  'crop',
  'cropSeason',
  'catchCrop',
  'mixture',
  'area',
  'coveredArea',
  'datePasture',
  'dateTiling',
  'fertilizerAnimals',
  'doseKgHa',
  'doseLHa',
  'nitrogenContentMass',
  'nitrogenContentVolume',
  'nitrogenKgHa',
  'nitrogenMax',
  'nitrogenYield',
  // stands last, as programs know the others by their places
  'nitrogenEffect',
] as const
const heading = textTable('packages.ui-reports.pages.Report_fields_fertilizers_page.exportHeaders.', headings)

/** Why there is no number in place of the limit, and what can be told all the same. */
const withoutLimit = (row: FertilizerReportRow) =>
  verdictOf(row) || [row.nitrogenInputError, rangeOf(row)].filter(Boolean).join(' ')

function nitrogenOf(row: FertilizerReportRow): string[] {
  const { nitrogenInputLimit: limit, yieldLevel } = row
  const limitCell = limit ? wholeNumber(limit) : withoutLimit(row)
  return [
    quoted(semiPreciseNumber(countedNitrogen(row))),
    limitCell && quoted(limitCell),
    limit && yieldLevel ? quoted(String(yieldLevel)) : '',
  ]
}

function sourceOf({ fertilizerSource, inputType, animalsCount, animalsCountUnit }: FertilizerInputRow): string {
  const name = fertilizerSource || '-'
  if (inputType !== 'pasture') return name
  const grazing = t('packages.ui-reports.pages.Report_fields_fertilizers_page.labels.pasture')
  return `${name}(${grazing} ${number(animalsCount)} ${animalsCountUnit ?? ''})`
}

/** Land and dates of a work stand beside its first input alone. */
export function workOf(activity: FertilizerActivityRow): string[] {
  const { tillingFromDate, tillingToDate } = activity
  return [
    quoted(activity.straw_decomposition ? 'x' : ''),
    quoted(semiPreciseNumber(activity.landAreaHa)),
    quoted(semiPreciseNumber(activity.coveredAreaHa)),
    quoted(formatDatesFromTo(activity.fromDate, activity.toDate)),
    tillingFromDate ? quoted(formatDatesFromTo(tillingFromDate, tillingToDate)) : '',
  ]
}

const inputOf = (input: FertilizerInputRow): string[] => [
  quoted(sourceOf(input)),
  quoted(semiPreciseNumber(input.doseKg)),
  quoted(semiPreciseNumber(input.isWeighed ? undefined : input.doseL)),
  quoted(semiPreciseNumber(input.rates.N)),
  input.volumeRates.N ? quoted(number(input.volumeRates.N)) : '',
  quoted(semiPreciseNumber(input.nutrients.N)),
  ...(input.nitrogenEffect === undefined ? [] : [...blanks(2), quoted(input.nitrogenEffect)]),
]

/** The fertiliser record as a table: a line for the crop of each field, then one for each input. */
export function fertilizersCsv(report: readonly FertilizerReportRow[], showFieldNames = false): string {
  const named = <T>(cell: T): T[] => (showFieldNames ? [cell] : [])
  const lines = report
    .filter(row => row.activities.length)
    .flatMap(row => [
      line([
        quoted(row.landArea),
        ...named(quoted(row.fieldName)),
        quoted(row.square),
        showFieldNames ? quoted(row.code) : codeOf(row),
        quoted(row.crop || t('packages.ui-reports.pages.Report_fields_fertilizers_page.labels.noCrop')),
        quoted(validityOf(row)),
        quoted(row.catchCrop ? 'x' : ''),
        row.crops.length ? mixtureOf(row) : '',
        ...blanks(9),
        ...nitrogenOf(row),
      ]),
      ...row.activities.flatMap(activity =>
        activity.inputs.map((input, i) =>
          line([...blanks(showFieldNames ? 7 : 6), ...(i ? blanks(5) : workOf(activity)), ...inputOf(input)]),
        ),
      ),
    ])
  return line(headings.filter(name => showFieldNames || name !== 'name').map(name => heading(name))) + lines.join('')
}
