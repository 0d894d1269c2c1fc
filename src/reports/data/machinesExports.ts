import { formatDatesFromToShort, formatTime, number } from '../../core/data/formatting.ts'
import { textTable } from '../../platform/data.ts'
import { csvNumber } from '../../widgets/data/sheets.ts'
import { line, quoted } from './exports/csv.ts'
import type { MachinesReportResult, MachinesReportRow } from './machines.ts'
import { machineTitle, workTitle } from './machinesRows.ts'

const headings = [
  'driver',
  'tractor',
  'customer',
  'customerDriver',
  'customerTractor',
  'date',
  'timeFrom',
  'timeTo',
  'duration',
  'activityType',
  'aggregation',
  'area',
  'coveredArea',
  'coveredArea2',
  'coveredAreaKm',
  'volume',
  'distance',
  'landArea',
  'square',
  'code',
  'district',
  'consumption',
  'mth',
  'refueling1',
  'refueling2',
  'repairsPrice',
  'repairsDuration',
  'repairsNote',
  'price',
] as const
const sumHeadings = [
  'tractor',
  'totalDuration',
  'coveredArea1',
  'coveredArea2',
  'consumptionHa',
  'coveredAreaKm',
  'consumption100km',
  'totalDistance',
  'totalConsumption',
  'totalRepairsPrice',
  'totalRepairsDuration',
] as const
const heading = textTable('packages.ui-reports.components.Detailed_fuel_report.exportHeaders.', headings)
const sumHeading = textTable('packages.ui-reports.components.Detailed_fuel_report.summaryRowHeaderExport.', sumHeadings)
const text = textTable('packages.ui-reports.components.Detailed_fuel_report.labels.', ['summary', 'detail'])

const amount = (value: number | undefined): string => quoted(number(value || 0))
const named = (name: string | undefined): string => quoted(name ?? '')
/** Without quotes where the work is on no field. */
const place = (name: string | undefined): string => (name ? quoted(name) : '')

export const engineHours = ({ mth_start, mth_end }: MachinesReportRow): string =>
  mth_start ? `${csvNumber(mth_start)} - ${mth_end ? csvNumber(mth_end) : ''}` : ''
export const doseText = ({ amount, amount_unit }: MachinesReportRow): string =>
  `${amount === undefined ? '' : csvNumber(amount)} ${amount_unit ?? ''}`

/** The address of the record comes last, under no heading. */
const rowLine = (row: MachinesReportRow): string =>
  line([
    named(row.driver),
    quoted(machineTitle(row)),
    named(row.customer),
    named(row.driver_company_branch),
    named(row.machine_company_branch),
    quoted(formatDatesFromToShort(row.fromDate, row.toDate)),
    quoted(formatTime(row.fromDate)),
    quoted(formatTime(row.toDate)),
    quoted(row.formattedDuration),
    quoted(workTitle(row.specific_activity_type)),
    named(row.implement_name),
    amount(row.landAreaHa),
    amount(row.coveredAreaHa),
    amount(row.fullAreaHa),
    amount(row.distance),
    quoted(doseText(row)),
    amount(row.trueDistance),
    place(row.fieldName),
    place(row.square),
    place(row.code),
    place(row.landArea),
    amount(row.fuel_consumed),
    quoted(engineHours(row)),
    quoted(row.fuel_input || 0),
    named(row.fuel_input_place),
    amount(row.machine_repair_price),
    amount(row.machine_repair_hours),
    named(row.machine_repair_note),
    amount(row.sum_price),
    quoted(row.activity_record_url),
  ])

export const machinesCsv = ({ report }: MachinesReportResult): string =>
  line(headings.map(name => heading(name))) + report.map(rowLine).join('')

/** Its lines end with their last cell, unlike the heading. */
export const machinesSummaryCsv = ({ machines }: MachinesReportResult): string =>
  line(sumHeadings.map(name => sumHeading(name))) +
  machines
    .map(({ key, value }) => {
      const { covered_area, full_area, fuel_ha, distance, fuel_km, true_distance, fuel_consumed } = value
      const cells = [
        quoted(machineTitle({ machine: key, registration: value.registration })),
        quoted(value.formattedDuration),
        ...[covered_area, full_area, fuel_ha, distance, fuel_km, true_distance, fuel_consumed]
          .concat(value.machine_repair_price, value.machine_repair_hours)
          .map(sum => quoted(sum === null ? '' : number(sum))),
      ]
      return `${cells.join(';')}\n`
    })
    .join('')

export const machinesBothCsv = (report: MachinesReportResult): string =>
  [text('summary'), machinesSummaryCsv(report), text('detail'), machinesCsv(report)].join('\n')
