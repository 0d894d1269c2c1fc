import { shallowReactive, shallowRef } from '@vue/reactivity'
import type { AnyField } from '../../schema/schema.ts'
import { randomId } from '../../documents/ids.ts'
import { decode, encode } from '../wire.ts'
import { keepText, lastingKeys, lastingText, lastingTexts, removeText } from './lasting.ts'
import { aliveTabs, tellAlive, thisTab } from './tabs.ts'
import { buildsOn, countWorks, joined, savesBelow } from './works.ts'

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
  /** The saves of the same records that it was made on, which have to be answered first. */
  after?: readonly string[] | undefined
  /** Ids of the records that it makes or changes, as far as the page could try it. */
  written?: readonly string[] | undefined
  /** What was typed after it had set out, and is to hold in the end. */
  corrected?: unknown[] | undefined
  /** Of that, what is still to be sent once the first is stored; the whole would undo what was saved since. */
  rest?: object | undefined
  /** It was taken back after it had set out; the server is still to say whether it stands. */
  isTakenBack?: boolean | undefined
  /** Keys of the forms that it was saved from; it takes the place of what the device had kept of them. */
  forms?: string[] | undefined
  /** Address of the page on which one of these forms is still open. */
  openAt?: string | undefined
  /** Key of the reason why the server would not take it. What was typed waits here for somebody to mend it. */
  refused?: string
  /** What others have written in the same fields meanwhile, if it was refused for that. */
  others?: Readonly<Record<string, unknown>> | undefined
  /** These fields by their names, with what both have told there. */
  contested?: string | undefined
  /** What it was written for is gone, and the way to its form with that. */
  isStranded?: boolean | undefined
}

const PREFIX = 'orvana.change.'
/** Why what was typed while a change was on its way has to be looked at; the change itself stands. */
export const CORRECTED = 'shell.connection.corrected'

let person: string | undefined
const address = () => location.pathname + location.search
const allRefused = shallowRef<readonly KeptChange[]>([])
const elsewhere = shallowRef<readonly KeptChange[]>([])
/** What this person's other tabs have in hand and the server has not confirmed; also that of one that has just ended. */
export const changesElsewhere = (): readonly KeptChange[] => elsewhere.value
/** Keys of forms that still show what was saved from them, and write it down again if it is refused. */
export const formsInHand = shallowReactive(new Set<string>())
const isInHand = ({ forms, tab }: KeptChange) =>
  !!forms && (tab !== thisTab || forms.some(form => formsInHand.has(form)))
/**
 * Changes that somebody has to look at, the oldest first. What a form still has is mended there, maybe in another tab; what
 * builds on a refused one comes after that.
 */
export const refusedChanges = (): readonly KeptChange[] =>
  allRefused.value.filter(change => !isInHand(change) && !followsRefused(change))
/** Whether a change goes on with a record that was refused itself: it may be stored once that is mended. */
export const followsRefused = (change: Parameters<typeof buildsOn>[0]): boolean =>
  allRefused.value.some(other => buildsOn(change, other))
/** Whether anything was refused, also what a form or another tab says itself. */
export const hasRefused = (): boolean => allRefused.value.length > 0
/** Whether something was refused that was saved from this form. */
export const isRefusedOf = (form: string): boolean => allRefused.value.some(({ forms }) => forms?.includes(form))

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
const waits = ({ refused, isTakenBack }: KeptChange) => !refused && !isTakenBack
const own = () => stored().filter(change => change.person === person)
function lookAgain(): void {
  const changes = own()
  const mended = new Set(changes.map(({ mends }) => mends))
  allRefused.value = changes.filter(({ refused, seed }) => refused && !mended.has(seed))
  elsewhere.value = changes.filter(change => change.tab !== thisTab && waits(change))
  awaited.forEach(look => look())
}

/** Each looks whether a change has been answered that others were made on. */
const awaited = new Set<() => void>()
/** Ends once the server has answered this change, whichever page had sent it. Gives it if it was refused. */
export async function refusalOf(seed: string): Promise<KeptChange | undefined> {
  const now = () => stored().find(change => change.seed === seed)
  await new Promise<void>(answered => {
    const look = () => {
      const change = now()
      if (change && !change.refused) return
      awaited.delete(look)
      answered()
    }
    awaited.add(look)
    look()
  })
  // by now it also has what others have written meanwhile
  const change = now()
  return change?.refused === CORRECTED ? undefined : change
}
/** The saves that have to be answered before this change is sent, if there are any. */
export function savedBelow(change: Parameters<typeof savesBelow>[0]): string[] | undefined {
  const below = savesBelow(change, own().filter(waits))
  return below.length ? below.map(({ seed }) => seed) : undefined
}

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
  {
    seed,
    method,
    params,
    mends,
    written,
    after,
    isOut,
  }: Pick<KeptChange, 'seed' | 'method' | 'params' | 'mends' | 'written' | 'after' | 'isOut'>,
  args: readonly AnyField[],
): boolean {
  if (!person || args.some(holdsSecret)) return false
  // the clock of a phone may be set back, and what builds on another change still has to follow it
  const at = Math.max(Date.now(), 1 + (stored().at(-1)?.at ?? 0))
  const forms = formsBeingSaved.size ? [...formsBeingSaved.keys()] : undefined
  const openAt = forms && address()
  const change: KeptChange = {
    seed,
    method,
    params,
    mends,
    written,
    after,
    person,
    at,
    tab: thisTab,
    isOut,
    forms,
    openAt,
  }
  if (!keepText(PREFIX + seed, encode(change))) return false
  formsBeingSaved.forEach((handOver, form) => {
    handOver()
    // what is saved in several steps sets out at once
    queueMicrotask(() => formsBeingSaved.delete(form))
  })
  if (mends) lookAgain()
  return true
}

/** What was refused of a form is dropped where the form has it written down again; else the list of changes shows it. */
function handBack(form: string, isWritten: boolean): void {
  for (const { seed, forms } of allRefused.value)
    if (!forms?.includes(form)) continue
    else if (isWritten) dropChange(seed)
    else changeKept(seed, { forms: undefined })
}

/** From now on the form doesn't stand for what was saved from it; `isWritten` also where that was thrown away. */
export function letGoOf(form: string, isWritten: boolean): void {
  if (!formsInHand.delete(form)) return
  handBack(form, isWritten)
  for (const { seed, forms, openAt } of own())
    if (openAt && forms?.includes(form)) changeKept(seed, { openAt: undefined })
}

/** The form has all that was typed. Where nobody may find the form again, the list has it too as soon as the page ends. */
export function writtenDown(form: string): void {
  if (!allRefused.value.some(({ forms, isStranded }) => isStranded && forms?.includes(form))) letGoOf(form, true)
}

/** As soon as the device has the next attempt, nobody needs the one that was refused. */
export function saveAnew(form: string): void {
  if (formsInHand.has(form)) handBack(form, true)
  formsInHand.add(form)
}

const refusals = new WeakMap<object, string>()
/** Links what the caller is told to the change that waits for somebody to mend it. */
export const noteRefusal = (failure: object, seed: string): void => void refusals.set(failure, seed)
/** Somebody was asked about it, and his answer takes its place. */
export function settleRefusal(failure: object): void {
  const seed = refusals.get(failure)
  if (seed) settleChange(seed)
}
/** The form says itself why this was refused, beside what was typed; until it lets go, the list of changes doesn't. */
export function takeInHand(failure: object, form: string): void {
  const seed = refusals.get(failure)
  if (!allRefused.value.some(change => change.seed === seed && !change.forms)) return
  formsInHand.add(form)
  changeKept(seed!, { forms: [form] })
}

/** For a small window, of whose text the device has nothing until it is saved. */
export function keepInHand() {
  let form = randomId()
  return {
    save<T>(start: () => T): T {
      formsInHand.add(form)
      formsBeingSaved.set(form, () => saveAnew(form))
      try {
        return start()
      } finally {
        formsBeingSaved.delete(form)
      }
    },
    /** `isDone`: it is stored, or was thrown away; else what is refused of it waits in the list of changes. */
    close(isDone: boolean): void {
      letGoOf(form, isDone)
      form = randomId()
    },
  }
}

export function dropChange(seed: string): void {
  removeText(PREFIX + seed)
  lookAgain()
}

/** Done with for good, and so is what it was to mend. */
export function settleChange(seed: string): void {
  const { mends, forms } = own().find(each => each.seed === seed) ?? {}
  forms?.forEach(removeText)
  dropChange(seed)
  if (mends) settleChange(mends)
}

/** False if the device has nothing of it, or no room. */
export function changeKept(seed: string, said: Partial<KeptChange>): boolean {
  const change = own().find(each => each.seed === seed)
  if (!change || !keepText(PREFIX + seed, encode({ ...change, ...said }))) return false
  lookAgain()
  return true
}

/** False if there is nothing to be mended: nobody has typed it, or the device has nothing of it. */
export function keepRefused(seed: string, reason: string, isMissed: boolean, isStranded = false): boolean {
  const { forms, params, corrected, mends } = own().find(each => each.seed === seed) ?? {}
  if (!isMissed && !forms) return false
  const isInForm = !!forms?.some(form => formsInHand.has(form))
  const isKept = changeKept(seed, {
    params: corrected ?? params!,
    corrected: undefined,
    rest: undefined,
    refused: reason,
    isStranded,
    forms: isInForm ? forms : undefined,
  })
  if (isKept && !isInForm && mends) settleChange(mends)
  return isKept
}

/** The later of two refused changes takes in the earlier one. False if they can't be one, or the device has no room for that. */
function takeIn(first: KeptChange, last: KeptChange): boolean {
  const whole = joined(first, last)
  if (!whole || !changeKept(last.seed, whole)) return false
  settleChange(first.seed)
  return true
}

/** Whoever has corrected a work before it was sent is asked about it once. What a form still has is asked there. */
export function joinRefused(seed: string): void {
  const last = allRefused.value.find(change => change.seed === seed && !change.forms)
  // the one that another tab refused last may be older
  if (last) allRefused.value.some(first => first.at < last.at && !first.forms && takeIn(first, last))
}

/** A refused change, and the earlier one on which it was made, if that was refused too and both can be one. */
function withEarlier(failure: object): { first: KeptChange; last: KeptChange } | undefined {
  const last = allRefused.value.find(({ seed }) => seed === refusals.get(failure))
  const first = allRefused.value.find(({ seed, forms }) => !forms && last?.after?.includes(seed))
  return first && last && joined(first, last) ? { first, last } : undefined
}

/**
 * The form of this refused change shows an earlier one as stored, which was refused too: both are one from now on. Gives what
 * the earlier one had sent; nothing where there is none.
 */
export function mergeEarlierIntoForm(failure: object): object | undefined {
  const { first, last } = withEarlier(failure) ?? {}
  return first && last && takeIn(first, last) ? (first.params[0] as object) : undefined
}

/** Only finds the earlier one, for a window that saves something else: it stays among the refused changes until it is settled. */
export function earlierRefused(failure: object): { sent: object; settle(): void } | undefined {
  const first = withEarlier(failure)?.first
  return first && { sent: first.params[0] as object, settle: () => settleChange(first.seed) }
}

export function startKeeping(): void {
  tellAlive()
  void lastingTexts()
  addEventListener('storage', ({ key }) => key?.startsWith(PREFIX) && lookAgain())
}

/** The address of this page, if it began in place of one that had ended with a saved form still open. */
let savedAt: string | undefined
/** Whether a form was saved here before the page ended: whoever found it blank would take that for lost. It is said once. */
export function wasSavedHere(): boolean {
  const isHere = savedAt === address()
  savedAt = undefined
  return isHere
}

/** What ended pages have left of this person, to be sent by this one. Tabs that are open see to their own. */
export async function takeOver(who: string | undefined): Promise<KeptChange[]> {
  const isBeginning = person !== who
  person = who
  await lastingTexts()
  lookAgain()
  const isAlive = await aliveTabs()
  const left = own().filter(({ tab }) => tab !== thisTab && !isAlive(tab))
  if (isBeginning) savedAt = left.find(({ refused, openAt }) => !refused && openAt === address())?.openAt
  for (const change of left) {
    if (!change.refused) change.forms?.forEach(removeText)
    keepText(PREFIX + change.seed, encode({ ...change, tab: thisTab, openAt: undefined }))
  }
  if (left.length) lookAgain()
  return left.filter(change => !change.refused)
}

/** How many works wait on this device for the person of this id to have a signal. */
export const waitingFor = (who: string | null): number =>
  countWorks(stored().filter(change => change.person === who && waits(change)))

/** How many works wait for somebody else to sign in here again. */
export const othersChanges = (): number =>
  countWorks(stored().filter(change => change.person !== person && !change.isTakenBack))
