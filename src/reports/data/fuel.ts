import { ActivityFilterSchema } from '../../activities/data/schemas/filters.ts'
import { as, type Doc, list, method, text } from '../../platform/data.ts'
import type { TaxRefundSummary } from './fuelRefund.ts'
import { MachineBookFilters } from './machinesFilters.ts'
import type { MachineRow } from './machinesRows.ts'
import type { Overview } from './overview.ts'
import { byMachine, type MachineBookSums, sumOf, sumsOf } from './machinesSums.ts'
import type { WorksAtOnce } from './worksAtOnce.ts'

export interface FuelReportRow extends MachineRow {
  isLivestockActivity: boolean
  /** The register's kind of what was spread. */
  fertilizer_type?: string | undefined
}

/** Nobody has written any down. Where some was and can't be told in litres, the row says that. */
export const lacksFuel = ({ fuel_consumed, fuel_error }: FuelReportRow): boolean => !fuel_consumed && !fuel_error

/** The rows that tell the time of their work: one on several fields took it once. */
export function withTime(rows: readonly FuelReportRow[]): ReadonlySet<FuelReportRow> {
  const first = new Map<string, FuelReportRow>()
  for (const row of rows) if (!first.has(row.activity_id)) first.set(row.activity_id, row)
  return new Set(first.values())
}

export interface FuelMachineSummary {
  /** The machine's name. */
  key: string
  value: MachineBookSums
}

export interface FuelReportResult {
  report: FuelReportRow[]
  machines: FuelMachineSummary[]
  /** Litres. */
  overall: { consumption: number }
  /** What the book leaves out: only the fuel of machines counts. */
  withoutMachine?: { works: number; litres: number }
  /** What it may count twice. */
  atOnce?: WorksAtOnce[]
}

/** The record book in one line: where and at what the fuel was burned. */
export interface BriefFuelSummary {
  /** Cadastral areas. */
  areas: string[]
  /** Kinds of work by their codes. */
  activities: string[]
  /** Litres. */
  overallConsumption: number
}

const FuelBookFilters = MachineBookFilters.extend({
  driverIds: list(text()).optional(),
  customAttributes: ActivityFilterSchema.fields.customAttributes,
})
export type FuelBookAsked = Doc<typeof FuelBookFilters>

export interface FuelBook {
  report: FuelReportResult
  taxReport: TaxRefundSummary
  briefReport: BriefFuelSummary
  /** Of a farm with several firms those that claim the tax for what is shown, each for its own land. */
  claimants: string[]
}
const question = { args: [FuelBookFilters], may: 'evidences.view', on: 'reader' } as const

export const FuelReportApi = {
  getReport: method('Orvana_Reports_GetFuelReport', { ...question, gives: as<FuelBook>() }),
  getOverview: method('Orvana_Reports_GetFuelOverview', { ...question, gives: as<Overview<FuelBook>>() }),
}

export const fuelResult = (report: FuelReportRow[]): FuelReportResult => ({
  report,
  machines: byMachine(report).map(rows => ({ key: rows[0]!.machine, value: sumsOf(rows) })),
  overall: { consumption: sumOf(report, row => row.fuel_consumed) },
})

const once = (texts: (string | undefined)[]) => [...new Set(texts.flatMap(text => text || []))]

export const calculateBriefReport = ({ report, overall }: FuelReportResult): BriefFuelSummary => ({
  areas: once(report.map(row => row.landArea)),
  activities: once(report.map(({ activity_type: type }) => (type === 'movingToField' ? 'movingToFieldReport' : type))),
  overallConsumption: overall.consumption,
})
