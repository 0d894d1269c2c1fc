import { Fuel } from '../../core/data/fuel.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import type { Machine } from '../../machines/data/machineRecords.ts'
import { typeOfWork } from './typesOfWork.ts'

type Text = string | null | undefined

const ON_ROAD: readonly string[] = ['moving', 'movingToField', 'movingToFieldReport', ActivityType.TRANSPORT]

/** Drives are fuelled by the distance, work on fields by the hectare too. */
export const fuelUnitsFor = (type: Text, ownUnit: Text) =>
  ON_ROAD.includes(type ?? '') || ownUnit === Units.L_KM.value || !typeOfWork(type).onFields
    ? [Units.L, Units.L_KM]
    : [Units.L, Units.L_HA, Units.L_KM]

const { SPRAYING, TURNING, MTURNING, TILLING_4, TILLING_5, TILLING_6, TILLING_7, TILLING_8 } = ActivityType
/** Dragging, harrowing, hoeing and rolling too: they take some 5 litres. */
const LIGHT: readonly string[] = [SPRAYING, TURNING, MTURNING, TILLING_4, TILLING_5, TILLING_6, TILLING_7, TILLING_8]
/** Litres: the deepest ploughing takes some 40. */
const mostOnHectare = (type: Text) => (LIGHT.includes(type ?? '') ? 15 : 45)
/** So much is burnt on no hectare: it is what the whole work took. */
export const isBeyondHectare = (type: Text, litres: number | null | undefined, unit: Text): boolean =>
  unit === Units.L_HA.value && (litres ?? 0) > mostOnHectare(type)

/** Litres per hectare by the machine's norms; nothing for a drive, which has no hectares. */
export function usualConsumption(
  machine: Machine | undefined,
  { implements: used, activity_type: type }: { implements?: string[] | null; activity_type?: Text },
): number | null | undefined {
  const isPerHectare = fuelUnitsFor(type, typeOfWork(type).fuelUnit).some(unit => unit === Units.L_HA)
  return machine && isPerHectare ? Fuel.getConsumptionPreset(machine, used?.[0], type) : undefined
}
