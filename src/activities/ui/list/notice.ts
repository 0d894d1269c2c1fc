import { computed, onScopeDispose, watch } from 'vue'
import { type Answer, useAnswer } from '../../../platform/browser.ts'

/** Milliseconds that a list waits for the notices above it; what comes later pushes it down. */
const PATIENCE = 1000
export function afterPatience(show: () => void): void {
  const waiter = setTimeout(show, PATIENCE)
  onScopeDispose(() => clearTimeout(waiter))
}

interface Notice<T> {
  /** Whether there is anything that the user could do about it. */
  asks: () => boolean
  question: () => Promise<T>
  /** Asked again whenever it changes from one value to another. */
  follows: () => string | undefined
  /** The answer is known, or nobody asks: what stands below may be shown without being pushed down again. */
  told: () => void
}

/** What a notice above a list tells. */
export function useNotice<T>({ asks, question, follows, told }: Notice<T>): Answer<T> {
  const isAsked = computed(asks)
  const answer = useAnswer(() => (isAsked.value ? question() : undefined))
  watch(follows, (_, before) => before !== undefined && answer.ask())
  watch(
    () => !isAsked.value || answer.state.ready || !!answer.state.failure,
    isTold => isTold && told(),
    { immediate: true },
  )
  return answer
}
