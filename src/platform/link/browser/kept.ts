import { shallowRef } from '@vue/reactivity'
import type { AnyField } from '../../schema/schema.ts'
import { decode, encode } from '../wire.ts'
import { keepText, lastingKeys, lastingText, lastingTexts, removeText } from './lasting.ts'
import { aliveTabs, tellAlive, thisTab } from './tabs.ts'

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
  /** It has set out at least once, so the server may have it. */
  isOut?: boolean | undefined
  /** The refused change that it takes the place of. */
  mends?: string | undefined
  /** What was typed after it had set out, and is to hold in the end. */
  corrected?: unknown[] | undefined
  /** It was taken back after it had set out; the server is still to say whether it stands. */
  isTakenBack?: boolean | undefined
  /** Texts of begun forms that it takes the place of. */
  forms?: string[] | undefined
  /** Key of the reason why the server would not take it. What was typed waits here for somebody to mend it. */
  refused?: string
}

const PREFIX = 'orvana.change.'

let person: string | undefined
/** Changes that somebody has to look at, the oldest first. */
const refused = shallowRef<readonly KeptChange[]>([])
export const refusedChanges = (): readonly KeptChange[] => refused.value

/** All that the device keeps, whoever made it, in the order in which it was made. */
function stored(): KeptChange[] {
  return lastingKeys(PREFIX)
    .flatMap(key => {
      try {
        return [decode(lastingText(key)!) as KeptChange]
      } catch {
        // nobody could read it any more
        removeText(key)
        return []
      }
    })
    .sort((one, other) => one.at - other.at)
}
const own = () => stored().filter(change => change.person === person)
const lookAgain = () => void (refused.value = own().filter(change => change.refused))

/** Passwords don't lie about on a device. */
export function holdsSecret(field: AnyField): boolean {
  let found = false
  field.walk(({ rules }) => (found ||= !!rules.secret))
  return found
}

/**
 * Keys of what the device keeps of forms that are being saved. A change that is made meanwhile is theirs and names them: so
 * a page that is killed at any moment leaves what was typed in one of the two places, never in both.
 */
export const formsBeingSaved = new Map<string, () => void>()

/** Written before this returns: a phone ends a page at any moment, without asking it. False if it could not be. */
export function keepChange(
  { seed, method, params, mends, isOut }: Pick<KeptChange, 'seed' | 'method' | 'params' | 'mends' | 'isOut'>,
  args: readonly AnyField[],
): boolean {
  if (!person || args.some(holdsSecret)) return false
  // the clock of a phone may be set back, and what builds on another change still has to follow it
  const at = Math.max(Date.now(), 1 + (stored().at(-1)?.at ?? 0))
  const forms = formsBeingSaved.size ? [...formsBeingSaved.keys()] : undefined
  const change: KeptChange = { seed, method, params, mends, person, at, tab: thisTab, isOut, forms }
  if (!keepText(PREFIX + seed, encode(change))) return false
  formsBeingSaved.forEach(handOver => handOver())
  return true
}

/** What was refused is mended in the form that it came of, if that is still open. */
export const mendedIn = (form: string): void =>
  refused.value.filter(({ forms }) => forms?.includes(form)).forEach(({ seed }) => dropChange(seed))

export function dropChange(seed: string): void {
  removeText(PREFIX + seed)
  lookAgain()
}

/** False if the device has nothing of it, or no room. */
export function changeKept(seed: string, said: Partial<KeptChange>): boolean {
  const change = own().find(each => each.seed === seed)
  if (!change || !keepText(PREFIX + seed, encode({ ...change, ...said }))) return false
  lookAgain()
  return true
}

export function startKeeping(): void {
  tellAlive()
  void lastingTexts()
  addEventListener('storage', ({ key }) => key?.startsWith(PREFIX) && lookAgain())
}

/** What ended pages have left of this person, to be sent by this one. Tabs that are open see to their own. */
export async function takeOver(who: string | undefined): Promise<KeptChange[]> {
  person = who
  await lastingTexts()
  lookAgain()
  const isAlive = await aliveTabs()
  const left = own().filter(change => !change.refused && change.tab !== thisTab && !isAlive(change.tab))
  for (const change of left) {
    change.forms?.forEach(removeText)
    keepText(PREFIX + change.seed, encode({ ...change, tab: thisTab }))
  }
  return left
}

const waits = ({ refused, isTakenBack }: KeptChange) => !refused && !isTakenBack

/** How many changes wait on this device for the person of this id to have a signal. */
export const waitingFor = (who: string | null): number =>
  stored().filter(change => change.person === who && waits(change)).length

/** How many changes wait for somebody else to sign in here again. */
export const othersChanges = (): number =>
  stored().filter(change => change.person !== person && !change.isTakenBack).length
