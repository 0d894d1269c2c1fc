import { onScopeDispose, watch } from 'vue'
import { act } from '../../platform/browser.ts'
import { same } from '../../platform/data.ts'
import type { OverlapQuestion } from '../store/cropsStore.ts'

/** Asks for overlaps once typing pauses, and only when what they depend on has changed. */
export function useOverlapCheck(question: () => OverlapQuestion | undefined): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(
    question,
    (asked, before) => {
      if (same(asked, before)) return
      clearTimeout(timer)
      // opening asks at once, typing after a moment
      if (asked) timer = setTimeout(() => void act('cropsStore/checkOverlays', asked), before ? 400 : 0)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearTimeout(timer))
}
