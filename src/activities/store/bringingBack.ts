import type { Failure } from '../../platform/data.ts'
import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { ActivitiesApi } from '../data/activities.ts'
import { REWRITTEN } from '../data/archiving.ts'

const agreed = (losses: string) =>
  new Promise<boolean>(answer =>
    $dialog.ConfirmationDialog({
      props: {
        title: t('activities.rewritten.title'),
        message: `${losses}\n\n${t('activities.rewritten.kept')}`,
        buttonCancelText: t('activities.rewritten.keep'),
        buttonConfirmationText: t('activities.rewritten.confirm'),
        buttonConfirmationPropText: false,
      },
      on: { 'on-confirm': () => answer(true), 'close-dialog': () => answer(false) },
    }),
  )

/**
 * Takes records out of the archive, which undoes a merge that they are in. What somebody has written since is put before
 * the person first. False when he leaves it; fails if the server refuses.
 */
export async function bringBack(id: string | readonly string[]): Promise<boolean> {
  for (let known: string | undefined; ;) {
    try {
      await ActivitiesApi.archiveActivity.call({ id, returnFromArchive: true, known })
      return true
    } catch (failure) {
      const { error, details } = failure as Partial<Failure>
      if (error !== REWRITTEN) throw failure
      known = String(details)
      if (!(await agreed(known))) return false
    }
  }
}
