import { formatDateTime, number } from '../../../core/data/formatting.ts'
import { NumberHelpers } from '../../../core/data/numbers.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { worksByDriving } from '../../../machines/data/machines.ts'
import { t, textTable } from '../../../platform/data.ts'
import { csvCell } from '../../../widgets/data/sheets.ts'
import type { Column } from '../../../widgets/offers.ts'
import { Refueling, type Refuelling } from '../../data/refueling.ts'

const names = [
  'trans_date',
  'device_name',
  'device_number_plate',
  'device_evidence_number',
  'driver_name',
  'merchant_name',
  'product_name',
  'trans_quantity',
  'trans_price_unit_tax',
  'trans_price_total_tax',
  'fuel_distribution_error',
] as const
const heading = textTable('packages.ui-refueling.components.RefuelingTable.headers.', names)

const figures: readonly string[] = ['trans_quantity', 'trans_price_unit_tax', 'trans_price_total_tax']
export const fillingColumns = (): Column<Refuelling>[] =>
  names.map(value => ({ text: heading(value), value, ...(figures.includes(value) && { align: 'right' }) }))

const amount = (value: number | null | undefined) => (Number.isFinite(value) ? value! : 0)

/** It was never made, or was paid back: it stays in sight, and counts for nothing. */
export const isCancelled = ({ status }: Refuelling): boolean => status === Refueling.STATUS.REVERTED

/** What all fillings come to, whichever of them the page shows. */
export function sumsOf(all: readonly Refuelling[]) {
  const fillings = all.filter(filling => !isCancelled(filling))
  const litres = fillings.map(({ trans_quantity }) => amount(trans_quantity))
  const prices = fillings.map(({ trans_price_unit_tax }) => amount(trans_price_unit_tax))
  return {
    trans_quantity: litres.reduce((sum, each) => sum + each, 0),
    trans_price_unit_tax: NumberHelpers.weightedMean(prices, litres) ?? 0,
    trans_price_total_tax: fillings.reduce((sum, filling) => sum + amount(filling.trans_price_total_tax), 0),
  }
}

type Figures = Partial<ReturnType<typeof sumsOf>>
const UNITS = { trans_quantity: 'l', trans_price_unit_tax: 'Kč', trans_price_total_tax: 'Kč' } as const
export const figureOf = (figured: Figures, name: string): { amount: string; unit: string } | undefined =>
  isFigure(name) ? { amount: number(amount(figured[name])), unit: UNITS[name] } : undefined
const isFigure = (name: string): name is keyof typeof UNITS => name in UNITS

const quoted = (cell: string) => `${csvCell(cell)};`
const writtenFigures = (figured: Figures) =>
  Object.keys(UNITS).map(name => {
    const { amount, unit } = figureOf(figured, name)!
    return `${amount} ${unit}`
  })

/** All fillings as the stations tell them, whatever columns are shown. */
export function fillingsCsv(fillings: readonly Refuelling[]): string {
  const headings = names.filter(name => name !== 'fuel_distribution_error').map(name => heading(name))
  const rows = fillings.map(filling => [
    formatDateTime(filling.trans_date),
    filling.device_name,
    filling.device_number_plate,
    filling.device_evidence_number,
    filling.driver_name,
    filling.merchant_name,
    filling.product_name,
    ...writtenFigures(filling),
    ...(isCancelled(filling) ? [t('refueling.cancelled')] : []),
  ])
  const sums = [
    t('packages.ui-refueling.components.RefuelingTable.export.sum'),
    ...Array.from({ length: 6 }, () => ''),
    ...writtenFigures(sumsOf(fillings)),
  ]
  // an unnamed column has always closed the headings; it says what was cancelled
  return [[...headings, ''], ...rows, sums].map(row => row.map(cell => quoted(cell ?? '')).join('')).join('\n')
}

/** Paired, and its fuel stands with the work that burned it. */
export const isShared = ({ status, fuel_distribution_error }: Refuelling): boolean =>
  status === Refueling.STATUS.PAIRED && !fuel_distribution_error

/** Rides of a car or a lorry are its work, those of other machines are not. */
export const worksOf = ({ activities, machine }: Refuelling) =>
  (activities ?? []).filter(
    ({ activity_type }) => worksByDriving(machine?.type) || activity_type !== ActivityType.TRANSPORT,
  )

export const machineNameOf = ({ machine, device_name }: Refuelling): string => machine?.name ?? device_name ?? ''
/** The plate that was at the station comes first: it may have been moved to another machine since. */
export const plateOf = ({ machine, device_number_plate }: Refuelling): string =>
  device_number_plate ?? machine?.registration ?? ''
export const driverNameOf = ({ user, driver_name }: Refuelling): string => user?.name ?? driver_name ?? ''

/** What a filling tells under a column of texts. */
export function textOf(filling: Refuelling, column: string): string {
  switch (column) {
    case 'trans_date':
      return formatDateTime(filling.trans_date)
    case 'device_name':
      return machineNameOf(filling)
    case 'device_number_plate':
      return plateOf(filling)
    case 'driver_name':
      return driverNameOf(filling)
    case 'device_evidence_number':
    case 'merchant_name':
    case 'product_name':
      return filling[column] ?? ''
    default:
      return ''
  }
}
