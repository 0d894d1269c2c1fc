import { dayOf } from '../../core/data/dates.ts'
import { toLocaleFixed } from '../../core/data/numbers.ts'
import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { as, collection, date, type Doc, method, record, text, whole } from '../../platform/data.ts'
import type { FuelReportResult } from './fuel.ts'
import { isDrive } from './fuelWork.ts'
import { sumOf } from './machinesSums.ts'

/**
 * What the state gives back of the tax on 1,000 litres burned in growing crops, in Kč: 40 % of 10,950 Kč. Read in press
 * reports on the act in force since 2020; the tax itself is written from memory, and later changes are not known. Farms
 * with enough livestock get 9,500 Kč.
 */
const REFUND_RATE = 4380

/** While the tax on diesel was lowered, less came back by a formula of its own, whose figures aren't known. */
const LOWERED = { from: '2022-06', to: '2023-07' }
const refundRateIn = (month: string): number | undefined =>
  month >= LOWERED.from && month <= LOWERED.to ? undefined : REFUND_RATE

const TaxRefundSummarySchema = record({
  /** Hectares, litres, Kč for 1,000 l, and Kč, as they are printed; the last two only where the law's rate is known. */
  area: text(),
  consumption: text(),
  tax_back_rate: text().optional(),
  tax_back_amount: text().optional(),
  year: whole(),
  /** "leden" */
  month: text(),
})
export type TaxRefundSummary = Doc<typeof TaxRefundSummarySchema>

const months = new Intl.DateTimeFormat('cs-CZ', { month: 'long', timeZone: 'UTC' })
/** "leden" for 0. */
export const monthName = (month: number): string => months.format(Date.UTC(2000, month))

/** The figures of the claim for the month that the day lies in. */
export function calculateTaxReport({ report, overall }: FuelReportResult, day: Date): TaxRefundSummary {
  const [year = 0, month = 1] = dayOf(day).split('-').map(Number)
  const rate = refundRateIn(dayOf(day).slice(0, 7))
  return {
    area: toLocaleFixed(
      // a firm's share of a drive goes by hectares, yet nothing was worked on them
      sumOf(report, row => (isDrive(row) ? 0 : row.coveredAreaHa)),
      3,
    ),
    consumption: toLocaleFixed(overall.consumption),
    ...(rate && {
      tax_back_rate: toLocaleFixed(rate),
      tax_back_amount: toLocaleFixed((rate * overall.consumption) / 1000),
    }),
    year,
    month: monthName(month - 1),
  }
}

const { user_id, created } = SchemaDefs.base()

/** Statements that were asked for, each by its key. */
export const FuelReportPdf = collection(
  'Orvana.Reports.FuelReportPdf',
  record({
    _id: text().optional(),
    user_id,
    created,
    hash: text(),
    report: TaxRefundSummarySchema,
    /** The farm as it stands on the statement, and nothing else of the account. */
    user: record({
      name: text().optional(),
      id: text().optional(),
      vat: text().optional(),
      address: text().optional(),
    }),
    /** 0 is January. */
    month: whole().min(0).max(11),
    year: whole(),
    /** Whose land alone is counted, of a farm with several firms. */
    firm: text().optional(),
  }),
  { indexes: ['hash', 'user_id'] },
)

/** The server answers with the statement at this address and its key. */
export const REFUND_PDF = '/evidence/denik-nafty/priznani/pdf/'

const aMonth = { may: 'evidences.view', on: 'server', gives: as<string>() } as const
/** 0 is January. */
const MonthSchema = record({
  month: whole().min(0).max(11),
  year: whole().min(1970).max(2999),
  /** Which of the farm's firms claims, by its name in the land registry; the main one where none is named. */
  firm: text().optional(),
})

/** Both give the key of a statement. It is always of the whole month that it names, whatever period is looked at. */
export const FuelReportPdfApi = {
  createPdfReport: method('Orvana_FuelReport_Pdf', {
    args: [MonthSchema.extend({ from: date().optional(), to: date().optional() })],
    ...aMonth,
  }),
  /** The month in which the period begins. */
  getReport: method('Orvana_GetReport', { args: [record({ from: date(), to: date().optional() })], ...aMonth }),
  /** The figures that a statement is made of. */
  getFigures: method('Orvana_FuelReport_GetFigures', {
    args: [MonthSchema],
    may: 'evidences.view',
    on: 'reader',
    gives: as<TaxRefundSummary>(),
  }),
  /** The sheet of a key as it is printed, in base64. */
  drawSheet: method('Orvana_FuelReport_DrawSheet', {
    args: [text()],
    may: 'evidences.view',
    on: 'reader',
    gives: as<string>(),
  }),
}
