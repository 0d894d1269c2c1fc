/** So near to an edge, in pixels, the lists pass by, and so far at each step. */
const [EDGE, STEP] = [80, 10]
const PAUSE = 24
/** Whoever puts something in order beside an edge means no other place. */
const MEANT = 24
/** Whoever has been so far from an edge and comes back to it means it too. */
const AWAY = 60

/**
 * Scrolls the page, and the boxes under the pointer that these selectors name, while something is dragged to an edge. Ends
 * with what it gives back; the kit's own scrolling goes on when the pointer has left.
 */
export function scrollAtEdges(...boxes: readonly string[]): () => void {
  let pointer: { clientX: number; clientY: number } | undefined
  const follow = (event: PointerEvent | TouchEvent) => void (pointer = 'touches' in event ? event.touches[0] : event)
  /** How far the pointer has been each way since it picked something up. */
  const been = { left: Infinity, right: -Infinity, top: Infinity, bottom: -Infinity }
  const by = (begin: number, end: number, at: number, from: number, least: number, most: number) => {
    if (end - at <= EDGE && (at - from > MEANT || end - least > EDGE + AWAY)) return STEP
    return at - begin <= EDGE && (from - at > MEANT || most - begin > EDGE + AWAY) ? -STEP : 0
  }
  let from: { x: number; y: number } | undefined
  const timer = setInterval(() => {
    if (!pointer) return
    const { clientX: x, clientY: y } = pointer
    from ??= { x, y }
    const { x: fromX, y: fromY } = from
    been.left = Math.min(been.left, x)
    been.right = Math.max(been.right, x)
    been.top = Math.min(been.top, y)
    been.bottom = Math.max(been.bottom, y)
    const across = (begin: number, end: number) => by(begin, end, x, fromX, been.left, been.right)
    const along = (begin: number, end: number) => by(begin, end, y, fromY, been.top, been.bottom)
    const below = document.elementFromPoint(x, y)
    for (const box of boxes.map(name => below?.closest(name))) {
      const { left, right, top, bottom } = box?.getBoundingClientRect() ?? new DOMRect()
      box?.scrollBy(across(left, right), along(top, bottom))
    }
    document.scrollingElement?.scrollBy(0, along(0, innerHeight))
  }, PAUSE)
  document.addEventListener('pointermove', follow, true)
  document.addEventListener('touchmove', follow, { capture: true, passive: true })
  return () => {
    clearInterval(timer)
    document.removeEventListener('pointermove', follow, true)
    document.removeEventListener('touchmove', follow, true)
  }
}
