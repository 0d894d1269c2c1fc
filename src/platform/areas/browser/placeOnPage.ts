interface Place {
  left?: number
  top?: number
}

/** For so long the page may still grow to where somebody was on it. */
const SETTLING = 10_000
const ownMoves = ['wheel', 'pointerdown', 'keydown', 'touchstart'] as const
let leave = () => {}

/**
 * Whoever goes back stands where he left the page. A list is short until its records are here, so the place is looked for
 * each time the page grows, until somebody moves by himself or opens another one.
 */
export function returnToPlace(place: Place | null): void {
  leave()
  if (!place?.top) return
  const waiting = new AbortController()
  const { signal } = waiting
  const growth = new ResizeObserver(() => scrollTo(place))
  const timer = setTimeout(() => waiting.abort(), SETTLING)
  leave = () => waiting.abort()
  signal.addEventListener('abort', () => {
    growth.disconnect()
    clearTimeout(timer)
  })
  for (const move of ownMoves) addEventListener(move, leave, { signal, passive: true, capture: true })
  growth.observe(document.body)
}
