import { formatDatesFromTo, number, preciseNumber } from '../../../core/data/formatting.ts'
import { toLocaleFixed } from '../../../core/data/numbers.ts'
import { Units } from '../../../core/data/units.ts'
import { t, textTable } from '../../../platform/data.ts'
import type { PlantProtectionActivity, PlantProtectionInput, PlantProtectionRow } from '../protections.ts'
import { blanks, codeOf, line, mixtureOf, quoted, validityOf } from './csv.ts'

const headings = [
  'district',
  'name',
  'square',
  'code',
  'crop',
  'cropValidity',
  'mixture',
  'area',
  'coveredArea',
  'applicationDate',
  'meansOfApplication',
  'agentName',
  'doseHa',
  'totalDose',
  'activeSubstance',
  'applicationPurpose',
  'applicationSuccessful',
  // stands last, as programs know the others by their places
  'registration',
] as const
const heading = textTable('packages.ui-reports.pages.Report_plants_protections_page.exportHeaders.', headings)
const worked = textTable('packages.ui-reports.components.Plants_protection_report_activity_row.labels.', ['yes', 'no'])

/** What was used of a product on the field. An amount on land that nobody has measured is that already. */
export function totalDose({ dose, doseUnit }: PlantProtectionInput, hectares: number): string {
  const unit = Units.getAbsoluteUnit(doseUnit)
  return `${toLocaleFixed(unit === doseUnit ? dose : dose * hectares, 4)} ${unit}`
}

export const substancesOf = ({ activeSubs }: PlantProtectionInput): string =>
  (activeSubs ?? []).map(({ name, dose, unit }) => `${name ?? ''} ${preciseNumber(dose)} ${unit ?? ''}`).join(', ')

/** What the product was used against. Several are named only as those that somebody has still to choose from. */
export const reasonsOf = ({ purposes: [first = '', ...others] }: PlantProtectionInput): string =>
  others.length ? t('reports.protections.notChosen', { organisms: [first, ...others].join(', ') }) : first

const productOf = (input: PlantProtectionInput, hectares: number): string[] => [
  quoted(input.name),
  quoted(`${preciseNumber(input.dose)} ${input.doseUnit}`),
  quoted(totalDose(input, hectares)),
  input.activeSubs ? quoted(substancesOf(input)) : '',
  quoted(reasonsOf(input)),
  input.isEfficient === undefined ? '' : quoted(worked(input.isEfficient ? 'yes' : 'no')),
  input.registration ? quoted(input.registration) : '',
]

/** The first product of a spraying goes on in its line, the others begin lines of their own. */
function sprayingOf(activity: PlantProtectionActivity, before: number): string[][] {
  const { landAreaHa, coveredAreaHa, fromDate, toDate, applicationType, inputs } = activity
  const work = [
    quoted(number(landAreaHa)),
    quoted(number(coveredAreaHa)),
    quoted(formatDatesFromTo(fromDate, toDate)),
    quoted(applicationType),
  ]
  const [first, ...others] = inputs.map(input => productOf(input, coveredAreaHa))
  return [[...work, ...(first ?? [])], ...others.map(product => [...blanks(before + 4), ...product])]
}

/** The plant-protection record as a table. */
export function protectionsCsv(report: readonly PlantProtectionRow[], showFieldNames = false): string {
  const before = showFieldNames ? 7 : 6
  const lines = report.flatMap(row => {
    const field = [
      quoted(row.landArea),
      ...(showFieldNames ? [quoted(row.fieldName)] : []),
      quoted(row.square),
      showFieldNames ? quoted(row.code) : codeOf(row),
      quoted(row.crop || t('reports.protections.noCrop')),
      row.crop ? quoted(validityOf(row)) : '',
      mixtureOf(row),
    ]
    return row.activities.flatMap((activity, i) => {
      const [first = [], ...others] = sprayingOf(activity, before)
      return [[...(i ? blanks(before) : field), ...first], ...others].map(line)
    })
  })
  return line(headings.filter(name => showFieldNames || name !== 'name').map(name => heading(name))) + lines.join('')
}
