import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { type LandBelow, namesOfLand } from '../data/countedTwice.ts'

/** Whether land may count twice: where other fields have it, whoever brings another one there decides. */
export async function mayCountTwice(below: readonly LandBelow[], back?: string): Promise<boolean> {
  if (!below.length) return true
  return new Promise(resolve => {
    $dialog.ConfirmationDialog({
      props: {
        title: t('map.below.title'),
        message: t('map.below.message', { fields: namesOfLand(below) }),
        ...(back && { buttonCancelText: back }),
        buttonConfirmationText: t('map.below.save'),
        persistent: true,
      },
      on: { 'on-confirm': () => resolve(true), 'close-dialog': () => resolve(false) },
    })
  })
}
