import { getCurrentScope, onScopeDispose, watch } from 'vue'
import { signingOut, userId } from '../../accounts/browser/session.ts'
import { currentRoute } from '../../areas/browser/router.ts'
import { randomId } from '../../documents/ids.ts'
import { keepText, lastingKeys, lastingText, lastingTexts, removeText } from '../../link/browser/lasting.ts'
import { formsBeingSaved, formsInHand, isRefusedOf, letGoOf, saveAnew, writtenDown } from '../../link/browser/kept.ts'
import { tellOutcome } from '../../link/browser/outcome.ts'
import { aliveTabs, thisTab } from '../../link/browser/tabs.ts'
import { decode, encode } from '../../link/wire.ts'
import { t } from '../../texts/texts.ts'

/** What somebody types into a form, as the device keeps it until he is done. */
export interface BegunForm<T> {
  /** Tells the form from others at its address; without it nothing is kept. */
  name: () => string | undefined
  /** Undefined while there is nothing that would be lost. */
  typed: () => T | undefined
  /** It is being stored: as soon as the device keeps a change of it, what was typed is in that alone. */
  isSaving: () => boolean
  /** The page ended in the midst of it: this is what had been typed. */
  goOn(typed: T): unknown
  /** There may be something of that kind: nobody is to begin anew until that is known and shown. */
  looks?(isLooking: boolean): void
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

const begunAt = (place: string) =>
  lastingKeys(PREFIX)
    .map(key => [key, read(key)] as const)
    .filter((one): one is [string, Begun] => one[1]?.person === userId() && one[1]?.place === place)

type IsAlive = Awaited<ReturnType<typeof aliveTabs>>
function leftAt(place: string, isAlive: IsAlive): [key: string, Begun] | undefined {
  const left = begunAt(place).filter(([, { tab }]) => tab !== thisTab && !isAlive(tab))
  return left.sort(([, one], [, other]) => other.at - one.at)[0]
}

/**
 * Keeps what its owner has left before it was done, until the function that this gives is called. Should the page end first,
 * the next one finds it in the form of that name at that path.
 */
export function keepBegun(path: string, form: string, typed: unknown): () => void {
  const key = PREFIX + randomId()
  const person = userId()
  if (person) keepText(key, encode({ person, place: `${path} ${form}`, tab: thisTab, at: Date.now(), typed }))
  return () => removeText(key)
}

let isTold = false
/** Whoever writes where nothing can be kept has to know it before the phone rings. */
function tellUnkept(): void {
  if (!isTold) tellOutcome(t('shell.connection.typedNotKept'))
  isTold = true
}

/**
 * Brings back what was typed into the form when the phone ended the page. A form that is closed has nothing to keep. Gives a
 * question whether the device has all that was typed, so that the page may end.
 */
export function useBegun<T>({ name, typed, isSaving, goOn, looks }: BegunForm<T>): () => boolean {
  if (!getCurrentScope()) return () => false
  let key = PREFIX + randomId()
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The list of changes has it. */
  let isHandedOver = false
  /** Where the form was when the server refused what was last saved from it. */
  let refusedAt: string | undefined
  /** The form has said for a while why that was refused: whoever closes it now goes without. */
  let isRead = false
  const place = () => {
    const form = name()
    return form === undefined || !userId() ? undefined : `${currentRoute().path} ${form}`
  }

  function write(tab = thisTab): boolean {
    clearTimeout(timer)
    timer = undefined
    if (isHandedOver) return true
    const [now, where] = [typed(), place()]
    if (now === undefined || where === undefined) {
      removeText(key)
      // what is typed here stands elsewhere, and the device has it only as it was refused
      const isHeld = !signingOut() && refusedAt !== undefined
      if (isHeld && where === refusedAt) {
        isRead = true
        return false
      }
      letGoOf(key, isHeld && isRead && where === undefined)
      // what was saved and still waits, or is refused, has nothing to do with what is typed here next
      if (!isSaving()) key = PREFIX + randomId()
      return false
    }
    const begun: Begun = { person: userId()!, place: where, tab, at: Date.now(), typed: now }
    const isKept = keepText(key, encode(begun))
    if (isKept) {
      isRead = true
      writtenDown(key)
    } else tellUnkept()
    return isKept
  }
  function writeSoon(): void {
    timer ??= setTimeout(write, PAUSE)
  }
  watch(typed, writeSoon)
  watch(
    isSaving,
    is => {
      if (!is) {
        formsBeingSaved.delete(key)
        isHandedOver = false
        refusedAt = isRefusedOf(key) ? place() : undefined
        return writeSoon()
      }
      if (timer !== undefined) write()
      // what is never written down can't be taken back from the list of changes either
      if (place() === undefined) return
      refusedAt = undefined
      isRead = false
      formsInHand.add(key)
      formsBeingSaved.set(key, () => {
        isHandedOver = true
        removeText(key)
        saveAnew(key)
      })
    },
    // the change is made in the same turn
    { flush: 'sync' },
  )
  async function takeUp(where: string): Promise<void> {
    const isAlive = await aliveTabs()
    if (place() !== where || typed() !== undefined) return
    // looked for and taken in one turn: another form of the same kind may be opening beside this one
    const left = leftAt(where, isAlive)
    if (!left) return
    // under its own name: there is no moment at which the device has it twice, or not at all
    key = left[0]
    keepText(key, encode({ ...left[1], tab: thisTab }))
    if (isRefusedOf(key)) {
      formsInHand.add(key)
      refusedAt = where
      isRead = true
    }
    await goOn(left[1].typed as T)
  }
  watch(
    place,
    async where => {
      // it was closed, and what stood in it was thrown away
      if (where === undefined) return void write()
      await lastingTexts()
      if (!begunAt(where).length) return
      looks?.(true)
      await takeUp(where).finally(() => looks?.(false))
    },
    { immediate: true },
  )

  // the last moment of which a phone tells
  const hidden = () => void (document.hidden && timer !== undefined && write())
  document.addEventListener('visibilitychange', hidden)
  onScopeDispose(() => {
    document.removeEventListener('visibilitychange', hidden)
    formsBeingSaved.delete(key)
    // whoever signs out didn't close the form: any page may go on with it when he comes back
    if (signingOut()) {
      write('')
      return void formsInHand.delete(key)
    }
    letGoOf(key, isRead)
    clearTimeout(timer)
    removeText(key)
  })
  return write
}
