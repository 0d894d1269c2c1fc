import { type Ref, watch } from 'vue'

/** Which rows of the book were in sight, and how far from its top. */
interface ScrollPosition {
  page: number
  body?: number
  top?: number
}

/** For so long the rows around it may still come, each as high as it is. */
const SETTLING = 2000
const ownMoves = ['wheel', 'pointerdown', 'keydown', 'touchstart'] as const

/** Whoever comes back from a field is where he was in the book. `keep` is called when a link may lead away. */
export function useKeptPlace(book: Readonly<Ref<HTMLElement | null>>, isThere: () => boolean) {
  /** A long table scrolls by itself. */
  const table = () => book.value?.querySelector('.list-table-long .v-table__wrapper') ?? null
  const bodies = () => [...(table()?.querySelectorAll(':scope > table > tbody') ?? [])]
  const step = () => (history.state ?? {}) as { placeInBook?: ScrollPosition }
  const { placeInBook: place } = step()

  function follow({ page, body = -1, top = 0 }: ScrollPosition): void {
    scrollTo(0, page)
    const until = performance.now() + SETTLING
    const signal = new AbortController()
    for (const move of ownMoves) addEventListener(move, () => signal.abort(), { signal: signal.signal, passive: true })
    // rows that were never drawn are only thought to be as high as others
    const align = () => {
      const wanted = bodies()[body]
      if (signal.signal.aborted || !wanted || performance.now() > until) return signal.abort()
      table()!.scrollTop += Math.round(wanted.getBoundingClientRect().top) - top
      requestAnimationFrame(align)
    }
    align()
  }
  watch(isThere, () => place && follow(place), { once: true, flush: 'post' })

  return {
    keep({ target }: MouseEvent): void {
      const body = (target as Element).closest('tbody')
      const placeInBook: ScrollPosition = {
        page: scrollY,
        ...(body && { body: bodies().indexOf(body), top: Math.round(body.getBoundingClientRect().top) }),
      }
      history.replaceState({ ...step(), placeInBook }, '')
    },
  }
}
