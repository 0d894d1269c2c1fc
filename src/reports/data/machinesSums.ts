import { addUnder } from '../../platform/data.ts'
import type { MachineRow } from './machinesRows.ts'

/** What a machine did, all its rows together. */
export interface MachineBookSums {
  registration: string | undefined
  /** Litres of field work, of drives, and of both. */
  fuel_consumed_ha: number
  fuel_consumed_km: number
  fuel_consumed: number
  covered_area: number
  distance: number
  true_distance: number
  /** Litres on a hectare, and in 100 km. */
  fuel_ha: number | null
  fuel_km: number | null
}

export const sumOf = <Row>(rows: readonly Row[], of: (row: Row) => number | undefined): number =>
  rows.reduce((sum, row) => sum + (of(row) || 0), 0)

const litres = (row: MachineRow) => row.fuel_consumed
const perHectare = (rows: readonly MachineRow[]) => {
  const hectares = sumOf(rows, row => row.coveredAreaHa)
  return hectares ? sumOf(rows, litres) / hectares : null
}
const perHundred = (rows: readonly MachineRow[]) => {
  const kilometres = sumOf(rows, row => row.distance)
  return kilometres ? (100 * sumOf(rows, litres)) / kilometres : null
}

export function sumsOf(rows: readonly MachineRow[]): MachineBookSums {
  const onLand = rows.filter(row => row.fuel_unit === 'l/ha')
  const drives = rows.filter(row => row.fuel_unit !== 'l/ha')
  return {
    registration: rows[0]?.registration,
    fuel_consumed_ha: sumOf(onLand, litres),
    fuel_consumed_km: sumOf(drives, litres),
    fuel_consumed: sumOf(rows, litres),
    covered_area: sumOf(rows, row => row.coveredAreaHa),
    distance: sumOf(rows, row => row.distance),
    true_distance: sumOf(rows, row => row.trueDistance),
    fuel_ha: perHectare(onLand),
    // a drive whose kilometres nobody has written down would raise it
    fuel_km: perHundred(drives.filter(row => row.distance)),
  }
}

/** By machines, in the order in which they first worked. Two of one name are two: an inspector looks for each. */
export function byMachine<Row extends MachineRow>(rows: readonly Row[]): Row[][] {
  const found = new Map<string, Row[]>()
  for (const row of rows) addUnder(found, row.machine_id, row)
  return [...found.values()]
}
