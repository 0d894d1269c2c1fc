import { onScopeDispose, watch } from 'vue'
import { useStore } from 'vuex'
import { same } from '../../platform/data.ts'

/** Asks for overlaps once typing pauses, and only when what they depend on has changed. */
export function useOverlapCheck(question: () => object | undefined): void {
  const store = useStore()
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(
    question,
    (asked, before) => {
      if (same(asked, before)) return
      clearTimeout(timer)
      // opening asks at once, typing after a moment
      if (asked) timer = setTimeout(() => void store.dispatch('cropsStore/checkOverlays', asked), before ? 400 : 0)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearTimeout(timer))
}
