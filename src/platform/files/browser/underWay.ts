import { shallowReactive } from '@vue/reactivity'

/** A quick one is stored before anybody could read that it is on its way. */
const QUICK = 2000

const sending = shallowReactive(new Set<{ name: string }>())

/** Names of files that the server doesn't have yet. The page alone has them, and takes them along when it ends. Reactive. */
export const filesUnderWay = (): string[] => [...sending].map(({ name }) => name)

/** Gives what is to be called when the file has arrived, or won't. */
export function setOut(file: { name: string }): () => void {
  const timer = setTimeout(() => sending.add(file), QUICK)
  return () => {
    clearTimeout(timer)
    sending.delete(file)
  }
}
