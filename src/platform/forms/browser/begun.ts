import { getCurrentScope, onScopeDispose, watch } from 'vue'
import { userId } from '../../accounts/browser/session.ts'
import { currentRoute } from '../../areas/browser/router.ts'
import { randomId } from '../../documents/ids.ts'
import { aliveTabs, thisTab } from '../../link/browser/tabs.ts'
import { decode, encode } from '../../link/wire.ts'

/** What somebody types into a form, as the device keeps it until he is done. */
export interface BegunForm<T> {
  /** Tells the form from others at its address; without it nothing is kept. */
  name: () => string | undefined
  /** Undefined while there is nothing that would be lost. */
  typed: () => T | undefined
  /** The page ended in the midst of it: this is what had been typed. */
  goOn(typed: T): void
}

interface Begun {
  person: string
  place: string
  tab: string
  at: number
  typed: unknown
}

const PREFIX = 'orvana.begun.'
const PAUSE = 500
/** Milliseconds after which nobody remembers what he wanted to write. */
const OLD = 14 * 86_400_000

function read(key: string): Begun | undefined {
  try {
    const begun = decode(localStorage.getItem(key)!) as Begun
    if (Date.now() - begun.at < OLD) return begun
  } catch {
    // nobody could read it any more
  }
  localStorage.removeItem(key)
  return undefined
}

async function leftAt(place: string): Promise<[key: string, Begun] | undefined> {
  const keys = Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i)!)
  const begun = keys.filter(key => key.startsWith(PREFIX)).map(key => [key, read(key)] as const)
  const mine = begun.filter((one): one is [string, Begun] => one[1]?.person === userId() && one[1]?.place === place)
  if (!mine.length) return undefined
  const isAlive = await aliveTabs()
  const left = mine.filter(([, { tab }]) => tab !== thisTab && !isAlive(tab))
  return left.sort(([, one], [, other]) => other.at - one.at)[0]
}

/** Brings back what was typed into the form when the phone ended the page. A form that is closed has nothing to keep. */
export function useBegun<T>({ name, typed, goOn }: BegunForm<T>): void {
  if (!getCurrentScope()) return
  const key = PREFIX + randomId()
  let timer: ReturnType<typeof setTimeout> | undefined
  const place = () => {
    const form = name()
    return form === undefined || !userId() ? undefined : `${currentRoute().path} ${form}`
  }

  function write(): void {
    clearTimeout(timer)
    timer = undefined
    const [now, where] = [typed(), place()]
    try {
      if (now === undefined || where === undefined) return localStorage.removeItem(key)
      const begun: Begun = { person: userId()!, place: where, tab: thisTab, at: Date.now(), typed: now }
      localStorage.setItem(key, encode(begun))
    } catch {
      // without room on the device the page alone has it
    }
  }
  watch(typed, () => (timer ??= setTimeout(write, PAUSE)))
  watch(
    place,
    async where => {
      const left = where === undefined ? undefined : await leftAt(where)
      if (!left || place() !== where || typed() !== undefined) return
      localStorage.removeItem(left[0])
      goOn(left[1].typed as T)
      write()
    },
    { immediate: true },
  )

  // the last moment of which a phone tells
  const hidden = () => void (document.hidden && timer !== undefined && write())
  document.addEventListener('visibilitychange', hidden)
  onScopeDispose(() => {
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', hidden)
    localStorage.removeItem(key)
  })
}
