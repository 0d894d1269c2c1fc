import { act, failureText, loadStores } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'

/**
 * The board shows a change at once. When the server refuses it, everything is as before, and the page says why; the
 * answer is then undefined.
 */
export async function answerOrRefusal<T>(work: Promise<T>): Promise<{ answer: T } | undefined> {
  try {
    return { answer: await work }
  } catch (failure) {
    feedback(failureText(failure), 5000)
    return undefined
  }
}

/**
 * Sends a change through its store; nothing comes back when the server has refused it. What deletes or archives many at
 * once fails then: its question says why.
 */
export const change = (async (action, ...given) => {
  // a note also opens over pages of other areas, which haven't brought them
  await loadStores([action.split('/')[0]!])
  return act(action, ...given)
}) as typeof act
