import { type ObjectDirective, onBeforeUnmount, shallowRef } from 'vue'

/** Drawn before they are seen. */
const AHEAD = '300px'

/** Which parts of a long plan lie near what is seen; the others only keep their place. `v-near="key"` on each of them. */
export function useNear(usualHeight: () => number) {
  const near = shallowRef<ReadonlySet<string>>(new Set())
  const heights = new Map<string, number>()
  const keys = new WeakMap<Element, string>()

  function look(entries: readonly IntersectionObserverEntry[]) {
    const now = new Set(near.value)
    for (const { target, isIntersecting, boundingClientRect } of entries) {
      const key = keys.get(target)!
      if (isIntersecting) now.add(key)
      else if (now.delete(key) && boundingClientRect.height) heights.set(key, boundingClientRect.height)
    }
    near.value = now
  }
  // the plan scrolls in itself, or with the page
  const margins = { rootMargin: AHEAD, scrollMargin: AHEAD }
  const observer = new IntersectionObserver(look, margins)
  onBeforeUnmount(() => observer.disconnect())

  const vNear: ObjectDirective<HTMLElement, string> = {
    mounted(part, { value }) {
      keys.set(part, value)
      observer.observe(part)
    },
    beforeUnmount: part => observer.unobserve(part),
  }
  return {
    vNear,
    isNear: (key: string) => near.value.has(key),
    heightOf: (key: string, rows: number) => heights.get(key) ?? rows * usualHeight(),
  }
}
