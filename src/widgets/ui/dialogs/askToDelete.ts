import { type MaybeRef, toValue } from 'vue'
import { failureText } from '../../../platform/browser.ts'
import { type Failure, t } from '../../../platform/data.ts'
import { $dialog } from '../../../shell/offers.ts'
import { feedback } from '../../store/feedback.ts'

interface Deletion {
  /** Names what goes: "Smazat pole Za humny?" */
  title: string
  /** What else goes with it; what takes long to find out is added while the question stands. */
  message?: MaybeRef<string>
  /** "Smazat pole"; without it just "Smazat". */
  button?: string
  /** A refusal fails; whoever asks needn't tell it. */
  remove: () => Promise<unknown>
  /** Leaves what showed it, as soon as it is gone or nobody waits for that any more. */
  leave?: () => unknown
  /** Said once it is gone. */
  done?: string
}

/** The question before something goes for good. It stays open when that was refused, and says why. */
export function askToDelete({ title, message = '', button, remove, leave, done }: Deletion): void {
  $dialog.ConfirmationDialog({
    props: {
      title,
      get message() {
        return toValue(message)
      },
      buttonCancelColor: 'grey',
      buttonConfirmationPropText: false,
      buttonConfirmationColor: 'error',
      buttonConfirmationText: button ?? t('common.buttons.delete'),
      async confirmCallback() {
        try {
          await remove()
        } catch (failure) {
          // the frame tells of what was given up with the connection
          if ((failure as Partial<Failure>).error !== 'link.cancelled') feedback(failureText(failure), 8000)
          throw failure
        }
        if (done) feedback(done, 5000)
      },
    },
    on: { 'on-confirm': () => void leave?.() },
  })
}
