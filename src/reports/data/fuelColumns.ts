// What the diary of diesel tells of each work on each field. A column stands here once, for the file and for the page, which is
// printed too; one that lacks either doesn't compile.
import { endsWorked, whenWorked } from '../../activities/data/whenWorked.ts'
import { number } from '../../core/data/formatting.ts'
import { hasText, t, textTable } from '../../platform/data.ts'
import { quoted } from './exports/csv.ts'
import type { FuelReportRow } from './fuel.ts'
import { machineTitle, workTitle } from './machinesRows.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const names = [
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
const heading = textTable('packages.ui-reports.components.Fuel_report.exportHeaders.', names)
const kind = textTable('packages.ui-reports.components.Fuel_report.labels.', ['workWithAnimals', 'fieldWork'])

/** Columns of the page, of which everybody chooses his own. */
const pageCells = [
  'machine',
  'customer',
  'landArea',
  'fromDate',
  'formattedDuration',
  'isLivestockActivity',
  'specific_activity_type',
  'landAreaHa',
  'coveredAreaHa',
  'distance',
  'fieldName',
  'square',
  'fuel_consumed',
  'fuel_consumed_km',
] as const
export type PageCell = (typeof pageCells)[number]

/** A work on several fields took its time once, and tells it in the first of its rows. */
type Text = (row: FuelReportRow, isTimed: boolean) => string | undefined

const onLand = ({ fuel_unit }: FuelReportRow) => fuel_unit === 'l/ha'
/** Zero says nothing here, and is left out. */
const amount = (value: number | undefined): string => (value ? number(value) : '')
const reckoned = (value: number | false | undefined) => (value ? number(value) : undefined)
const inUnit = (value: number | undefined, unit: string) => `${number(value)}\u00a0${unit}`
const told = (value: number, unit: string) => (value ? inUnit(value, unit) : undefined)

const columns: Record<(typeof names)[number], { on: PageCell; file: Text; withoutQuotes?: true; page?: Text }> = {
  tractor: { on: 'machine', file: machineTitle },
  customer: { on: 'customer', file: row => row.customer ?? '' },
  district: { on: 'landArea', file: row => row.landArea ?? '' },
  name: { on: 'fieldName', file: row => row.fieldName ?? '' },
  square: {
    on: 'square',
    file: row => row.square ?? '',
    page: row => (onLand(row) ? [row.square, row.code].filter(Boolean).join(' / ') : undefined),
  },
  // on the page it stands with the square
  code: { on: 'square', file: row => row.code ?? '', page: () => undefined },
  date: {
    on: 'fromDate',
    file: row => endsWorked(row.fromDate, row.toDate).join(' - '),
    page: row => whenWorked(row.fromDate, row.toDate),
  },
  duration: { on: 'formattedDuration', file: (row, isTimed) => (isTimed ? row.formattedDuration : '') },
  workType: {
    on: 'isLivestockActivity',
    file: row => kind(row.isLivestockActivity ? 'workWithAnimals' : 'fieldWork'),
    withoutQuotes: true,
  },
  activityType: {
    on: 'specific_activity_type',
    file: ({ specific_activity_type: type, fertilizer_type: spread }) =>
      [workTitle(type), spread && hasText(spread) && t(spread)].filter(Boolean).join(' - '),
  },
  area: {
    on: 'landAreaHa',
    file: row => amount(row.landAreaHa),
    page: row => (onLand(row) ? inUnit(row.landAreaHa, 'ha') : undefined),
  },
  coveredAreaHa: {
    on: 'coveredAreaHa',
    file: row => amount(row.coveredAreaHa),
    page: row => (onLand(row) ? inUnit(row.coveredAreaHa, 'ha') : undefined),
  },
  distance: {
    on: 'distance',
    file: row => amount(row.distance),
    page: row => told(row.distance, 'km'),
  },
  consumptionHa: {
    on: 'fuel_consumed_km',
    file: row => reckoned(onLand(row) && row.fuel_consumed_ha),
    page: row => (onLand(row) ? told(row.fuel_consumed_ha, row.fuel_consumed_ha_unit) : undefined),
  },
  // the same kilometres once more, for whoever reckons with the file
  coveredAreaKm: { on: 'distance', file: row => reckoned(!onLand(row) && row.distance), page: () => undefined },
  consumptionLKm: {
    on: 'fuel_consumed_km',
    file: row => reckoned(row.fuel_consumed_km),
    page: row => (onLand(row) ? undefined : told(row.fuel_consumed_km, row.fuel_consumed_km_unit)),
  },
  consumptionL: {
    on: 'fuel_consumed',
    file: row => reckoned(row.fuel_consumed),
    page: row => inUnit(row.fuel_consumed, row.fuel_consumed_unit),
  },
}

export const fileHeadings = (): string[] => names.map(name => heading(name))
export const fileCells = (row: FuelReportRow, isTimed: boolean): string[] =>
  names.map(name => {
    const { file, withoutQuotes } = columns[name]
    return withoutQuotes ? (file(row, isTimed) ?? '') : quoted(file(row, isTimed))
  })

/** What the page says in each of its columns; nothing where they have nothing to tell of the work. */
export const pageTexts = (row: FuelReportRow, isTimed: boolean): Record<PageCell, string> =>
  Object.fromEntries(
    pageCells.map(cell => {
      const those = Object.values(columns).filter(({ on }) => on === cell)
      return [cell, those.map(({ file, page = file }) => page(row, isTimed) ?? '').join('')]
    }),
  ) as Record<PageCell, string>
