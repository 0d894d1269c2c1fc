import { userId } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { ActivitiesApi, type Activity, type ActivityDraft } from '../data/activities.ts'
import { fieldsIn, shareDone } from '../data/dividedPlan.ts'
import { finishedBy } from '../data/finishing.ts'
import type { ActivityEdits } from '../data/saving.ts'
import { mayWrite } from '../data/rights.ts'
import { withChanges } from './edits.ts'
import { unsentWork } from './waitingWorks.ts'
import type { WorkingCopy } from './workingCopy.ts'

/** Of a stored work it has what was changed, what had stood there `before`, and the whole record as it was opened. */
export type Draft = WorkingCopy & { before?: Readonly<Record<string, unknown>>; opened?: Partial<Activity> }

/** Without its page: to whoever writes down his own work alone that of others is as good as gone. */
export async function isMissing(id: string): Promise<boolean> {
  try {
    if (unsentWork(id)) return false
    const work = await ActivitiesApi.getById.call(id)
    return !work || !mayWrite(work)
  } catch {
    // without a signal nobody knows
    return false
  }
}
/** The whole work as its form meant it, to be stored as a new one by whoever did it. */
export function writtenAnew({ _id, user_confirmed: _, ...opened }: Partial<Activity>, typed: WorkingCopy): WorkingCopy {
  const doer = finishedBy(userId(), opened as Activity, typed as ActivityDraft)
  const seen = { ...opened, ...shareDone(opened, typed as ActivityEdits) }
  const work = { ...withChanges(seen as WorkingCopy, typed as Record<string, unknown>), ...doer, known_as: _id }
  return work as WorkingCopy
}

const wantsItTwice = () =>
  new Promise<boolean>(answer =>
    $dialog.ConfirmationDialog({
      props: {
        title: t('activities.withOthers.title'),
        message: t('activities.withOthers.twice'),
        buttonCancelText: t('activities.withOthers.leave'),
        // a second record is the exception
        buttonCancelColor: 'primary',
        buttonConfirmationColor: '',
        buttonConfirmationText: t('activities.withOthers.write'),
      },
      on: { 'on-confirm': () => answer(true), 'close-dialog': () => answer(false) },
    }),
  )

/** The draft as it can be opened; nothing where its work is a colleague's by now, and is left to him. */
export async function unlessWithOthers(draft: Draft): Promise<Draft | undefined> {
  const { _id, before: _, opened, ...typed } = draft
  if (!_id || !opened || !(await isMissing(_id))) return draft
  const fields = fieldsIn(typed.land_areas ?? opened.land_areas)
  if (!(await ActivitiesApi.isDoneByOthers.call(_id, fields))) return draft
  // its record is there, and goes on beside this one
  return (await wantsItTwice()) ? writtenAnew(opened, typed) : undefined
}
