import { nextTick } from 'vue'
import type { Beside } from '../data/order.ts'

/** A finger that only scrolls drags nothing, and a press stays one. */
export const dragSettings = {
  ...{ animation: 150, forceFallback: true, fallbackTolerance: 10, delay: 150, delayOnTouchOnly: true },
  ...{ scroll: true, forceAutoScrollFallback: true, scrollSensitivity: 80, scrollSpeed: 20 },
}

/** The neighbours of what stands at a place now. */
export const besideAt = (shown: readonly { _id: string }[], place: number): Beside => ({
  after: shown[place - 1]?._id,
  before: shown[place + 1]?._id,
})

/** An element loses the focus when it changes its place. */
export async function refocus(id: string): Promise<void> {
  await nextTick()
  document.querySelector<HTMLElement>(`[data-handle="${CSS.escape(id)}"]`)?.focus()
}
