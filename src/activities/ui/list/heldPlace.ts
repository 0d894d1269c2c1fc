import { onScopeDispose, type Ref, watch } from 'vue'

/** Milliseconds in which a page that has just opened is still being put together. */
const OPENING = 1500

/**
 * Keeps a list where it is on the screen while something above it comes, goes or changes its height by itself: somebody may be
 * about to tap on a row. Once a page is scrolled, browsers see to that.
 */
export function useHeldPlace(
  place: Readonly<Ref<HTMLElement | null>>,
  above: () => readonly (Element | null)[],
  isShown: () => boolean,
): void {
  /** What has gone above the list leaves room, as no page can be scrolled beyond its beginning. */
  let room = 0
  const heights = new Map<Element, number>()
  let isRead = false
  let opening: ReturnType<typeof setTimeout> | undefined
  watch(
    isShown,
    is => {
      clearTimeout(opening)
      if (is) opening = setTimeout(() => (isRead = true), OPENING)
      else isRead = false
    },
    { immediate: true },
  )
  function hold(entries: readonly ResizeObserverEntry[]): void {
    let grown = 0
    for (const { target } of entries) {
      const { height } = target.getBoundingClientRect()
      grown += height - (heights.get(target) ?? height)
      heights.set(target, height)
    }
    if (!grown || scrollY > 0 || !isRead || !place.value) return
    const left = Math.max(0, room - grown)
    const pushed = grown - (room - left)
    room = left
    place.value.style.marginTop = `${room}px`
    if (pushed > 0) scrollBy(0, pushed)
  }
  /** Nobody sees the room go once he has scrolled past it. */
  function scrolled(): void {
    if (!room || !place.value || place.value.getBoundingClientRect().top > 0) return
    // browsers that hold the place themselves would do it twice
    document.documentElement.style.overflowAnchor = 'none'
    place.value.style.marginTop = ''
    scrollBy(0, -room)
    room = 0
    requestAnimationFrame(() => (document.documentElement.style.overflowAnchor = ''))
  }
  addEventListener('scroll', scrolled, { passive: true })
  const sizes = new ResizeObserver(hold)
  watch(
    above,
    elements => {
      sizes.disconnect()
      for (const element of elements) if (element) sizes.observe(element)
    },
    { immediate: true, flush: 'post' },
  )
  onScopeDispose(() => {
    clearTimeout(opening)
    sizes.disconnect()
    removeEventListener('scroll', scrolled)
  })
}
