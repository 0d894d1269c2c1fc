import { formatDatesFromTo, number } from '../../../core/data/formatting.ts'
import { textTable } from '../../../platform/data.ts'
import type { ManureAnswer, ManureRow } from '../manures.ts'
import { line, quoted } from './csv.ts'

const headings = [
  'season',
  'category',
  'stallingType',
  'djPerYear',
  'djPerYearValue',
  'productionSH',
  'totalProductionSH',
  'totalProductionN',
  'ratioN',
] as const
const heading = textTable('packages.ui-reports.pages.Report_manures_page.exportHeaders.', [...headings, 'summary'])

const rowOf = (row: ManureRow): string[] => [
  formatDatesFromTo(row.fromDate, row.toDate),
  row.animal_name,
  row.stall,
  `${number(row.animal_units)} DJ / 365 x ${row.days_in_stall} =`,
  String(row.animal_units_year),
  number(row.yearly_manures_per_dj),
  number(row.yearly_manures_production),
  number(row.nitrogen_input_kg),
  String(row.nitrogen_ratio),
]

/** What each herd gave. Its lines end without a separator, unlike the headings. */
export const manuresCsv = ({ report }: ManureAnswer): string =>
  line(headings.map(name => heading(name))) + report.map(row => `${rowOf(row).map(quoted).join(';')}\n`).join('')

export const manureLabel = textTable('packages.ui-reports.pages.Report_manures_page.summaryRowsExport.', [
  'row1',
  'row2',
  'row3',
  'row4',
  'row5',
  'row6',
  'row7',
  'row6fulfilled',
  'row6unfulfilled',
  'row7fulfilled',
  'row7unfulfilled',
])

/** The farm's sums and whether it keeps the two rules. */
export function manuresSummaryCsv({ overall }: ManureAnswer): string {
  const rows = [
    [manureLabel('row1'), number(overall.land_area_ha)],
    [manureLabel('row2'), number(overall.arable_land_area_ha)],
    [manureLabel('row3'), number(overall.yearly_manures_production)],
    [manureLabel('row4'), number(overall.nitrogen_input_kg)],
    [manureLabel('row5'), number(overall.nitrogen_land_area_kg_ha)],
    [manureLabel('row6'), manureLabel(overall.nitrogen_rule_passed ? 'row6fulfilled' : 'row6unfulfilled')],
    [
      manureLabel('row7'),
      `${manureLabel(overall.dzes6_passed ? 'row7fulfilled' : 'row7unfulfilled')} (min. ${number(overall.dzes6_threshold)} t)`,
    ],
  ]
  return `${heading('summary')};;\n${rows.map(([label, value]) => `${label}; ${quoted(value)};\n`).join('')}`
}
