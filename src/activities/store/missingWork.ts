import { userId } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { ActivitiesApi, type Activity, type ActivityDraft } from '../data/activities.ts'
import { finishedBy } from '../data/finishing.ts'
import { withChanges } from './edits.ts'
import { unsentWork } from './waitingWorks.ts'
import type { WorkingCopy } from './workingCopy.ts'

/** Of a stored work it has what was changed, what had stood there `before`, and the whole record as it was opened. */
export type Draft = WorkingCopy & { before?: Readonly<Record<string, unknown>>; opened?: Partial<Activity> }

/** Without its page: whoever sees his own work alone doesn't find that of others either. */
export async function isMissing(id: string): Promise<boolean> {
  try {
    return !unsentWork(id) && !(await ActivitiesApi.getById.call(id))
  } catch {
    // without a signal nobody knows
    return false
  }
}
/** The whole work as its form meant it, to be stored as a new one by whoever did it. */
export function writtenAnew({ _id, user_confirmed: _, ...opened }: Partial<Activity>, typed: WorkingCopy): WorkingCopy {
  const doer = finishedBy(userId(), opened as Activity, typed as ActivityDraft)
  const work = { ...withChanges(opened as WorkingCopy, typed as Record<string, unknown>), ...doer, known_as: _id }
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
  if (!_id || !opened || !(await isMissing(_id)) || !(await ActivitiesApi.isDoneByOthers.call(_id))) return draft
  // its record is there, and goes on beside this one
  return (await wantsItTwice()) ? { ...writtenAnew(opened, typed), known_as: undefined } : undefined
}
