import { addDays } from '../../../core/data/dates.ts'
import { MachinesTypes } from '../../../machines/data/tables/machinesTypes.ts'
import { textTable } from '../../../platform/data.ts'
import type { Activity } from '../../data/activities.ts'
import { typeOfWork } from '../../data/typesOfWork.ts'
import { minutesWorked } from '../../data/workTime.ts'

/** "Unknown" is a choice among the machines too. */
const UNKNOWN = '0'

type Machine = { type?: string | null | undefined } | undefined
/** Whether the work was done with something that burns diesel. */
export const takesFuel = ({ machine_id }: Pick<Activity, 'machine_id'>, machine: Machine): boolean =>
  !!machine_id && machine_id !== UNKNOWN && machine?.type !== MachinesTypes.TYPE.PLACE

/** The diary leaves out what was done on no land, and what somebody has taken out of it. */
function isInFuelDiary({ activity_type: type, land_areas, not_included_in_fuel_report: leftOut }: Activity): boolean {
  if (typeof leftOut === 'boolean') return !leftOut
  return !!land_areas?.length || typeOfWork(type).forcedFuel
}

const UNFILLED = ['time', 'fuel'] as const
export type Unfilled = (typeof UNFILLED)[number]

const nameOf = textTable('activities.finish.lacks.', UNFILLED)
/** "chybí nafta" */
export const unfilledText = (what: Unfilled): string => nameOf(what)

/** By then pay is settled, and nobody remembers the litres: old plans would only stand in the way of the new ones. */
const DAYS_ASKED = 90

/**
 * What whoever ticked off a plan has left for later. Pay and the diesel diary would miss it; whoever writes a work down
 * himself has seen the fields, and is asked only for hours that somebody is paid for.
 */
export function unfilled(work: Activity, machine: Machine, now = new Date()): Unfilled[] {
  const { planned, done, archived, is_not_confirmed, fuel, driver_id, coworkers } = work
  if (!done || archived || is_not_confirmed || work.to_date < addDays(now, -DAYS_ASKED)) return []
  const lacksTime = (planned || !!driver_id || !!coworkers?.length) && minutesWorked(work) === 0
  const lacksFuel = planned && typeof fuel?.consumed !== 'number' && takesFuel(work, machine) && isInFuelDiary(work)
  return UNFILLED.filter(what => (what === 'time' ? lacksTime : lacksFuel))
}
