import { formatDateTimeNS, number } from '../../core/data/formatting.ts'
import { hasText, t, textTable } from '../../platform/data.ts'
import { line, quoted } from './exports/csv.ts'
import { type BriefFuelSummary, type FuelReportResult, type FuelReportRow, withTime } from './fuel.ts'
import { machineTitle, workTitle } from './machinesRows.ts'

const headings = [
  'tractor',
  'customer',
  'district',
  'name',
  'square',
  'code',
  'date',
  'duration',
  'workType',
  'activityType',
  'area',
  'coveredAreaHa',
  'distance',
  'consumptionHa',
  'coveredAreaKm',
  'consumptionLKm',
  'consumptionL',
] as const
const sumHeadings = [
  'tractor',
  'coveredAreaHa',
  'consumptionHa',
  'coveredAreaKm',
  'consumptionKm',
  'consumptionTotal',
] as const
const briefHeadings = ['district', 'activityType', 'oilConsumption'] as const
const heading = textTable('packages.ui-reports.components.Fuel_report.exportHeaders.', headings)
const sumHeading = textTable('packages.ui-reports.components.Fuel_report.summaryRowHeadersExport.', sumHeadings)
const briefHeading = textTable('packages.ui-reports.components.Brief_fuel_report.exportHeaders.', briefHeadings)
const text = textTable('packages.ui-reports.components.Fuel_report.labels.', [
  'summary',
  'detail',
  'workWithAnimals',
  'fieldWork',
])

/** Zero says nothing here, and is left out. */
const amount = (value: number | undefined): string => quoted(value ? number(value) : '')
/** The same without quotes. */
const reckoned = (value: number | false): string => (value ? quoted(number(value)) : '')
const sum = (value: number | null): string => quoted(value === null ? '' : number(value))

function rowLine(row: FuelReportRow, duration: string): string {
  const onLand = row.fuel_unit === 'l/ha'
  const time = [row.fromDate, row.toDate].map(formatDateTimeNS).filter(Boolean).join(' - ')
  const work = [
    workTitle(row.specific_activity_type),
    row.fertilizer_type && hasText(row.fertilizer_type) && t(row.fertilizer_type),
  ]
  return line([
    quoted(machineTitle(row)),
    ...[row.customer, row.landArea, row.fieldName, row.square, row.code].map(name => quoted(name ?? '')),
    quoted(time),
    quoted(duration),
    text(row.isLivestockActivity ? 'workWithAnimals' : 'fieldWork'),
    quoted(work.filter(Boolean).join(' - ')),
    amount(row.landAreaHa),
    amount(row.coveredAreaHa),
    amount(row.distance),
    reckoned(onLand && row.fuel_consumed_ha),
    reckoned(!onLand && row.distance),
    reckoned(row.fuel_consumed_km),
    reckoned(row.fuel_consumed),
  ])
}

export function fuelCsv({ report }: FuelReportResult): string {
  const timed = withTime(report)
  const lines = report.map(row => rowLine(row, timed.has(row) ? row.formattedDuration : ''))
  return line(headings.map(name => heading(name))) + lines.join('')
}

export const fuelSummaryCsv = ({ machines }: FuelReportResult): string =>
  line(sumHeadings.map(name => sumHeading(name))) +
  machines
    .map(({ key, value }) =>
      line([
        quoted(machineTitle({ machine: key, registration: value.registration })),
        ...[value.covered_area, value.fuel_ha, value.distance, value.fuel_km, value.fuel_consumed].map(sum),
      ]),
    )
    .join('')

export const fuelBothCsv = (report: FuelReportResult): string =>
  [text('summary'), fuelSummaryCsv(report), text('detail'), fuelCsv(report)].join('\n')

export const briefFuelCsv = ({ areas, activities, overallConsumption }: BriefFuelSummary): string =>
  line(briefHeadings.map(name => briefHeading(name))) +
  line([quoted(areas.join(', ')), quoted(activities.map(workTitle).join(', ')), quoted(number(overallConsumption))])
