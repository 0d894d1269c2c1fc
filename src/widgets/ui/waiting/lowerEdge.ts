import { onScopeDispose, ref, type Ref, watch } from 'vue'

/** What a thumb presses next: bars and buttons of forms, selections, windows and the map, a field's window, the page's own button. */
const PRESSED_NEXT = [
  '.action-bar',
  '.page-head > .thumb-action',
  '.v-card-actions',
  'nav.tools',
  'section.tools > .pair',
  '.v-orv-field-detail__dialog',
  '.machine-window .v-overlay__content',
].join()
const GAP = 12

/** How far above the lower edge something `height` high covers none of these places. */
export function clearOf(places: readonly { top: number; bottom: number }[], height: number, edge: number): number {
  let lower = edge - GAP
  for (const { top, bottom } of [...places].sort((a, b) => b.bottom - a.bottom))
    if (top < lower && bottom > lower - height) lower = top - GAP
  // where they fill the screen, there is no better place than the edge
  return edge - (lower - height > edge / 2 ? lower : edge - GAP)
}

/** The same for an element, as long as it is shown: a page that opens meanwhile brings bars of its own. */
export function useLowerEdge(shown: Ref<boolean>, element: Readonly<Ref<HTMLElement | null>>): Ref<number> {
  const above = ref(GAP)
  let timer: ReturnType<typeof setInterval> | undefined
  function place(): void {
    const places = [...document.querySelectorAll(PRESSED_NEXT)].map(bar => bar.getBoundingClientRect())
    // a phone's keyboard lies over the page
    const { height = innerHeight, offsetTop = 0 } = window.visualViewport ?? {}
    const edge = height + offsetTop
    const seen = places.filter(({ top, bottom }) => bottom > top && top < edge)
    above.value = innerHeight - edge + clearOf(seen, element.value?.offsetHeight ?? 0, edge)
  }
  watch(
    shown,
    isShown => {
      clearInterval(timer)
      if (!isShown) return
      place()
      timer = setInterval(place, 200)
    },
    { flush: 'post', immediate: true },
  )
  onScopeDispose(() => clearInterval(timer))
  return above
}
