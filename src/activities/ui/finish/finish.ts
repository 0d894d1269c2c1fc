import { failureText, loadStores } from '../../../platform/browser.ts'
import { same } from '../../../platform/data.ts'
import { $dialog } from '../../../shell/offers.ts'
import { feedback, feedbackWithUndo } from '../../../widgets/offers.ts'
import { type Activity, ActivitiesApi } from '../../data/activities.ts'
import { timesOfFinished } from '../../data/finishing.ts'
import { crewOfDay } from '../../data/peopleOfDay.ts'
import type { ActivityEdits } from '../../data/saving.ts'
import { typeQuestions } from '../../data/typesOfWork.ts'
import { minutesBetween } from '../../data/workTime.ts'
import { began, editsToSend, withChanges } from '../../store/edits.ts'
import { type Draft, unlessWithOthers } from '../../store/missingWork.ts'
import { toSave, type WorkingCopy } from '../../store/workingCopy.ts'
import { nameOfWork } from '../card/cardTexts.ts'

/** Asks for the time and the diesel of a plan that is carried out now, or of one where they were left for later. */
export async function askForWork(activity: Activity): Promise<void> {
  await loadStores(['activitiesStore'])
  $dialog.FinishedWorkDialog({ props: { activity } })
}

const DAY = 24 * 60
/** Herds stay where they are for weeks; nobody else has worked on end for more than a day, so when it was is to be told. */
function timesDone(plan: Activity): ReturnType<typeof timesOfFinished> {
  const times = timesOfFinished(plan)
  const [from, to] = [times.from_date ?? plan.from_date, times.to_date ?? plan.to_date]
  return minutesBetween(from, to) > DAY && !typeQuestions.isLivestockActivity(plan.activity_type)
    ? { from_date: to, to_date: to }
    : times
}

/** The plan as work that is done, until somebody says when that was. */
export const asDone = (plan: Activity): WorkingCopy => ({
  ...began(plan).form,
  done: true,
  ...(plan.done ? {} : timesDone(plan)),
})

/** A colleague has finished the same plan: this is 'stored' beside his work, or it is 'left' to him. */
export async function finishBeside(plan: Activity, work: WorkingCopy): Promise<'stored' | 'left' | undefined> {
  const edits = editsToSend(began(plan), work) as Draft
  const own = await unlessWithOthers(edits)
  if (own === edits) return undefined
  if (!own) return 'left'
  await ActivitiesApi.submitActivity.call(own as ActivityEdits)
  feedback('activities.form.saved')
  return 'stored'
}

const send = (stored: Activity, work: WorkingCopy): Promise<Activity> =>
  ActivitiesApi.submitActivity.call(editsToSend(began(stored), work))

/** What was just `stored` as done, as the plan that it was. Whoever finishes it then has done it alone, or with whom that names. */
export function plannedAgain(plan: Activity, stored: Activity): WorkingCopy {
  const { done, from_date, to_date, fuel, driver_id, coworkers } = began(plan).form
  // who had left the farm by then isn't given it once more
  const crew = crewOfDay(plan, { done: true, from_date: stored.from_date })
  return { ...began(stored).form, done, from_date, to_date, fuel, driver_id, coworkers, ...crew }
}

/** Whether a colleague has finished the plan before, and told more of it than this `work`. */
function isTold({ fuel, ...stored }: Activity, work: WorkingCopy): boolean {
  const isOther = (field: 'machine_id' | 'from_date' | 'to_date') => !same(stored[field] ?? null, work[field] ?? null)
  // the machine of a plan that named none may be the office's word
  const isOtherMachine = !!work.machine_id && isOther('machine_id')
  // hours that nobody told may have moved beside those that another phone has told
  const isFromHere = !!stored.length_told && same(stored.length_told, toSave(work).length_told)
  const isOtherTime = !isFromHere && (isOther('from_date') || isOther('to_date'))
  return isOtherMachine || isOtherTime || (!!fuel?.consumed && !work.fuel?.consumed)
}

/**
 * Stores the work as it is told; where that ends a plan, a slip can be taken back. What a colleague has told before
 * (`seen`) can't: it would be gone.
 */
export async function finish(plan: Activity, work: WorkingCopy, seen?: Partial<Activity>): Promise<void> {
  // without a signal nothing takes the place of what is offered to be taken back, and that is another work
  if (!plan.done) feedback('')
  const stored = await send(withChanges(plan, { ...seen }), work)
  if (plan.done || seen) {
    feedback('activities.form.saved')
    return
  }
  if (isTold(stored, work)) {
    feedback('activities.finish.already', 8000)
    return
  }
  const undo = () =>
    send(stored, plannedAgain(plan, stored)).catch((failure: unknown) => feedback(failureText(failure), 5000))
  // without a signal it comes late, when others are on the screen
  feedbackWithUndo('activities.list.finished', undo, { work: nameOfWork(stored) })
}
