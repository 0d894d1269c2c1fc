import { onBeforeUnmount, onMounted, type Ref, shallowRef } from 'vue'

/**
 * Keeps a bar below the application bar while the page scrolls. The place that it leaves keeps its height, so nothing
 * below it jumps.
 */
export function useSticky(place: Readonly<Ref<HTMLElement | null>>, isOn: () => boolean | undefined) {
  const stuck = shallowRef<{ top: string; width: string }>()
  const height = shallowRef<string>()

  function follow() {
    const outer = place.value
    const bar = outer?.firstElementChild as HTMLElement | null | undefined
    if (!outer || !bar) return
    const top = parseFloat(getComputedStyle(outer).getPropertyValue('--v-layout-top'))
    const offset = Number.isNaN(top) ? (innerWidth < 600 ? 56 : 64) : top
    const box = outer.getBoundingClientRect()
    // on a phone a tall bar would leave no room for the list
    const isPast = box.top < offset && bar.offsetHeight < innerHeight / 3
    height.value = isPast ? `${bar.offsetHeight}px` : undefined
    stuck.value = isPast ? { top: `${offset}px`, width: `${box.width}px` } : undefined
  }

  onMounted(() => {
    if (!isOn()) return
    addEventListener('scroll', follow, { passive: true })
    addEventListener('resize', follow)
    follow()
  })
  onBeforeUnmount(() => {
    removeEventListener('scroll', follow)
    removeEventListener('resize', follow)
  })
  return { stuck, height }
}
