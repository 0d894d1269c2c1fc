import { watch } from 'vue'

type Value = string | null | undefined

/**
 * Fills in what is usual where nothing stands yet, as soon as it `isWanted`, and keeps that in step. What somebody has
 * chosen stays, also where it was the usual at the time: call what it gives when somebody picks what stands there already.
 * An empty text takes out again what was filled in; undefined is not known yet, and changes nothing.
 */
export function useFilledIn(
  usual: () => Value,
  chosen: () => Value,
  choose: (value: string) => void,
  isWanted: () => boolean = () => true,
): () => void {
  let filled: Value
  watch(
    [usual, isWanted],
    ([now, wanted]) => {
      const current = chosen()
      if (typeof now !== 'string' || now === (current ?? '') || !(current ? current === filled : wanted)) return
      filled = now
      choose(now)
    },
    { immediate: true },
  )
  return () => void (filled = undefined)
}
