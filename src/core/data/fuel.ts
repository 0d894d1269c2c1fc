import { t } from '../../platform/data.ts'
import { computeActivityCompleteArea, type WorkOnLand } from './workedArea.ts'
import { Units } from './units.ts'

const TYPE = { DIESEL: 'diesel', PETROL: 'petrol' } as const
export type FuelType = (typeof TYPE)[keyof typeof TYPE]

/** Each with the key of its name. */
const ALL_TYPES: readonly { text: string; value: FuelType }[] = [
  { text: 'common.fuel.diesel', value: TYPE.DIESEL },
  { text: 'common.fuel.petrol', value: TYPE.PETROL },
]

const getFuelOptions = () => ALL_TYPES.map(({ text, value }) => ({ text: t(text), value }))

export interface FuelledWork extends WorkOnLand {
  machine_id?: string | null
  fuel?: { consumed?: number | null; unit?: string | null } | null
  /** Metres. */
  distance?: number | null
}

/** Litres that the work took, whatever burned them; nothing where they cannot be told. */
function getFuelTaken(activity: FuelledWork | null | undefined): number | undefined {
  const { consumed, unit } = activity?.fuel ?? {}
  if (!activity || consumed === null || consumed === undefined) return undefined
  if (unit === Units.L_HA.value) return consumed * computeActivityCompleteArea(activity)
  if (unit !== Units.L_KM.value) return consumed
  const { distance } = activity
  return distance === null || distance === undefined ? undefined : (consumed * distance) / 1_000 / 100
}

/** Litres that a machine burned at the work. */
const getFuelConsumedFromActivity = (activity: FuelledWork | null | undefined): number | undefined =>
  activity?.machine_id ? getFuelTaken(activity) : undefined

/** A machine's usual consumption with an implement, or at a kind of work. */
export interface ImplementConsumption {
  implement_id?: string | null
  consumption?: number | null
}
export interface ActivityConsumption {
  activity_type?: string | null
  consumption?: number | null
}
interface FuelNorms {
  m_implements?: readonly ImplementConsumption[] | undefined
  fuel_cons?: readonly ActivityConsumption[] | undefined
}

export const Fuel = {
  TYPE,
  ALL_TYPES,
  getFuelOptions,
  getFuelTaken,
  getFuelConsumedFromActivity,
  getImplementFuelConsumptionPreset: <P extends ImplementConsumption>(presets: readonly P[], implementId: string) =>
    presets.find(preset => preset.implement_id === implementId),
  getActivityFuelConsumptionPreset: <P extends ActivityConsumption>(
    presets: readonly P[],
    activityType: string,
  ): Partial<P> => presets.find(preset => preset.activity_type === activityType) ?? {},
  /** What a machine usually takes with an implement, else at a kind of work. */
  getConsumptionPreset(
    { m_implements, fuel_cons }: FuelNorms,
    implementId: string | null | undefined,
    activityType: string | null | undefined,
  ): number | null | undefined {
    const withImplement = Fuel.getImplementFuelConsumptionPreset(m_implements ?? [], implementId ?? '')
    const atWork = Fuel.getActivityFuelConsumptionPreset(fuel_cons ?? [], activityType ?? '')
    return withImplement?.consumption || atWork.consumption
  },
}
