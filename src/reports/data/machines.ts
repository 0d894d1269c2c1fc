import { formatDurationDayDiff } from '../../core/data/formatting.ts'
import { as, type Doc, list, method, text } from '../../platform/data.ts'
import { MachineBookFilters } from './machinesFilters.ts'
import type { MachineRow } from './machinesRows.ts'
import type { Overview } from './overview.ts'
import { byMachine, type MachineBookSums, sumOf, sumsOf } from './machinesSums.ts'

/** Time, way, fuel and repairs are the field's share of the work, so that rows can be added up; the rest is the work's. */
export interface MachinesReportRow extends MachineRow {
  fullAreaHa?: number
  machine_company_branch: string | undefined
  driver: string
  driver_company_branch: string | undefined
  /** Joined by commas. */
  implement_name: string
  /** Litres as measured. */
  fuel_real_consumed: number | undefined
  fuel_real_unit: string
  /** Litres filled during the work. */
  fuel_input: number | undefined
  fuel_input_place: string | undefined
  mth_start: number | undefined
  mth_end: number | undefined
  /** Kč with VAT. */
  sum_price: number
  machine_repair_price: number
  machine_repair_hours: number
  machine_repair_note: string | undefined
  activity_record_url: string
}

interface Totals {
  /** Seconds. */
  duration: number
  formattedDuration: string
  machine_repair_price: number
  machine_repair_hours: number
}
export interface MachineSummary {
  /** The machine's name. */
  key: string
  value: MachineBookSums & Totals & { full_area: number }
}

export interface MachinesReportResult {
  report: MachinesReportRow[]
  machines: MachineSummary[]
  /** Litres and kilometres. */
  overall: Totals & { consumption: number; trueDistance: number }
}

const MachinesFilters = MachineBookFilters.extend({ driversIds: list(text()).optional() })
export type MachinesAsked = Doc<typeof MachinesFilters>
const question = { args: [MachinesFilters], may: 'evidences.view', on: 'reader' } as const

export const MachinesReportApi = {
  getReport: method('Orvana_Reports_GetMachinesReport', {
    ...question,
    gives: as<{ report: MachinesReportResult; taxReport: null; briefReport: null }>(),
  }),
  getOverview: method('Orvana_Reports_GetMachinesOverview', {
    ...question,
    gives: as<Overview<MachinesReportResult>>(),
  }),
}

function totalsOf(rows: readonly MachinesReportRow[]): Totals {
  const duration = sumOf(rows, row => row.duration)
  return {
    duration,
    formattedDuration: formatDurationDayDiff(duration),
    machine_repair_price: sumOf(rows, row => row.machine_repair_price),
    machine_repair_hours: sumOf(rows, row => row.machine_repair_hours),
  }
}

export const machinesResult = (report: MachinesReportRow[]): MachinesReportResult => ({
  report,
  machines: byMachine(report).map(rows => ({
    key: rows[0]!.machine,
    value: { ...sumsOf(rows), ...totalsOf(rows), full_area: sumOf(rows, row => row.fullAreaHa) },
  })),
  overall: {
    ...totalsOf(report),
    consumption: sumOf(report, row => row.fuel_consumed),
    trueDistance: sumOf(report, row => row.trueDistance),
  },
})
