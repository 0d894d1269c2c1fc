import { shallowRef } from '@vue/reactivity'

const told = shallowRef('')
let timer: ReturnType<typeof setTimeout> | undefined

/** What became of work whose form may be closed by now; empty if there is nothing to say. Reactive. */
export const outcome = (): string => told.value

export function forgetOutcome(): void {
  clearTimeout(timer)
  timer = undefined
  told.value = ''
}

/** Stays until somebody has closed it. */
export function tellOutcome(text: string): void {
  forgetOutcome()
  told.value = text
}

/** Good news goes by itself, and never takes the place of bad. */
export function tellSuccess(text: string): void {
  if (told.value && !timer) return
  tellOutcome(text)
  timer = setTimeout(forgetOutcome, 8000)
}
