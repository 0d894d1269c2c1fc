import { onScopeDispose, readonly, ref } from 'vue'
import { dragSettings, scrollAtEdges } from '../../widgets/offers.ts'

/** Entries keep to their own list: into another store they go through the transfer, which knows the amount. */
export const dragWithin = (list: string) => ({ ...dragSettings, group: { name: list, pull: false, put: false } })

let stopScrolling = () => {}
export function scrollWhileDragging(isDragging: boolean): void {
  stopScrolling()
  stopScrolling = isDragging ? scrollAtEdges() : () => {}
}

/** The store whose card lies under what is being dragged, by mouse or finger: a finger hovers over nothing. */
export function useStoreUnderPointer() {
  const storeId = ref<string>()
  let [x, y] = [0, 0]
  function look() {
    storeId.value = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-store]')?.dataset.store
  }
  function follow(event: PointerEvent | TouchEvent) {
    const { clientX, clientY } = 'touches' in event ? (event.touches[0] ?? { clientX: x, clientY: y }) : event
    ;[x, y] = [clientX, clientY]
    look()
  }
  function stop() {
    document.removeEventListener('pointermove', follow, true)
    document.removeEventListener('touchmove', follow, true)
    document.removeEventListener('scroll', look, true)
  }
  onScopeDispose(stop)
  return {
    storeId: readonly(storeId),
    start() {
      storeId.value = undefined
      document.addEventListener('pointermove', follow, true)
      document.addEventListener('touchmove', follow, { capture: true, passive: true })
      // near the edge the page moves below a pointer that rests
      document.addEventListener('scroll', look, true)
    },
    stop,
  }
}

export interface OrderedRecord {
  _id: string
  order: number
}

/** The list with one entry put elsewhere, and the places that have to be written: only those that changed. */
export function reordered<T extends OrderedRecord>(entries: readonly T[], from: number, to: number) {
  const next = [...entries]
  next.splice(to, 0, ...next.splice(from, 1))
  const order = next.flatMap(({ _id, order: place }, i) => (place === i ? [] : [{ _id, order: i }]))
  return { next, order }
}
