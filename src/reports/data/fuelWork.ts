import { type FuelledWork, Fuel } from '../../core/data/fuel.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'

const { L, L_HA, L_KM } = Units

/** Fuel as a row of a record book tells it: what a field took of a work, or all that the work took. */
export interface FuelUse {
  /** Field work is told by hectares, drives by 100 kilometres. */
  fuel_unit: typeof L_HA.value | typeof L_KM.value
  /** Litres. */
  fuel_consumed: number
  fuel_consumed_unit: string
  fuel_consumed_ha: number
  fuel_consumed_ha_unit: string
  fuel_consumed_km: number
  fuel_consumed_km_unit: string
  /** Why the litres cannot be told. */
  fuel_error?: 'errWithArea' | 'errWithDistance'
}

interface ActivityWithFuel extends FuelledWork {
  activity_type?: string | null | undefined
}

/** They name the fields that they lead to, yet stand in record books as one drive. */
const drives: readonly unknown[] = [
  ActivityType.MOVING,
  ActivityType.MOVINGTOFIELD,
  'movingToFieldReport',
  ActivityType.TRANSPORT,
]
export const isDrive = ({ activity_type }: ActivityWithFuel): boolean => drives.includes(activity_type)

/**
 * What the work took on so many hectares of the land that it names; without them all that it took. Every litre stands in
 * one row alone, whatever it was recorded by: the tax is refunded by the sum of the rows.
 */
export function fuelOf(work: ActivityWithFuel, hectares?: number): FuelUse {
  const { consumed, unit } = { consumed: 0, ...work.fuel }
  const area = computeActivityCompleteArea(work)
  const kilometres = (work.distance ?? 0) / 1000
  const litres = Fuel.getFuelTaken(work) ?? 0
  const byDistance = hectares === undefined || !area || unit === L_KM.value || isDrive(work)
  const use = {
    fuel_unit: byDistance ? L_KM.value : L_HA.value,
    fuel_consumed_unit: L.value,
    fuel_consumed_ha_unit: L_HA.label,
    fuel_consumed_km_unit: L_KM.label,
    fuel_consumed: 0,
    fuel_consumed_ha: 0,
    fuel_consumed_km: 0,
  }
  if (hectares !== undefined && !area) return { ...use, fuel_error: 'errWithArea' }
  if (!litres) {
    if (!consumed) return use
    return { ...use, fuel_error: unit === L_KM.value ? 'errWithDistance' : 'errWithArea' }
  }
  const fuel_consumed = hectares === undefined ? litres : (litres * hectares) / area
  return byDistance
    ? { ...use, fuel_consumed, fuel_consumed_km: kilometres ? (100 * litres) / kilometres : 0 }
    : { ...use, fuel_consumed, fuel_consumed_ha: litres / area }
}
