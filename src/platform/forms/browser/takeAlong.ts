import { watch } from 'vue'
import { copy, same } from '../../documents/selector.ts'

/** Somebody who is still writing isn't interrupted halfway through a number. */
const PAUSE = 2_000
/** What only goes to the device interrupts nobody, and a phone may die at any moment. */
const MOMENT = 500

const pause = () =>
  new Promise<void>(resolve => {
    const end = () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', putAside)
      resolve()
    }
    const putAside = () => void (document.hidden && end())
    const timer = setTimeout(end, PAUSE)
    document.addEventListener('visibilitychange', putAside)
    putAside()
  })
/** Ends once nobody types any more, or the phone has put the page aside, which it may end soon. */
export async function written(now: () => object): Promise<void> {
  let last: object
  do {
    last = copy(now())
    await pause()
  } while (!same(last, now()))
}

/** What is corrected while a save waits, while somebody writes, and when the phone puts the page aside. */
export function takeAlong<T extends object>(now: () => T, take: (typed: T) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const takeNow = () => {
    clearTimeout(timer)
    timer = undefined
    take(copy(now()))
  }
  const stop = watch(now, () => void (timer ??= setTimeout(takeNow, MOMENT)), { deep: true })
  const putAside = () => void (document.hidden && takeNow())
  document.addEventListener('visibilitychange', putAside)
  return () => {
    stop()
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', putAside)
  }
}
