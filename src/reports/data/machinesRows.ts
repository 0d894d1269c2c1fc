import type { Activity } from '../../activities/data/activities.ts'
import { typeLooks } from '../../activities/data/typeLooks.ts'
import { shiftsOf } from '../../activities/data/workTime.ts'
import { dayOf, differenceInSecondsNormalized } from '../../core/data/dates.ts'
import { formatDurationDayDiff } from '../../core/data/formatting.ts'
import { round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { TillingTypes } from '../../core/data/tables/tillingTypes.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { blockOn, hectaresForWork } from '../../fields/data/pastLand.ts'
import type { Machine } from '../../machines/data/machines.ts'
import { hasText } from '../../platform/data.ts'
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

/**
 * What falls to a field of an amount of a work, in whole units and by hectares. It is rounded where each field ends, not by
 * itself: the sum is the whole then, and a field on which nothing was done has nothing of the rounding.
 */
export function amountOnField({ land_areas }: Pick<Activity, 'land_areas'>, fieldId: string, amount: number): number {
  const areas = land_areas ?? []
  const whole = computeActivityCompleteArea({ land_areas: areas })
  function upTo(count: number): number {
    const hectares = computeActivityCompleteArea({ land_areas: areas.slice(0, count) })
    if (hectares === whole) return whole || count === areas.length ? amount : 0
    return round((amount * hectares) / whole)
  }
  return areas.reduce((sum, area, i) => (area.land_area_id === fieldId ? sum + upTo(i + 1) - upTo(i) : sum), 0)
}

/** Litres as the book writes them: it would have another sum than its lines if there were more to them. */
function litresOf(activity: Activity, field: FieldInBook | undefined): number {
  const hundredths = round(fuelOf(activity).fuel_consumed * 100)
  return (field ? amountOnField(activity, field._id, hundredths) : hundredths) / 100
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
    fuel_consumed: fuel.fuel_error ? 0 : litresOf(activity, field),
    trueDistance,
    distance: fuel.fuel_unit === 'l/ha' ? 0 : trueDistance,
    ...(activity_type === ActivityType.MOVING && { amount: activity_data?.amount, amount_unit: activity_data?.unit }),
  }
}

function placeOf(activity: Activity, field: FieldInBook, areas: AreasOnDay) {
  const { CTVEREC: square, ZKOD: code, district, UZIVATEL } = blockOn(field, dayOf(activity.from_date)) ?? {}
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
    fieldAreaHa: hectaresForWork(field, activity, areas.getFieldAreaByActivityDate(field, activity.from_date)),
    coveredAreaHa: Math.min(getCoveredArea(activity, field._id), hectares),
  }
}
