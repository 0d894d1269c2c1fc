import { failureText, settleRefusal, waitingChanges } from '../../platform/browser.ts'
import { type ChangedMeanwhile, type Failure, t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'

type Values = Readonly<Record<string, unknown>>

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

/** Says so once a change is done, and why if it could not be done. True when it was. */
export async function told(change: Promise<unknown>, done: string): Promise<boolean> {
  try {
    await change
    feedback(done, 5000)
    return true
  } catch (failure) {
    feedback(failureText(failure), 5000)
    return false
  }
}

/** What was changed by this method and still waits for a signal is a part of the record for whoever changes it once more. */
export const withWaiting = <R extends { _id: string }>({ name }: { name: string }, record: R): R =>
  waitingChanges().reduce((known, { method, params }) => {
    const { _id, before: _, ...values } = (params[0] ?? {}) as Partial<R> & { before?: Values }
    return method === name && _id === record._id ? { ...known, ...values } : known
  }, record)

/**
 * For the form of a record: of a stored one only the changed fields go out, with what they were when the form was opened.
 * Fails if the server refuses.
 */
export async function saveEdited<V extends object>(
  item: { _id: string } | undefined,
  values: V,
  changes: Values,
  submit: (record: V | (Partial<V> & { _id: string; before?: Values })) => Promise<void>,
): Promise<void> {
  if (!item) return submit(values)
  const changed = new Set(Object.keys(changes).map(path => path.split('.')[0]!))
  if (!changed.size) return
  const picked = (from: object) => Object.fromEntries([...changed].map(name => [name, (from as Values)[name] ?? null]))
  const record = { ...(picked(values) as Partial<V>), _id: item._id }
  try {
    await submit({ ...record, before: picked(item) })
  } catch (failure) {
    if ((failure as Failure).error !== 'common.changedMeanwhile') throw failure
    if (!(await wantsOwn(failure as Failure))) throw failure
    settleRefusal(failure as Failure)
    await submit(record)
  }
}
