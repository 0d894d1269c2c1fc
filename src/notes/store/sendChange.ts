import { failureText, loadStores, store } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'

/**
 * The board shows a change at once. When the server refuses it, everything is as before, and the page says why; the
 * answer is then undefined.
 */
export async function changing<T>(work: Promise<T>): Promise<{ answer: T } | undefined> {
  try {
    return { answer: await work }
  } catch (failure) {
    feedback(failureText(failure), 5000)
    return undefined
  }
}

/** Sends a change through its store; false when the server has refused it. What deletes fails then: its question says why. */
export async function change(action: string, what: object | string): Promise<boolean> {
  // a note also opens over pages of other areas, which haven't brought them
  await loadStores([action.split('/')[0]!])
  return !!(await (store.dispatch(action, what) as Promise<unknown>))
}
