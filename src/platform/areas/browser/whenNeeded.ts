import {
  type AsyncComponentLoader,
  type Component,
  defineAsyncComponent,
  onBeforeUnmount,
  onBeforeUpdate,
  shallowReactive,
} from 'vue'

/** A piece of the program whose files haven't come yet. */
export interface Part {
  /** "replaced": the server has a newer program, without these files. */
  state: 'coming' | 'late' | 'missing' | 'replaced'
  again(): void
}

/** Somebody who waits for one. */
export interface Wait {
  part: Part
  /** Takes the question back, as closing a window does; what belongs to the page itself has none. */
  close?: (() => void) | undefined
}

const waits = shallowReactive(new Set<Wait>())
/** Reactive. */
export const openWaits = (): Wait[] => [...waits]
export const waitFor = (wait: Wait): void => void waits.add(wait)
export const endWait = (wait: Wait): void => void waits.delete(wait)

/** The browser could not get a file. Only these words, each browser's own, tell it from a fault in what was got. */
export const isMissing = ({ message }: Error): boolean =>
  /dynamically imported module|module script failed|preload CSS/i.test(message)

/** Tells why: with the line cut all may be there a moment later. */
export async function tellMissing(part: Part): Promise<void> {
  part.state = 'missing'
  const answer = await fetch('/', { method: 'HEAD', cache: 'no-store' }).catch(() => undefined)
  if (answer?.ok && part.state === 'missing') part.state = 'replaced'
}

/** Milliseconds: most parts are there sooner; before a second try; until somebody wants to know why nothing opens. */
const MOMENT = 300
const PAUSE = 1000
const PATIENCE = 10_000

type Attributes = Record<string, unknown>

let words = (): Promise<unknown> => Promise.resolve()
/** What is opened from now on may say anything, and isn't shown before these words are there. */
export const partsNeed = (texts: () => Promise<unknown>): void => void (words = texts)

/**
 * A component whose files come when it is first shown: `const Chart = whenNeeded(() => import('./Chart.vue'))`. As long as
 * they can't be had the frame says so, and they are asked for again by hand, with the next connection and the next opening.
 * A window is closed by its `v-model`, or by calling its attribute of the name `closes`.
 */
export function whenNeeded<T extends Component>(load: AsyncComponentLoader<T>, closes = 'onCloseDialog'): T {
  let fetchAgain = () => {}
  let isSecond = false
  const part: Part = shallowReactive({
    state: 'coming',
    again() {
      part.state = 'coming'
      fetchAgain()
    },
  })

  /** Stands in its place and shows nothing: the frame speaks once for all that is missing. */
  const Waiting: Component = {
    name: 'WaitingPart',
    inheritAttrs: false,
    setup(_: unknown, { attrs }: { attrs: Attributes }) {
      let wait: Wait | undefined
      let timer: ReturnType<typeof setTimeout>
      function end() {
        clearTimeout(timer)
        if (wait) endWait(wait)
        wait = undefined
      }
      function follow() {
        const flags = Object.keys(attrs).filter(key => typeof attrs[key] === 'boolean' && attrs[`onUpdate:${key}`])
        const open = flags.find(key => attrs[key])
        if (flags.length && !open) return end()
        if (wait) return
        const close = attrs[open ? `onUpdate:${open}` : closes] as ((isOpen?: false) => void) | undefined
        wait = { part, close: close && (() => (open ? close(false) : close())) }
        waitFor(wait)
        if (part.state !== 'coming') part.again()
        timer = setTimeout(() => part.state === 'coming' && (part.state = 'late'), PATIENCE)
      }
      follow()
      onBeforeUpdate(follow)
      onBeforeUnmount(end)
      return () => null
    },
  }

  return defineAsyncComponent({
    loader: async () => {
      const [part] = await Promise.all([load(), words()])
      return part
    },
    delay: MOMENT,
    loadingComponent: Waiting,
    onError(fault, retry, fail) {
      if (!isMissing(fault)) return fail()
      fetchAgain = retry
      // a short gap in the signal isn't worth a word
      isSecond = !isSecond && navigator.onLine
      if (isSecond) setTimeout(part.again, PAUSE)
      else void tellMissing(part)
    },
  })
}
