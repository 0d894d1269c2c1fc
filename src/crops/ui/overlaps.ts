import { onScopeDispose, watch } from 'vue'
import { act, stateOf } from '../../platform/browser.ts'
import { same } from '../../platform/data.ts'
import { freeAfter, mayEndBefore } from '../data/clashes.ts'
import type { EditedCrop } from '../data/edits.ts'
import { nameAmong } from '../data/likelyCrops.ts'
import { usualEnd } from '../data/season.ts'
import type { OverlapQuestion, OverlayEntry } from '../store/cropsStore.ts'

/** What was there first can be ended for what comes after it. */
export const mayEnd = ({ overlay, begins }: OverlayEntry): boolean => !!overlay && mayEndBefore(overlay, begins)

interface CropInTheMaking {
  readonly values: EditedCrop
  set(path: string, value: unknown): void
}
/** The day after the crops that hold up a new one, if it can wait for them. */
export function freeDay({ values }: CropInTheMaking, clashes: readonly OverlayEntry[]): Date | undefined {
  const former = clashes.flatMap(({ overlay }) => overlay ?? [])
  const wanted = { valid_from: values.valid_from ?? undefined, valid_to: values.valid_to }
  return former.length === clashes.length ? freeAfter(former, wanted) : undefined
}
export function beginOn(day: Date, form: CropInTheMaking): void {
  form.set('valid_from', day)
  form.set('valid_to', usualEnd(day, nameAmong(stateOf('cropsStore').cropOptions, form.values.crop_id)))
}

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
