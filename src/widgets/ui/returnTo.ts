import { currentRoute, goBack, goInstead, pathFor } from '../../platform/browser.ts'
import { watch } from 'vue'
import { topmost } from './dialogs/topmost.ts'

const plain = (address: string) => address.replace(/[?#].*/, '').replace(/\/$/, '')

/**
 * Ends a form or a record: back to the list that it was opened from, as it was left; whoever came from elsewhere gets
 * the list in its place. Either way going back doesn't lead into the form again.
 */
export async function returnTo(...list: Parameters<typeof pathFor>): Promise<void> {
  const path = pathFor(...list)
  const { back } = (history.state ?? {}) as { back?: string | null }
  // while a window is open, going back would only close that
  if (topmost() || plain(back ?? '') !== plain(path)) return goInstead(path)
  await new Promise<void>(resolve => {
    watch(currentRoute, () => resolve(), { once: true })
    goBack()
  })
}
