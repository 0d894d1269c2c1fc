import { useStore } from 'vuex'
import { failureText } from '../../platform/browser.ts'
import { type ChangedMeanwhile, type Failure, t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import { mustWork } from '../store/refusals.ts'

type Values = Record<string, unknown>

/** Somebody else has changed the same since the form was opened: whoever saves second says what holds. */
function wantsOwn({ details }: Failure): Promise<boolean> {
  const { who } = details as ChangedMeanwhile
  let isSure = false
  return new Promise(resolve => {
    $dialog.ConfirmationDialog({
      props: {
        title: t('common.changedMeanwhile'),
        message: who ? t('stores.conflict.changedBy', { who }) : t('stores.conflict.changed'),
        buttonConfirmationText: t('stores.conflict.saveOwn'),
        buttonConfirmationPropText: false,
      },
      on: { 'on-confirm': () => (isSure = true), 'close-dialog': () => resolve(isSure) },
    })
  })
}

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
    /**
     * For the form of a record: of a stored one only the changed fields go out, with what they were when the form was
     * opened. Fails if the server refuses.
     */
    async save(
      action: string,
      member: string,
      item: { _id: string } | undefined,
      values: object,
      changes: Values,
    ): Promise<void> {
      if (!item) return change(action, { [member]: values })
      const changed = new Set(Object.keys(changes).map(path => path.split('.')[0]!))
      if (!changed.size) return
      const picked = (from: object) =>
        Object.fromEntries([...changed].map(name => [name, (from as Values)[name] ?? null]))
      const record = { ...picked(values), _id: item._id }
      try {
        await change(action, { [member]: { ...record, before: picked(item) } })
      } catch (failure) {
        if ((failure as Failure).error !== 'common.changedMeanwhile') throw failure
        if (!(await wantsOwn(failure as Failure))) throw failure
        await change(action, { [member]: record })
      }
    },
  }
}
