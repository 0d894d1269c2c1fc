import { onScopeDispose, shallowRef } from 'vue'
import { publicSettings } from '../../platform/data.ts'

/** What depends on the time of day reads this, and is told anew while its component lives. */
export function useTick(every = publicSettings.tracker.checkTimeout): () => number {
  const now = shallowRef(Date.now())
  const timer = setInterval(() => (now.value = Date.now()), every)
  onScopeDispose(() => clearInterval(timer))
  return () => now.value
}
