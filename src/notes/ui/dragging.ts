import { nextTick, onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import { scrollAtEdges } from '../../widgets/offers.ts'
import type { Beside } from '../data/order.ts'

/** The board stays as it is while something is held: what colleagues take away would be torn from under the pointer. */
export const isHeld = shallowRef(false)
let stopScrolling = () => {}
export function hold(): void {
  isHeld.value = true
  stopScrolling = scrollAtEdges('.cards', '.lists')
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
