import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { currentCaller, Failure, owned, unauthorized, unchangedSince } from '../../platform/data.ts'
import { Activities, type Activity } from './activityRecords.ts'
import { mustBeOpen } from './carriedOut.ts'
import { closedSince } from './closing.ts'
import { usualConsumption } from './fuelUnits.ts'
import { crewOfDay } from './peopleOfDay.ts'
import { mayWrite } from './rights.ts'
import { mustHaveLand, writable } from './saving.ts'
import { unknownType } from './tables/typesOfWork.ts'
import { turnedInto } from './landAndInputsOfType.ts'
import { typeOfWork } from './typesOfWork.ts'

type ActivityData = NonNullable<Activity['activity_data']>

const isEmpty = (data: object | undefined) => !data || !Object.values(data).some(value => value !== undefined)

/** What was harvested has an area, and may be a yield per hectare; what was taken away is an amount. */
function asProductOf(code: string, data: ActivityData, area: number): ActivityData {
  if (code === ActivityType.MOVING) {
    if (data.amount !== undefined || data.yield === undefined || !data.yield_unit) return data
    const unit = Units.getAbsoluteUnit(data.yield_unit)
    return { ...data, amount: Units.convert(data.yield_unit, unit, data.yield, area), unit }
  }
  return data.yield === undefined && data.amount ? { ...data, yield: data.amount, yield_unit: data.unit } : data
}

/** A machine's usual consumption, for a record that has none yet. */
function usualFuel({ machine_id, fuel, ...work }: Activity, activity_type: string): Activity['fuel'] {
  if (!machine_id || fuel) return fuel
  const usual = usualConsumption(Machines.findOne(owned(machine_id)), { ...work, activity_type })
  return typeof usual === 'number' ? { consumed: Math.max(0, usual), unit: Units.L_HA.value } : undefined
}

/**
 * Gives a record another type, which confirms it too. Null when it has that type already; tilling is gone through all
 * the same, as its kind may be another, and so is a proposal, whose type a form may have named before. `before` has the
 * type that it had when somebody began to choose, and whether it was a plan then.
 */
export function changeType(
  id: string,
  code: string,
  kind?: number,
  proposals?: readonly string[],
  { done, ...before }: Partial<Pick<Activity, 'activity_type' | 'done'>> = {},
): { confirmedNow: boolean } | null {
  const activity = writable(id, proposals)
  mustBeOpen(activity, { done })
  unchangedSince(activity, before, { activity_type: code })
  const { activity_type: former = '', activity_data, activity_data_history: history = {} } = activity
  if (code === former && code !== ActivityType.TILLING && !activity.is_not_confirmed) return null
  const type = typeOfWork(code)
  if (type === unknownType) throw new Failure(501, 'common.badArguments')
  if (!mayWrite({ ...activity, activity_type: code })) throw unauthorized()

  let data = (code === former ? activity_data : history[code]) as ActivityData | undefined
  if (isEmpty(data) && activity_data && type.product && typeOfWork(former).product)
    data = asProductOf(code, activity_data, computeActivityCompleteArea(activity))
  if (code.startsWith(ActivityType.TILLING) && kind !== undefined) data = { ...data, tilling_type: kind }
  const turned = { ...(code !== former && turnedInto(activity, code)), activity_type: code }
  if (activity.is_not_confirmed) mustHaveLand({ ...activity, ...turned, is_not_confirmed: false })
  Activities.change(id, {
    $set: {
      ...turned,
      ...crewOfDay(activity, { is_not_confirmed: false }),
      activity_data: data,
      activity_data_history: { ...history, ...(former && { [former]: activity_data }) },
      is_not_confirmed: false,
      ...(activity.is_not_confirmed && { confirmed_by: currentCaller().userId }),
      closed: closedSince(activity),
      fuel: usualFuel(activity, code),
    },
  })
  return { confirmedNow: !!activity.is_not_confirmed }
}
