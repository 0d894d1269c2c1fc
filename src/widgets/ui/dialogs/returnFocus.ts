import { nextTick, type Ref, watch } from 'vue'

const isThere = (element: Element | null): element is HTMLElement =>
  element instanceof HTMLElement && element.isConnected && element.offsetParent !== null

/** An entry of a menu is gone once it was chosen; the button that opened the menu stands for it. */
function menuButton(entry: Element | null): Element | null {
  const menu = entry?.closest('.v-menu')?.id
  return menu ? document.querySelector(`[aria-controls="${CSS.escape(menu)}"]`) : null
}

/** Whoever closes a window goes on where he opened it: a keyboard would otherwise begin at the top of the page again. */
export function useReturnFocus(open: Ref<boolean>): void {
  let openers: (Element | null)[] = []
  async function giveBack() {
    await nextTick()
    const now = document.activeElement
    const opener = openers.find(isThere)
    // the window may have been opened out of another one
    const below = opener?.closest('.v-overlay') ?? null
    const hasMovedOn = now && now !== document.body && now.closest('.v-overlay') === below
    if (!hasMovedOn) opener?.focus({ preventScroll: true })
  }
  watch(
    open,
    (isOpen, was) => {
      if (isOpen) openers = [document.activeElement, menuButton(document.activeElement)]
      else if (was) void giveBack()
    },
    { immediate: true, flush: 'sync' },
  )
}
