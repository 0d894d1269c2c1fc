import { onScopeDispose, shallowRef } from 'vue'

/** The time, minute by minute, for whoever tells how old something is. */
export function useNow(): () => number {
  const now = shallowRef(Date.now())
  const timer = setInterval(() => (now.value = Date.now()), 60_000)
  onScopeDispose(() => clearInterval(timer))
  return () => now.value
}
