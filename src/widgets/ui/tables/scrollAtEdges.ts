/** So near to an edge, in pixels, the lists pass by, and so far at each step. */
const [EDGE, STEP] = [80, 20]
const PAUSE = 24

/**
 * Scrolls the page, and the boxes under the pointer that these selectors name, while something is dragged to an edge. Ends
 * with what it gives back; the kit's own scrolling goes on when the pointer has left.
 */
export function scrollAtEdges(...boxes: readonly string[]): () => void {
  let pointer: { clientX: number; clientY: number } | undefined
  const follow = (event: PointerEvent | TouchEvent) => void (pointer = 'touches' in event ? event.touches[0] : event)
  const by = (begin: number, end: number, at: number) => (end - at <= EDGE ? STEP : at - begin <= EDGE ? -STEP : 0)
  const timer = setInterval(() => {
    if (!pointer) return
    const { clientX: x, clientY: y } = pointer
    const below = document.elementFromPoint(x, y)
    for (const box of boxes.map(name => below?.closest(name))) {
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
