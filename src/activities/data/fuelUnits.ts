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

/** Not of a drive, which has no hectares. */
export const isFuelledByHectare = (type: Text): boolean =>
  fuelUnitsFor(type, typeOfWork(type).fuelUnit).some(unit => unit === Units.L_HA)

const { SPRAYING, TURNING, MTURNING, TILLING_4, TILLING_5, TILLING_6, TILLING_7, TILLING_8 } = ActivityType
/** Dragging, harrowing, hoeing and rolling too: they take some 5 litres. */
const LIGHT: readonly string[] = [SPRAYING, TURNING, MTURNING, TILLING_4, TILLING_5, TILLING_6, TILLING_7, TILLING_8]
/** Litres: the deepest ploughing takes some 40. */
const mostOnHectare = (type: Text) => (LIGHT.includes(type ?? '') ? 15 : 45)
/**
 * So much is burnt on no hectare: it is what the whole work took. Where the `usual` litres are more than that already, as those of a
 * forest mulcher, it begins with twice as many.
 */
export function isBeyondHectare(type: Text, litres: number | null | undefined, unit: Text, usual = 0): boolean {
  const most = mostOnHectare(type)
  return unit === Units.L_HA.value && (litres ?? 0) > (usual > most ? 2 * usual : most)
}

/** Litres per hectare by the machine's norms; nothing for a drive, which has no hectares. */
export function usualConsumption(
  machine: Machine | undefined,
  { implements: used, activity_type: type }: { implements?: string[] | null; activity_type?: Text },
): number | null | undefined {
  return machine && isFuelledByHectare(type) ? Fuel.getConsumptionPreset(machine, used?.[0], type) : undefined
}
