import type { Ref } from 'vue'
import { currentRoute } from '../../../platform/browser.ts'
import { publicSettings } from '../../../platform/data.ts'

/** By route; begins anew with the page. */
const shown = new Map<string, number>()

/** Unfolds a page's floating button by itself for a moment, so that a newcomer sees what it holds. */
export function showFixedButton(open: Ref<boolean>): void {
  const route = String(currentRoute().name)
  const times = shown.get(route) ?? 0
  if (times > 0 && times >= publicSettings.ui.showFixedButtonItemsMaxCount) return
  shown.set(route, times + 1)
  setTimeout(() => {
    open.value = true
    setTimeout(() => (open.value = false), 4000)
  }, 3000)
  document.body.addEventListener('click', () => (open.value = false), { once: true })
}
