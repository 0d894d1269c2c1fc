import { inject, onScopeDispose } from 'vue'
import { routerKey } from 'vue-router'

/**
 * While a dialog is open, going back does what Escape does: it closes what stands on top, unless something was typed in
 * it. The kit's own way lets the page behind change where the address before was set in place, as by a filter.
 */
export function useGoingBack(isOpen: () => boolean): void {
  const stop = inject(routerKey, undefined)?.beforeEach((to, from) => {
    // the browser's own button has moved the history already, a link moves it only once the page has changed
    const { current } = (history.state ?? {}) as { current?: string }
    if (!isOpen() || to.fullPath === from.fullPath || to.fullPath !== current) return true
    dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
    return false
  })
  onScopeDispose(() => stop?.())
}
