import { computed, type ObjectDirective, shallowRef } from 'vue'

/** Rows are drawn before they are seen. */
const AHEAD = '800px'

type Look = (isNear: boolean, height: number) => void
const looks = new Map<Element, Look>()
let observer: IntersectionObserver | undefined

function see(entries: readonly IntersectionObserverEntry[]): void {
  for (const { target, isIntersecting, boundingClientRect } of entries)
    looks.get(target)?.(isIntersecting, boundingClientRect.height)
}

/** Pixels of the rows that were drawn, so that a list which is opened again stands where it was left. */
const heights = new Map<string, number>()
let usual = 120

/** Tells whether a row of a long list is near what is seen, and how much room it takes while it is not. */
export function useInSight(id: () => string) {
  const isNear = shallowRef(false)
  const look: Look = (now, height) => {
    if (isNear.value && !now && height) heights.set(id(), (usual = height))
    isNear.value = now
  }
  /** On the row, and on what keeps its place. */
  const vSight: ObjectDirective<HTMLElement> = {
    mounted(element) {
      looks.set(element, look)
      observer ??= new IntersectionObserver(see, { rootMargin: AHEAD, scrollMargin: AHEAD })
      observer.observe(element)
    },
    beforeUnmount(element) {
      looks.delete(element)
      observer?.unobserve(element)
    },
  }
  const height = computed(() => (isNear.value ? undefined : `${heights.get(id()) ?? usual}px`))
  return { isNear, height, vSight }
}
