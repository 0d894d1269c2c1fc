import { getCurrentScope, onScopeDispose, watch } from 'vue'
import { signingOut, userId } from '../../accounts/browser/session.ts'
import { currentRoute } from '../../areas/browser/router.ts'
import { randomId } from '../../documents/ids.ts'
import { keepText, lastingKeys, lastingText, lastingTexts, removeText } from '../../link/browser/lasting.ts'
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
const OLD = 90 * 86_400_000

function read(key: string): Begun | undefined {
  try {
    const begun = decode(lastingText(key)!) as Begun
    if (Date.now() - begun.at < OLD) return begun
  } catch {
    // nobody could read it any more
  }
  removeText(key)
  return undefined
}

async function leftAt(place: string): Promise<[key: string, Begun] | undefined> {
  await lastingTexts()
  const begun = lastingKeys(PREFIX).map(key => [key, read(key)] as const)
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

  function write(tab = thisTab): void {
    clearTimeout(timer)
    timer = undefined
    const [now, where] = [typed(), place()]
    if (now === undefined || where === undefined) return removeText(key)
    const begun: Begun = { person: userId()!, place: where, tab, at: Date.now(), typed: now }
    // without room on the device the page alone has it
    keepText(key, encode(begun))
  }
  watch(typed, () => (timer ??= setTimeout(() => write(), PAUSE)))
  watch(
    place,
    async where => {
      const left = where === undefined ? undefined : await leftAt(where)
      if (!left || place() !== where || typed() !== undefined) return
      removeText(left[0])
      goOn(left[1].typed as T)
      write()
    },
    { immediate: true },
  )

  // the last moment of which a phone tells
  const hidden = () => void (document.hidden && timer !== undefined && write())
  document.addEventListener('visibilitychange', hidden)
  onScopeDispose(() => {
    document.removeEventListener('visibilitychange', hidden)
    // whoever signs out didn't close the form: any page may go on with it when he comes back
    if (signingOut()) return write('')
    clearTimeout(timer)
    removeText(key)
  })
}
