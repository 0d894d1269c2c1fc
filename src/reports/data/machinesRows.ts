import type { Activity } from '../../activities/data/activities.ts'
import { typeLooks } from '../../activities/data/typeLooks.ts'
import { shiftsOf } from '../../activities/data/workTime.ts'
import { differenceInSecondsNormalized } from '../../core/data/dates.ts'
import { formatDurationDayDiff } from '../../core/data/formatting.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { TillingTypes } from '../../core/data/tables/tillingTypes.ts'
import type { Machine } from '../../machines/data/machines.ts'
import { hasText } from '../../platform/data.ts'
import { sharesOf } from './activitiesOnLand.ts'
import { type AreasOnDay, getCoveredArea, type FieldInBook } from './areas.ts'
import { fuelOf, type FuelUse } from './fuelWork.ts'

/** Work of a machine as its record books list it: on one field, or as a whole where it isn't told by fields. */
export interface MachineRow extends FuelUse {
  activity_id: string
  activity_type: string | undefined
  /** Its code; of a tillage whose kind is known, the name of that. */
  specific_activity_type: string
  fromDate: Date
  toDate: Date
  /** Seconds of the whole work. */
  duration: number
  formattedDuration: string
  machine_id: string
  machine: string
  registration: string | undefined
  fieldId?: string
  fieldName?: string | undefined
  /** The cadastral area. */
  landArea?: string | undefined
  square?: string | undefined
  code?: string | undefined
  /** Business name of the land's user. */
  customer?: string | undefined
  landAreaHa?: number | undefined
  fieldAreaHa?: number | undefined
  /** Hectares worked; no more than there are. */
  coveredAreaHa?: number
  /** Kilometres driven, a field's share of them. */
  trueDistance: number
  /** The same where fuel is told by them, and none at field work. */
  distance: number
  /** Of a product taken from the field. */
  amount?: number | undefined
  amount_unit?: string | undefined
}

function specificType({ activity_type, activity_data }: Activity): string {
  const tillage = activity_type === ActivityType.TILLING && TillingTypes.getLabel(activity_data?.tilling_type)
  if (tillage) return tillage
  return activity_type === ActivityType.MOVINGTOFIELD ? 'movingToFieldReport' : (activity_type ?? '')
}

/** What a row's kind of work is called; names come back as they are. */
export const workTitle = (type: string): string => (hasText(type.toLowerCase()) ? typeLooks.getTypeLabel(type) : type)

/** "Zetor 7745 - 1J3 0071" */
export const machineTitle = ({ machine, registration }: Pick<MachineRow, 'machine' | 'registration'>): string =>
  [machine, registration].filter(Boolean).join(' - ')

/** Shares of a work by its fields, so that their sum is the whole. */
export function amountOnField(activity: Activity, fieldId: string, amount: number): number {
  const areas = activity.land_areas ?? []
  const shares = sharesOf(
    amount,
    areas.map(area => Number(area.covered_area) || 0),
  )
  return shares.reduce((sum, share, i) => (areas[i]!.land_area_id === fieldId ? sum + share : sum), 0)
}

export function machineRow(
  activity: Activity,
  machine: Machine,
  field: FieldInBook | undefined,
  areas: AreasOnDay,
): MachineRow {
  const { activity_type, activity_data, from_date, to_date } = activity
  const hectares = field && getCoveredArea(activity, field._id)
  const fuel = fuelOf(activity, hectares)
  const metres = activity.distance ?? 0
  // to the ten metres
  const trueDistance = field ? amountOnField(activity, field._id, metres / 10) / 100 : metres / 1000
  const duration = shiftsOf(activity).reduce(
    (sum, shift) => sum + differenceInSecondsNormalized(shift.to_date, shift.from_date),
    0,
  )
  return {
    activity_id: activity._id,
    activity_type,
    specific_activity_type: specificType(activity),
    fromDate: from_date,
    toDate: to_date,
    duration,
    formattedDuration: formatDurationDayDiff(duration),
    machine_id: machine._id,
    machine: machine.name,
    registration: machine.registration,
    ...(field && placeOf(activity, field, areas)),
    ...fuel,
    trueDistance,
    distance: fuel.fuel_unit === 'l/ha' ? 0 : trueDistance,
    ...(activity_type === ActivityType.MOVING && { amount: activity_data?.amount, amount_unit: activity_data?.unit }),
  }
}

function placeOf(activity: Activity, field: FieldInBook, areas: AreasOnDay) {
  const { CTVEREC: square, ZKOD: code, district, UZIVATEL } = field.land_area ?? {}
  const landAreaHa = areas.getAreaByActivityDate(field, activity.from_date)
  // a field that was measured anew since had what the work has noted
  const noted = activity.land_areas?.find(area => area.land_area_id === field._id)?.full_area ?? 0
  const hectares = landAreaHa === undefined ? Infinity : Math.max(landAreaHa, noted)
  return {
    fieldId: field._id,
    fieldName: field.name,
    landArea: district?.KUNAZEV,
    square,
    code,
    customer: UZIVATEL?.OBCHODNIJMENO,
    landAreaHa,
    fieldAreaHa: areas.getFieldAreaByActivityDate(field, activity.from_date),
    coveredAreaHa: Math.min(getCoveredArea(activity, field._id), hectares),
  }
}
