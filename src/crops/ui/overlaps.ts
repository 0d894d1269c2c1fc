import { onScopeDispose, watch } from 'vue'
import { act } from '../../platform/browser.ts'
import { addDays, dayOf } from '../../core/data/dates.ts'
import { same } from '../../platform/data.ts'
import type { OverlapQuestion, OverlayEntry } from '../store/cropsStore.ts'

export const dayBefore = ({ begins }: OverlayEntry): Date => addDays(begins, -1)
/** What was there first can be ended for what comes after it. */
export const mayEnd = (entry: OverlayEntry): boolean =>
  !!entry.overlay && dayOf(entry.overlay.valid_from) <= dayOf(dayBefore(entry))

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
