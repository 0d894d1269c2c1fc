import { onScopeDispose, watch } from 'vue'

const SETTLED = 300

/**
 * For components whose answers follow what anybody writes: runs once when changes of what `seen` gives have come to rest.
 * Undefined stands for what hasn't arrived yet. Gives a way to drop what is about to run.
 */
export function whenSettled(seen: () => string | undefined, run: () => unknown): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const drop = () => clearTimeout(timer)
  watch(seen, (now, before) => {
    // what arrives first is what the component has asked for by itself
    if (now === undefined || before === undefined) return
    drop()
    timer = setTimeout(run, SETTLED)
  })
  onScopeDispose(drop)
  return drop
}
