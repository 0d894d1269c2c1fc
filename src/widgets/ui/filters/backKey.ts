import { onBeforeUnmount, type Ref, watch } from 'vue'

/**
 * What fills a phone is a page to its owner: the back key closes it, where it would otherwise leave the list or, on the
 * first page, the whole program. For that it has a step of its own in the browser's history, at the same address.
 */
export function useBackKey(fills: Ref<boolean>): void {
  let held = false
  function hold() {
    held = true
    history.pushState(history.state, '')
  }
  function stepped(event: PopStateEvent) {
    if (!held) return
    held = false
    // the address is the same, so it is none of the router's business
    event.stopImmediatePropagation()
    if (!fills.value) return
    // closes what lies on top: a calendar above the filters goes before them
    dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
    setTimeout(() => fills.value && hold())
  }
  watch(fills, now => (now ? hold() : held && history.back()), { immediate: true })
  addEventListener('popstate', stepped, true)
  onBeforeUnmount(() => removeEventListener('popstate', stepped, true))
}
