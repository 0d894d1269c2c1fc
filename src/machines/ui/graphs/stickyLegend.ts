import { onBeforeUnmount, onMounted, type Ref, shallowRef } from 'vue'

/**
 * Where the times above a long graph may stop while the page scrolls: below the toolbar, if that stays in sight itself.
 * Gives the style for whatever holds the graph.
 */
export function useStickyLegend(toolbar: Readonly<Ref<HTMLElement | null>>) {
  const height = shallowRef('0px')
  let observer: MutationObserver | undefined
  onMounted(() => {
    observer = new MutationObserver(() => {
      const bar = toolbar.value?.querySelector<HTMLElement>('.v-orv-toolbar')
      height.value = bar && getComputedStyle(bar).position === 'fixed' ? `${bar.offsetHeight}px` : '0px'
    })
    if (toolbar.value)
      observer.observe(toolbar.value, { attributes: true, attributeFilter: ['class'], childList: true, subtree: true })
  })
  onBeforeUnmount(() => observer?.disconnect())
  return { legend: () => ({ '--stuck-toolbar': height.value }) }
}
