import { textTable } from '../../platform/data.ts'
import { line, quoted } from './exports/csv.ts'
import type { MachinesReportResult } from './machines.ts'
import { fileCells, fileHeadings } from './machinesColumns.ts'
import { fileCells as sumCells, fileHeadings as sumHeadings } from './machinesSumColumns.ts'

const text = textTable('packages.ui-reports.components.Detailed_fuel_report.labels.', ['summary', 'detail'])

/** The address of each record comes last, under no heading. */
export const machinesCsv = ({ report }: MachinesReportResult): string =>
  line(fileHeadings()) + report.map(row => line([...fileCells(row), row.activity_record_url].map(quoted))).join('')

/** Its lines end with their last cell, unlike the heading. */
export const machinesSummaryCsv = ({ machines }: MachinesReportResult): string =>
  line(sumHeadings()) + machines.map(machine => `${sumCells(machine).map(quoted).join(';')}\n`).join('')

export const machinesBothCsv = (report: MachinesReportResult): string =>
  [text('summary'), machinesSummaryCsv(report), text('detail'), machinesCsv(report)].join('\n')
