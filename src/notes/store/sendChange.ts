import { failureText } from '../../platform/browser.ts'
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
