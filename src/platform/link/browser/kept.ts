import { shallowRef } from '@vue/reactivity'
import type { AnyField } from '../../schema/schema.ts'
import { decode, encode } from '../wire.ts'

/** A change that the server has not confirmed, as the device keeps it for whoever made it. */
export interface KeptChange {
  /** Names the call for good, so the server carries it out once however often it comes. */
  seed: string
  method: string
  params: unknown[]
  person: string
  /** Milliseconds; one made after another has more. */
  at: number
  /** The tab that has it in hand. */
  tab: string
  /** The refused change that it takes the place of. */
  mends?: string | undefined
  /** Key of the reason why the server would not take it. What was typed waits here for somebody to mend it. */
  refused?: string
}

const PREFIX = 'orvana.change.'
const tab = Math.random().toString(36).slice(2)
const ALIVE = 'orvana.tab.'
/** A tab in the background says that it is there once a minute at best. */
const SILENCE = 150_000
const beat = () => write(ALIVE + tab, String(Date.now()))

/** The browser itself knows at once which tabs have ended, but tells it neither on insecure pages nor within others' pages. */
async function aliveTabs(): Promise<(name: string) => boolean> {
  const found = await (navigator.locks as LockManager | undefined)?.query().catch(() => undefined)
  if (!found) return name => Date.now() - Number(localStorage.getItem(ALIVE + name)) < SILENCE
  const held = new Set(found.held?.map(({ name }) => name))
  return name => held.has(ALIVE + name)
}

/** False where the device has no room left. */
function write(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text)
    return true
  } catch {
    return false
  }
}

let person: string | undefined
/** Changes that somebody has to look at, the oldest first. */
const refused = shallowRef<readonly KeptChange[]>([])
export const refusedChanges = (): readonly KeptChange[] => refused.value

/** All that the device keeps, whoever made it, in the order in which it was made. */
function stored(): KeptChange[] {
  const keys = Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i)!)
  return keys
    .filter(key => key.startsWith(PREFIX))
    .flatMap(key => {
      try {
        return [decode(localStorage.getItem(key)!) as KeptChange]
      } catch {
        // nobody could read it any more
        localStorage.removeItem(key)
        return []
      }
    })
    .sort((one, other) => one.at - other.at)
}
const own = () => stored().filter(change => change.person === person)
const lookAgain = () => void (refused.value = own().filter(change => change.refused))

/** Passwords don't lie about on a device. */
function holdsSecret(field: AnyField): boolean {
  let found = false
  field.walk(({ rules }) => (found ||= !!rules.secret))
  return found
}

let last = 0
/** Written before this returns: a phone ends a page at any moment, without asking it. False if it could not be. */
export function keepChange(
  { seed, method, params, mends }: Pick<KeptChange, 'seed' | 'method' | 'params' | 'mends'>,
  args: readonly AnyField[],
): boolean {
  if (!person || args.some(holdsSecret)) return false
  last = Math.max(Date.now(), last + 1)
  return write(PREFIX + seed, encode({ seed, method, params, mends, person, at: last, tab } satisfies KeptChange))
}

export function dropChange(seed: string): void {
  localStorage.removeItem(PREFIX + seed)
  lookAgain()
}

/** False if the device has nothing of it. */
export function keepRefused(seed: string, reason: string): boolean {
  const change = own().find(each => each.seed === seed)
  if (!change || !write(PREFIX + seed, encode({ ...change, refused: reason }))) return false
  lookAgain()
  return true
}

export function startKeeping(): void {
  beat()
  setInterval(beat, 20_000)
  const locks = navigator.locks as LockManager | undefined
  locks?.request(ALIVE + tab, () => new Promise(() => {})).catch(() => undefined)
  addEventListener('storage', ({ key }) => key?.startsWith(PREFIX) && lookAgain())
  // whoever loads the page anew finds his work at once
  addEventListener('pagehide', () => localStorage.removeItem(ALIVE + tab))
  addEventListener('pageshow', beat)
}

/** What ended pages have left of this person, to be sent by this one. Tabs that are open see to their own. */
export async function takeOver(who: string | undefined): Promise<KeptChange[]> {
  person = who
  lookAgain()
  const isAlive = await aliveTabs()
  const left = own().filter(change => !change.refused && change.tab !== tab && !isAlive(change.tab))
  for (const change of left) write(PREFIX + change.seed, encode({ ...change, tab }))
  return left
}

/** How many changes wait on this device for the person of this id to have a signal. */
export const waitingFor = (who: string | null): number =>
  stored().filter(change => change.person === who && !change.refused).length

/** How many changes wait for somebody else to sign in here again. */
export const othersChanges = (): number => stored().filter(change => change.person !== person).length
