import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { Failure, only, same, t } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import { partsInWords, type Work } from './bothChanged.ts'
import { isOther, SAID } from './meantOfPlan.ts'
import type { ActivityEdits } from './saving.ts'
import { timeInWords } from './timeOfWork.ts'

// Who changes a plan without a signal doesn't know that a colleague has carried it out by then. He says nothing of that work.

/** Whether somebody changes a plan, and doesn't tick it off, that is carried out by then. */
export const isOfPlanDone = (
  { done, opened }: Pick<ActivityEdits, 'done' | 'opened'>,
  stored: Partial<Activity>,
): boolean => opened?.done === false && !done && stored.done !== false

export const CARRIED_OUT = 'activity.carried_out'
/** Tells who has carried out the plan that was to be changed, and with what. */
export function carriedOut(work: Activity): Failure {
  const who = getUserName(Users.findOne(work.driver_id ?? ''))
  const what = [who, ...partsInWords('inputs', work)].filter(Boolean).join(', ') || timeInWords(work)
  return new Failure(CARRIED_OUT, t('activities.form.carriedOut', { what }))
}

/** Refuses what somebody wanted of a plan, as his page had it `before`, that is carried out by then. */
export function mustBeOpen(work: Activity, before: Pick<Partial<Activity>, 'done'> | undefined): void {
  if (isOfPlanDone({ opened: before }, work)) throw carriedOut(work)
}

/** When a plan was to be done doesn't matter any more once it is. */
const TERM = ['done', 'from_date', 'to_date', 'deadline']
/** What may be added to a work without saying how it was done. */
const REMARKS = ['note', 'assignees', 'custom_attributes']

/** Whether the work was done like that anyway. A tank without litres is what the form has proposed. */
function isMet(field: string, work: Work, told: Work): boolean {
  const said = SAID.find(each => each === field)
  if (said) return !isOther(work, told)(said)
  if (field === 'fuel')
    return partsInWords(field, told).every(litres => !litres || partsInWords(field, work).includes(litres))
  return same(only(work, [field]), only(told, [field]))
}

/** What may be noted with the work all the same where nothing is left of its plan. Whoever wanted more is told that it is done. */
export function remarksOn(work: Activity, { _id, before = {}, opened, ...told }: ActivityEdits): ActivityEdits {
  const ofWork = Object.keys(before).filter(field => ![...TERM, ...REMARKS].includes(field))
  if (!ofWork.every(field => isMet(field, work, told))) throw carriedOut(work)
  const remarks = <V extends object>(values: V) =>
    Object.fromEntries(Object.entries(values).filter(([field]) => REMARKS.includes(field)))
  return { _id, opened, ...remarks(told), before: remarks(before) }
}
