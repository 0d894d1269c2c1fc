import { readonly, type Ref, ref } from 'vue'

/**
 * Long work that never runs twice at once. Whoever asks during a run has changed what it was about, so it runs once
 * more when it is done.
 */
export function oneAtATime(work: () => Promise<unknown>): { run: () => Promise<void>; busy: Readonly<Ref<boolean>> } {
  const busy = ref(false)
  let isDue = false
  async function run() {
    isDue = true
    if (busy.value) return
    busy.value = true
    while (isDue) {
      isDue = false
      await work().catch(console.error)
    }
    busy.value = false
  }
  return { run, busy: readonly(busy) }
}
