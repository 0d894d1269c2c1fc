// What the overview of machines tells of each work. A column stands here once, for the file and for the page, which is printed
// too; one that lacks either doesn't compile.
import { hoursWorked, whenWorked } from '../../activities/data/whenWorked.ts'
import { formatDatesFromToShort, number } from '../../core/data/formatting.ts'
import { t, textTable } from '../../platform/data.ts'
import { csvNumber } from '../../widgets/data/sheets.ts'
import type { MachinesReportRow } from './machines.ts'
import { machineTitle, workTitle } from './machinesRows.ts'
import { type CellLines, linesByCell, type OnPage, pageColumns } from './pageTexts.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const names = [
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
const heading = textTable('packages.ui-reports.components.Detailed_fuel_report.exportHeaders.', names)

/** Cells of a work on the page. */
export const pageCells = pageColumns({
  when: { heading: () => t('reports.machines.when') },
  machine: { heading: () => t('reports.machines.machine') },
  work: { heading: () => t('reports.machines.work') },
  place: { heading: () => t('reports.machines.place') },
  time: { heading: () => t('reports.machines.time'), align: 'right' },
  hectares: { heading: () => t('reports.machines.hectares'), align: 'right' },
  kilometres: { heading: () => t('reports.machines.kilometres'), align: 'right' },
  litres: { heading: () => t('reports.machines.litres'), align: 'right' },
})

/** Beside the kind of work stands how much was spread or carried. */
const places = { ...pageCells, dose: true }
type Place = keyof typeof places

/** A cell without a text is empty in the file. The page says the same as the file, or has words of its own. */
type Text = (row: MachinesReportRow) => string | undefined
type Column = { file: Text } & (
  | (OnPage<Place> & { page?: Text })
  // the page says it in the words of another column, or not at all
  | { on: 'file alone'; page?: never }
)

const amount = (value: number | undefined): string => number(value || 0)

const columns: Record<(typeof names)[number], Column> = {
  driver: { on: 'when', file: row => row.driver },
  tractor: { on: 'machine', leads: true, file: machineTitle, page: row => row.machine },
  customer: { on: 'place', file: row => row.customer ?? '' },
  customerDriver: { on: 'file alone', file: row => row.driver_company_branch ?? '' },
  customerTractor: { on: 'file alone', file: row => row.machine_company_branch ?? '' },
  date: {
    on: 'when',
    leads: true,
    file: row => formatDatesFromToShort(row.fromDate, row.toDate),
    page: row => whenWorked(row.fromDate, row.toDate),
  },
  timeFrom: { on: 'file alone', file: row => hoursWorked(row.fromDate, row.toDate)[0] },
  timeTo: { on: 'file alone', file: row => hoursWorked(row.fromDate, row.toDate)[1] },
  duration: { on: 'time', leads: true, file: row => row.formattedDuration },
  activityType: { on: 'work', leads: true, file: row => workTitle(row.specific_activity_type) },
  aggregation: { on: 'machine', file: row => row.implement_name },
  area: { on: 'file alone', file: row => amount(row.landAreaHa) },
  coveredArea: {
    on: 'hectares',
    leads: true,
    file: row => amount(row.coveredAreaHa),
    page: row => (row.fieldId ? number(row.coveredAreaHa) : undefined),
  },
  coveredArea2: { on: 'file alone', file: row => amount(row.fullAreaHa) },
  coveredAreaKm: { on: 'file alone', file: row => amount(row.distance) },
  volume: { on: 'dose', leads: true, file: doseOf, page: row => doseOf(row).trim() },
  distance: { on: 'kilometres', leads: true, file: row => amount(row.trueDistance) },
  landArea: { on: 'place', leads: true, file: row => row.fieldName || undefined },
  square: {
    on: 'place',
    leads: true,
    file: row => row.square || undefined,
    page: row => [row.square, row.code].filter(Boolean).join(' '),
  },
  code: { on: 'file alone', file: row => row.code || undefined },
  district: { on: 'place', leads: true, file: row => row.landArea || undefined },
  consumption: { on: 'litres', leads: true, file: row => amount(row.fuel_consumed) },
  mth: {
    on: 'work',
    file: engineHoursOf,
    page: row => engineHoursOf(row) && t('reports.machines.engineHours', { hours: engineHoursOf(row) }),
  },
  refueling1: {
    on: 'work',
    file: row => csvNumber(row.fuel_input || 0),
    page: ({ fuel_input: litres, fuel_input_place: place = '' }) =>
      litres ? t('reports.machines.filled', { litres: number(litres), place }).trim() : undefined,
  },
  refueling2: { on: 'file alone', file: row => row.fuel_input_place ?? '' },
  repairsPrice: { on: 'work', file: row => amount(row.machine_repair_price), page: repairOf },
  repairsDuration: { on: 'file alone', file: row => amount(row.machine_repair_hours) },
  repairsNote: { on: 'file alone', file: row => row.machine_repair_note ?? '' },
  price: {
    on: 'work',
    file: row => amount(row.sum_price),
    page: ({ sum_price: price }) => (price ? t('reports.machines.price', { price: number(price) }) : undefined),
  },
}

/** "200 kg/ha" */
function doseOf({ amount, amount_unit }: MachinesReportRow): string {
  return `${amount === undefined ? '' : csvNumber(amount)} ${amount_unit ?? ''}`
}
/** "1200 - 1206,5" */
function engineHoursOf({ mth_start, mth_end }: MachinesReportRow): string {
  return mth_start ? `${csvNumber(mth_start)} - ${mth_end ? csvNumber(mth_end) : ''}` : ''
}
function repairOf({
  machine_repair_price: price,
  machine_repair_hours: hours,
  machine_repair_note: note,
}: MachinesReportRow) {
  if (!price && !hours) return undefined
  return [t('reports.machines.repair', { price: number(price), hours: number(hours) }), note].filter(Boolean).join(', ')
}

export const fileHeadings = (): string[] => names.map(name => heading(name))
export const fileCells = (row: MachinesReportRow): (string | undefined)[] => names.map(name => columns[name].file(row))

export const pageTexts = (row: MachinesReportRow): Record<Place, CellLines> =>
  linesByCell(
    places,
    Object.values(columns).flatMap(column =>
      column.on === 'file alone' ? [] : { ...column, text: (column.page ?? column.file)(row) },
    ),
  )
