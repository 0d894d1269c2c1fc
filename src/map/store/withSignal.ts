import { watch } from 'vue'
import { heldUp } from '../../platform/browser.ts'

export const hasSignal = (): boolean => !heldUp(true)

/** The server's answer, or nothing as soon as no signal can bring it: then the map answers by what it shows. */
export async function withSignal<T>(asked: Promise<T>): Promise<T | undefined> {
  let stop = () => {}
  const heldUpNow = new Promise<undefined>(resolve => {
    stop = watch(hasSignal, has => has || resolve(undefined), { immediate: true })
  })
  return Promise.race([asked, heldUpNow]).finally(() => stop())
}
