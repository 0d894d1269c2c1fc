import { computed, onScopeDispose, watch } from 'vue'
import { onUserChange, useAnswer } from '../../../platform/browser.ts'

/** Milliseconds that a list waits for the notices above it; what comes later pushes it down. */
const PATIENCE = 1000
export function afterPatience(show: () => void): void {
  const waiter = setTimeout(show, PATIENCE)
  onScopeDispose(() => clearTimeout(waiter))
}

/** What each notice told last: whoever comes back to a list finds it where it was, and not pushed down a moment later. */
const toldLast = new Map<string, unknown>()
onUserChange(() => toldLast.clear())

interface Notice<T> {
  /** Which notice it is. */
  name: () => string
  /** Whether there is anything that the user could do about it. */
  asks: () => boolean
  question: () => Promise<T>
  /** Asked again whenever it changes from one value to another. */
  follows: () => string | undefined
  /** The answer is known, or nobody asks: what stands below may be shown without being pushed down again. */
  told: () => void
}

/** What a notice above a list tells. */
export function useNotice<T>({ name, asks, question, follows, told }: Notice<T>): { readonly value: T | undefined } {
  const isAsked = computed(asks)
  const answer = useAnswer(() => (isAsked.value ? question() : undefined))
  watch(follows, (_, before) => before !== undefined && answer.ask())
  watch(
    () => answer.value,
    value => value !== undefined && toldLast.set(name(), value),
  )
  watch(
    () => !isAsked.value || toldLast.has(name()) || answer.state.ready || !!answer.state.failure,
    isTold => isTold && told(),
    { immediate: true },
  )
  return {
    get value() {
      return isAsked.value ? (answer.value ?? (toldLast.get(name()) as T | undefined)) : undefined
    },
  }
}
