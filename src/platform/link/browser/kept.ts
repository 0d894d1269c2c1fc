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
  /** Key of the reason why the server would not take it. What was typed waits here for somebody to mend it. */
  refused?: string
}

const PREFIX = 'orvana.change.'
const tab = Math.random().toString(36).slice(2)
const lockOf = (name: string) => `orvana.tab.${name}`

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
/** Written before this returns: a phone ends a page at any moment, without asking it. */
export function keepChange(seed: string, method: string, params: unknown[], args: readonly AnyField[]): boolean {
  if (!person || args.some(holdsSecret)) return false
  last = Math.max(Date.now(), last + 1)
  const change: KeptChange = { seed, method, params, person, at: last, tab }
  try {
    localStorage.setItem(PREFIX + seed, encode(change))
    return true
  } catch {
    // the device is full
    return false
  }
}

export function dropChange(seed: string): void {
  localStorage.removeItem(PREFIX + seed)
  lookAgain()
}

/** False if the device has nothing of it. */
export function keepRefused(seed: string, reason: string): boolean {
  const change = own().find(each => each.seed === seed)
  if (!change) return false
  localStorage.setItem(PREFIX + seed, encode({ ...change, refused: reason }))
  lookAgain()
  return true
}

/** What an ended page has left of this person, to be sent by this one. Other tabs see to their own. */
export async function takeOver(who: string | undefined): Promise<KeptChange[]> {
  person = who
  lookAgain()
  if (!who) return []
  // told by the browser itself once a tab is gone; without it a change may go out twice, which the server knows
  const locks = navigator.locks as LockManager | undefined
  void locks?.request(lockOf(tab), () => new Promise(() => {}))
  const held = new Set((await locks?.query())?.held?.map(({ name }) => name))
  const left = own().filter(change => !change.refused && change.tab !== tab && !held.has(lockOf(change.tab)))
  for (const change of left) localStorage.setItem(PREFIX + change.seed, encode({ ...change, tab }))
  return left
}

/** How many changes wait for somebody else to sign in here again. */
export const othersChanges = (): number => stored().filter(change => change.person !== person).length
