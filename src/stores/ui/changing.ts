import { useStore } from 'vuex'
import { failureText } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import { mustWork } from '../store/refusals.ts'

type Values = Record<string, unknown>

/** Changes through `storesStore`, as forms, menus and dragged cards need them. */
export function useChanges() {
  const store = useStore()
  const change = (action: string, payload: object) => mustWork(store.dispatch(`storesStore/${action}`, payload))

  return {
    change,
    /** Says so once it is done, and why if it could not be done. True when it was. */
    async told(action: string, payload: object, done: string): Promise<boolean> {
      try {
        await change(action, payload)
        feedback(done, 5000)
        return true
      } catch (failure) {
        feedback(failureText(failure), 5000)
        return false
      }
    },
    /** For the form of a record: of a stored one only the changed fields go out. Fails if the server refuses. */
    async save(
      action: string,
      member: string,
      _id: string | undefined,
      values: object,
      changes: Values,
    ): Promise<void> {
      const changed = new Set(Object.keys(changes).map(path => path.split('.')[0]))
      const sent = Object.entries(values).filter(([name]) => !_id || changed.has(name))
      if (_id && !sent.length) return
      await change(action, { [member]: { ...Object.fromEntries(sent), ...(_id && { _id }) } })
    },
  }
}

/** Asks first. The question stays open if `remove` gives false. */
export function askToDelete(title: string, message: string, remove: () => Promise<boolean>): void {
  const confirmCallback = async () => {
    if (!(await remove())) throw new Error('Nothing was deleted')
  }
  $dialog.ConfirmationDialog({
    props: {
      ...{ title, message, confirmCallback, buttonCancelColor: 'grey', buttonConfirmationPropText: false },
      buttonConfirmationText: t('common.buttons.delete'),
      buttonConfirmationColor: 'error',
    },
  })
}
