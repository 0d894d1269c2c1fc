// What the overview of machines adds up for each of them. A column stands here once, for the file and for the page, which is
// printed too; one that lacks either doesn't compile.
import { number } from '../../core/data/formatting.ts'
import { t, textTable } from '../../platform/data.ts'
import type { MachineSummary } from './machines.ts'
import { machineTitle } from './machinesRows.ts'
import { pageColumns } from './pageTexts.ts'

/** In the order of the file. Other programs know its columns by their places, so a new one stands last. */
const names = [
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
const heading = textTable('packages.ui-reports.components.Detailed_fuel_report.summaryRowHeaderExport.', names)

/** Cells of a machine on the page. */
export const pageCells = pageColumns({
  machine: { heading: () => t('reports.machines.machine') },
  time: { heading: () => t('reports.machines.time'), align: 'right' },
  area: { heading: () => t('reports.machines.area'), align: 'right' },
  perHectare: { heading: () => t('reports.machines.perHectare'), align: 'right' },
  way: { heading: () => t('reports.machines.way'), align: 'right' },
  perHundred: { heading: () => t('reports.machines.perHundred'), align: 'right' },
  driven: { heading: () => t('reports.machines.driven'), align: 'right' },
  fuel: { heading: () => t('reports.machines.fuel'), align: 'right' },
  repairs: { heading: () => t('reports.machines.repairs'), align: 'right' },
})
type PageCell = keyof typeof pageCells

interface Column {
  on: PageCell
  file(machine: MachineSummary): string
  page?(machine: MachineSummary): string
}
type Sum = Exclude<keyof MachineSummary['value'], 'registration' | 'formattedDuration'>

/** The page adds the unit, and a dash for an average without hectares or kilometres. */
const sum = (on: PageCell, name: Sum, unit: string): Column => ({
  on,
  file: ({ value: { [name]: amount } }) => (amount === null ? '' : number(amount)),
  page: ({ value: { [name]: amount } }) => (amount === null ? '-' : `${number(amount)}\u00a0${unit}`),
})

const columns: Record<(typeof names)[number], Column> = {
  tractor: {
    on: 'machine',
    file: ({ key, value }) => machineTitle({ machine: key, registration: value.registration }),
  },
  totalDuration: { on: 'time', file: ({ value }) => value.formattedDuration },
  coveredArea1: sum('area', 'covered_area', 'ha'),
  coveredArea2: sum('area', 'full_area', 'ha'),
  consumptionHa: sum('perHectare', 'fuel_ha', 'l/ha'),
  coveredAreaKm: sum('way', 'distance', 'km'),
  consumption100km: sum('perHundred', 'fuel_km', 'l/100km'),
  totalDistance: sum('driven', 'true_distance', 'km'),
  totalConsumption: sum('fuel', 'fuel_consumed', 'l'),
  totalRepairsPrice: sum('repairs', 'machine_repair_price', 'Kč'),
  totalRepairsDuration: sum('repairs', 'machine_repair_hours', 'hod.'),
}

export const fileHeadings = (): string[] => names.map(name => heading(name))
export const fileCells = (machine: MachineSummary): string[] => names.map(name => columns[name].file(machine))

/** Some cells of the page have a line for each of two sums. */
export const pageLines = (machine: MachineSummary, cell: PageCell): string[] =>
  Object.values(columns).flatMap(({ on, file, page = file }) => (on === cell ? page(machine) : []))
