import { onScopeDispose, shallowRef } from 'vue'

/** What depends on the time of day reads this, and is told anew while its component lives. */
export function useTick(every = 15_000): () => number {
  const now = shallowRef(Date.now())
  const timer = setInterval(() => (now.value = Date.now()), every)
  onScopeDispose(() => clearInterval(timer))
  return () => now.value
}
