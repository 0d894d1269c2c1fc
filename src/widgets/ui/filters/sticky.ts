import { onBeforeUnmount, onMounted, type Ref, shallowRef } from 'vue'

/**
 * Keeps a bar below the application bar while the page scrolls. The place that it leaves keeps its height, so nothing
 * below it jumps. Sizes are taken when they change and the browser tells when the place is passed: measuring at each step
 * of a scroll would lay the whole list out once more.
 */
export function useSticky(place: Readonly<Ref<HTMLElement | null>>, isOn: () => boolean | undefined) {
  const stuck = shallowRef<{ top: string; width: string }>()
  const height = shallowRef<string>()
  let sight: IntersectionObserver | undefined

  function watchFrom(outer: HTMLElement, bar: HTMLElement) {
    const top = parseFloat(getComputedStyle(outer).getPropertyValue('--v-layout-top'))
    const offset = Number.isNaN(top) ? (innerWidth < 600 ? 56 : 64) : top
    const tall = bar.offsetHeight
    // on a phone a tall bar would leave no room for the list
    const leavesRoom = tall < innerHeight / 5
    sight?.disconnect()
    sight = new IntersectionObserver(
      entries => {
        const box = entries.at(-1)!.boundingClientRect
        const isPast = leavesRoom && box.top < offset
        height.value = isPast ? `${tall}px` : undefined
        stuck.value = isPast ? { top: `${offset}px`, width: `${box.width}px` } : undefined
      },
      { rootMargin: `-${offset}px 9999px 9999px`, threshold: 1 },
    )
    sight.observe(outer)
  }

  let sizes: ResizeObserver | undefined
  onMounted(() => {
    const outer = place.value
    const bar = outer?.firstElementChild as HTMLElement | null | undefined
    if (!isOn() || !outer || !bar) return
    sizes = new ResizeObserver(() => watchFrom(outer, bar))
    sizes.observe(outer)
    sizes.observe(bar)
  })
  onBeforeUnmount(() => {
    sizes?.disconnect()
    sight?.disconnect()
  })
  return { stuck, height }
}
