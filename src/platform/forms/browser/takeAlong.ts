import { watch } from 'vue'
import { copy } from '../../documents/selector.ts'

/** Somebody who is still writing isn't interrupted halfway through a number. */
const PAUSE = 2_000

/** What is corrected while a save waits, as soon as nobody types any more, or the phone puts the page aside. */
export function takeAlong<T extends object>(now: () => T, take: (typed: T) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const takeNow = () => {
    clearTimeout(timer)
    take(copy(now()))
  }
  const stop = watch(
    now,
    () => {
      clearTimeout(timer)
      timer = setTimeout(takeNow, PAUSE)
    },
    { deep: true },
  )
  const putAside = () => void (document.hidden && takeNow())
  document.addEventListener('visibilitychange', putAside)
  return () => {
    stop()
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', putAside)
  }
}
