import { session } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'

let timer: ReturnType<typeof setTimeout> | undefined
/** When the message that is shown goes. */
let until = 0

interface Offer {
  text: string
  undo: () => Promise<unknown>
  until: number
}
/** What may still be taken back, and will be offered again after the message that came in between. */
let interrupted: Offer | undefined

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
  const undo = session.get<Offer['undo']>('snackbarundo')
  if (undo) interrupted = { text: session.get<string>('snackbartext')!, undo, until }
  removeAll()
  if (!key) {
    // no message comes in between, so the offer is over
    interrupted = undefined
    return { removeAll }
  }
  const time = duration === -1 ? 3_600_000 : duration
  const typed = Object.fromEntries(Object.entries(params).map(([name, value]) => [name, asTyped(value)]))
  show(t(key, typed), time)
  return { removeAll }
}

function show(text: string, time: number): void {
  session.set('snackbartext', text)
  session.set('snackbartimeout', time)
  session.set('snackbar', true)
  until = Date.now() + time
  timer = setTimeout(end, time)
}

/** Shorter than this nobody could read the offer and press its button. */
const SEEN = 3000
function end(): void {
  removeAll()
  const offer = interrupted
  interrupted = undefined
  const left = (offer?.until ?? 0) - Date.now()
  if (!offer || left < SEEN) return
  show(offer.text, left)
  session.set('snackbarundo', offer.undo)
}

/** Tells what was done, and offers to take it back as long as the toast is there. */
export function feedbackWithUndo(key: string, undo: () => Promise<unknown>, params?: Record<string, unknown>): void {
  feedback(key, 12_000, params)
  // only the last change is taken back
  interrupted = undefined
  session.set('snackbarundo', undo)
}
