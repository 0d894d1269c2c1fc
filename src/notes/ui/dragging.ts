import { nextTick, onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import type { Beside } from '../data/order.ts'

/** A finger that only scrolls drags nothing, and a press stays one. */
export const dragSettings = {
  ...{ animation: 150, forceFallback: true, fallbackTolerance: 10, delay: 150, delayOnTouchOnly: true },
  scroll: false,
}

/** So near to an edge, in pixels, the lists pass by, and so far at each step. */
const [EDGE, STEP] = [80, 20]
const PAUSE = 24

/** For as long as the pointer is at an edge. The kit's own scrolling goes on when it has left. */
function scrollAtEdges(): () => void {
  let pointer: { clientX: number; clientY: number } | undefined
  const follow = (event: PointerEvent | TouchEvent) => void (pointer = 'touches' in event ? event.touches[0] : event)
  const by = (begin: number, end: number, at: number) => (end - at <= EDGE ? STEP : at - begin <= EDGE ? -STEP : 0)
  const timer = setInterval(() => {
    if (!pointer) return
    const { clientX: x, clientY: y } = pointer
    const below = document.elementFromPoint(x, y)
    for (const box of [below?.closest('.cards'), below?.closest('.lists')]) {
      const { left, right, top, bottom } = box?.getBoundingClientRect() ?? new DOMRect()
      box?.scrollBy(by(left, right, x), by(top, bottom, y))
    }
    document.scrollingElement?.scrollBy(0, by(0, innerHeight, y))
  }, PAUSE)
  document.addEventListener('pointermove', follow, true)
  document.addEventListener('touchmove', follow, { capture: true, passive: true })
  return () => {
    clearInterval(timer)
    document.removeEventListener('pointermove', follow, true)
    document.removeEventListener('touchmove', follow, true)
  }
}

/** The board stays as it is while something is held: what colleagues take away would be torn from under the pointer. */
const isHeld = shallowRef(false)
let stopScrolling = () => {}
export function hold(): void {
  isHeld.value = true
  stopScrolling = scrollAtEdges()
}
export function letGo(): void {
  stopScrolling()
  // what was dropped is on its way first, and stands where it was put
  setTimeout(() => (isHeld.value = false))
}

/** What is stored, in an order that dragging changes. `drawn` changes when all has to go back to its place. */
export function useShown<T>(stored: () => readonly T[], drawn: () => number): ShallowRef<T[]> {
  const shown = shallowRef<T[]>([])
  watch([stored, drawn, isHeld], ([now, , held]) => void (held || (shown.value = [...now])), { immediate: true })
  // somebody may leave the page with a card in his hand
  onScopeDispose(letGo)
  return shown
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
