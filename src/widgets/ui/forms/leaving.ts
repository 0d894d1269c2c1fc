import { inject, onScopeDispose, shallowRef } from 'vue'
import { routerKey } from 'vue-router'
import { userId } from '../../../platform/browser.ts'

/** What a window around something typed asks before it closes. */
export interface Leaving {
  mayClose: () => Promise<boolean>
}

interface Typed {
  isLost: () => boolean
  mayLeave: () => Promise<boolean>
}
const typed = new Set<Typed>()

/** Whether another page can't be opened without a question. */
export const asksToLeave = (): boolean => [...typed].some(({ isLost }) => isLost())
/** Asks before a page is on its way, which then opens without another question. */
export async function mayLeave(): Promise<boolean> {
  for (const one of typed) if (one.isLost() && !(await one.mayLeave())) return false
  return true
}

/**
 * `isTyped`: would be lost with the whole window; `isLeft`: already if another page is opened in it.
 * Asks before typed work is thrown away, whichever way somebody leaves the page: by a link, by going back, or with the
 * whole window. The `question` is to be shown until it gets its `answer`. `gone`: another page has been opened.
 */
export function useLeaving(isTyped: () => boolean, isLeft: () => boolean, gone: () => void) {
  const asking = shallowRef<(mayLeave: boolean) => void>()
  function answer(mayLeave: boolean): void {
    asking.value?.(mayLeave)
    asking.value = undefined
  }
  function ask(): Promise<boolean> {
    answer(false)
    return new Promise(resolve => (asking.value = resolve))
  }

  const loses = (what: () => boolean) => !!userId() && what()
  const router = inject(routerKey, undefined)
  let isGivenUp = false
  const mine: Typed = { isLost: () => loses(isLeft), mayLeave: async () => (isGivenUp = await ask()) }
  typed.add(mine)
  const stop = router?.beforeResolve((to, from) => {
    if (to.path === from.path) return true
    const isAsked = isGivenUp
    isGivenUp = false
    return isAsked || !mine.isLost() || ask()
  })
  const stopTelling = router?.afterEach((to, from, failure) => {
    if (!failure && to.path !== from.path) gone()
  })
  const keep = (event: BeforeUnloadEvent) => void (loses(isTyped) && event.preventDefault())
  addEventListener('beforeunload', keep)
  onScopeDispose(() => {
    typed.delete(mine)
    stop?.()
    stopTelling?.()
    removeEventListener('beforeunload', keep)
    answer(true)
  })
  return { question: () => !!asking.value, answer, ask }
}
