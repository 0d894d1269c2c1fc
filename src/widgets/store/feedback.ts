import { session } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'

let timer: ReturnType<typeof setTimeout> | undefined

function removeAll() {
  clearTimeout(timer)
  session.set('snackbar', false)
  session.set('snackbartext', '')
  session.set('snackbarundo', undefined)
}

/** A toast shows a few marks such as bold; names that users typed are shown as they are. */
const asTyped = (value: unknown) =>
  typeof value === 'string' ? value.replace(/[&<>]/g, sign => ({ '&': '&amp;', '<': '&lt;' })[sign] ?? '&gt;') : value

/** Shows a toast with the text of a key for some milliseconds, -1 for an hour. A new one takes the place of the last. */
export function feedback(key: string, duration = 4000, params: Record<string, unknown> = {}) {
  removeAll()
  if (!key) return { removeAll }
  const time = duration === -1 ? 3_600_000 : duration
  const typed = Object.fromEntries(Object.entries(params).map(([name, value]) => [name, asTyped(value)]))
  session.set('snackbartext', t(key, typed))
  session.set('snackbartimeout', time)
  session.set('snackbar', true)
  timer = setTimeout(removeAll, time)
  return { removeAll }
}

/** Tells what was done, and offers to take it back as long as the toast is there. */
export function feedbackWithUndo(key: string, undo: () => Promise<unknown>, params?: Record<string, unknown>): void {
  feedback(key, 12_000, params)
  session.set('snackbarundo', undo)
}
