import { computed, effect, pauseTracking, resetTracking, shallowReactive } from '@vue/reactivity'
import { areas } from '../../areas/browser/area.ts'
import { type Tried, tryOut } from '../../documents/browser/mirror.ts'
import { idTime, inPlaceOf, randomId, seededIds } from '../../documents/ids.ts'
import { filesUnderWay } from '../../files/browser/underWay.ts'
import { type AnyMethod, methods, perform, setRoad } from '../../methods/method.ts'
import { type ChangedMeanwhile, withNews } from '../../conflicts/unchanged.ts'
import { Failure } from '../../methods/failure.ts'
import type { Caller } from '../../rights/caller.ts'
import { t } from '../../texts/texts.ts'
import { KEPT } from '../wire.ts'
import {
  changeKept,
  changesElsewhere,
  CORRECTED,
  dropChange,
  followsRefused,
  joinRefused,
  keepChange,
  keepRefused,
  type KeptChange,
  noteRefusal,
  refusalOf,
  savedBelow,
  settleChange,
  startKeeping,
} from './kept.ts'
import { callServer, connected, disconnect, takeBackCall } from './link.ts'
import { tellOutcome, tellSuccess } from './outcome.ts'
import { isSilent } from './pulse.ts'
import { begunWork, revocable } from './revocable.ts'
import { refusedWith } from './works.ts'

/** Set while a method is tried on the mirror, ahead of the server's answer. */
let trying: Pick<Caller, 'newId'> | undefined
export const trial = () => trying

/** What the body writes is seen at once. Its failure means nothing: only the server's answer counts. */
function tried(method: AnyMethod, args: unknown[], seed: string): Tried | undefined {
  const outer = trying
  trying = { newId: seededIds(seed) }
  try {
    return tryOut(() => perform(method, args))
  } catch {
    // the server knows more, and may well carry it out
    return undefined
  } finally {
    trying = outer
  }
}

const cancels = new WeakMap<Promise<unknown>, () => void>()
/** A change as its list names and opens it. */
export type Change = Pick<
  KeptChange,
  | 'seed'
  | 'method'
  | 'params'
  | 'written'
  | 'refused'
  | 'others'
  | 'contested'
  | 'mends'
  | 'after'
  | 'corrected'
  | 'rest'
> & {
  isKept?: boolean
  isTakenBack?: boolean
  /** Somebody may still be looking at the list in which it had waited. */
  isStored?: boolean
}
/** Calls whose changes the page shows already, though the server has not confirmed them. */
const changes = shallowReactive(new Map<Promise<unknown>, Change>())

/** The changes of this page that still wait for the server; reactive. */
export const ownChanges = (): Change[] => [...changes.values()]
/** With those that this person has made in other tabs, which see to them; reactive. */
export const waitingChanges = (): Change[] => [
  ...changesElsewhere().map(change => ({ ...change, isKept: true })),
  ...ownChanges(),
]
/** That which `method.call(…)` has made, as long as it waits. */
export const changeOf = (work: Promise<unknown>): Change | undefined => changes.get(work)
/** Of the records that a method is given. */
export const idsIn = (given: unknown): unknown[] => {
  const { _id, id, ids } = (given ?? {}) as Record<string, unknown>
  return [_id, id, ids].flat().filter(each => each !== undefined)
}
const waitingRecords = computed(
  () =>
    new Set(
      connected() ? [] : waitingChanges().flatMap(({ params, written }) => [...idsIn(params[0]), ...(written ?? [])]),
    ),
)
/** Whether a change of this record waits for a signal; reactive. */
export const waitsForSignal = (id: unknown): boolean => id !== undefined && waitingRecords.value.has(id)
export const cancelChange = ({ seed }: Change): void =>
  changes.forEach((change, work) => change.seed === seed && cancel(work))

/** Of which the page has said that they wait: it also says how they ended, for their forms may be closed by then. */
const announced = new Set<Promise<unknown>>()
export const announce = (): void => changes.forEach((_, work) => announced.add(work))

/** Somebody is mending this one, which the server had refused. */
let reopened: Change | undefined
export const mendedSeed = () => reopened?.seed
/** Key of the reason why that was refused. */
export const mendedReason = () => reopened?.refused
/** `open` ends when the form is closed. What was saved in it takes the place of what was refused. */
export async function reopen(change: Change, open: () => Promise<unknown>): Promise<void> {
  reopened = change
  try {
    await open()
  } finally {
    reopened = undefined
  }
}

const ofRecord = ({ params }: Change) => (params[0] ?? {}) as { _id?: string; before?: object }
/** Somebody has to look at it before it is sent: it was meant for what the server would make of the first. */
function keepCorrection({ seed, method, corrected, rest }: Change, result: unknown): boolean {
  // a former program has kept no more than the whole
  const edits = (rest ?? corrected?.[0]) as { before?: object } | undefined
  if (!edits) return false
  const { _id } = (result ?? {}) as { _id?: string }
  // whoever has opened the record since and written in the same place has the last word there
  const later = waitingChanges().filter(each => each.method === method && _id && ofRecord(each)._id === _id)
  const isOpen = ([field]: [string, unknown]) => !later.some(each => field in ofRecord(each))
  const { before, ...values } = edits
  const open = Object.fromEntries(Object.entries(values).filter(isOpen))
  if (!Object.keys(open).some(field => field !== '_id')) return false
  const stood = before && { before: Object.fromEntries(Object.entries(before).filter(isOpen)) }
  return changeKept(seed, {
    params: [{ ...open, ...stood, ...(_id && { _id }) }],
    corrected: undefined,
    rest: undefined,
    refused: CORRECTED,
  })
}

/** What is taken back stays on the device until the server has said whether it came too late. */
const forget = ({ seed, isTakenBack }: Change): void => void (isTakenBack || dropChange(seed))

function wasCarriedOut(change: Change, result: unknown, wasAnnounced: boolean): void {
  change.isStored = true
  if (keepCorrection(change, result)) return
  forget(change)
  if (change.mends) {
    settleChange(change.mends)
    // what is saved from the same form now is another change
    if (reopened?.seed === change.mends) reopened = undefined
  }
  if (wasAnnounced && !announced.size) tellSuccess(t('shell.connection.sent'))
}

function wasRefused(change: Change, failure: Failure, wasAnnounced: boolean): void {
  const reason = failure.reason || 'common.serverError'
  // its form may be gone, so what was typed waits in the list of changes until a form has written it down again
  const isStranded = failure.error === 404 && !areas.some(({ changes }) => changes?.[change.method]?.open)
  const { now: others, what: contested } = (failure.details ?? {}) as Partial<ChangedMeanwhile & { what: string }>
  const why = !others && followsRefused(change) ? 'shell.connection.followed' : reason
  if (keepRefused(change.seed, why, wasAnnounced, isStranded)) {
    if (others) changeKept(change.seed, { others, contested })
    joinRefused(change.seed)
    return noteRefusal(failure, change.seed)
  }
  forget(change)
  if (wasAnnounced) tellOutcome(t('shell.connection.refused', { reason: t(reason) }))
}

type Watcher = (change: Change, result: unknown) => unknown
let watcher: Watcher | undefined
/** Told what the server has made of each change. */
export const watchStored = (told: Watcher): void => void (watcher = told)

let leaving = false
/** For good: the program itself leaves the page, and nobody is asked about what still waits. */
export function letGo(): void {
  leaving = true
  disconnect()
}

/** What waits and could not be kept on the device is lost with the page. */
function askBeforeLeaving(event: BeforeUnloadEvent): void {
  const isLost = filesUnderWay().length > 0 || [...changes.values()].some(({ isKept }) => !isKept)
  if (!leaving && isLost) event.preventDefault()
}

/**
 * Takes a call back: what `method.call(…)` gave fails at once. If the server had carried it out by then, the frame says so
 * as soon as that is known.
 */
export const cancel = (work: Promise<unknown>): void => cancels.get(work)?.()

const corrections = new WeakMap<Promise<unknown>, (record: object, rest: object | undefined) => boolean>()
/**
 * What is typed while a record waits to be saved is to go with it, also if the page ends first. True if it is sent like
 * this; else it is up to the caller to send the `rest` once he has the answer, and to a later page to ask what is to become
 * of it: that holds only what differs from what has set out, with what stood there `before`.
 */
export const correct = (work: Promise<unknown>, record: object, rest: object | undefined): boolean =>
  corrections.get(work)?.(record, rest) ?? false

const mendedBy = (method: AnyMethod) => (reopened?.method === method.name ? reopened : undefined)
/** What the page shows of a call ahead of the server's answer. */
function attemptOf(method: AnyMethod, seed: string) {
  let trace: Tried | undefined
  const drop = () => trace?.drop()
  function show(args: unknown[]): Tried | undefined {
    drop()
    return (trace = method.run && tried(method, args, seed))
  }
  return { show, drop }
}

function seedOf(method: AnyMethod, mended: Change | undefined): string {
  // a body that waits may have stored a part before it failed, and a correction builds on what is stored
  const isAnew = mended && method.run && mended.refused !== CORRECTED
  return isAnew ? inPlaceOf(mended.seed) : randomId()
}

/** A call that only asks leaves nothing to be kept. Of what the server alone can do the form says that it is to be stored. */
const changesSomething = (method: AnyMethod, trace: Tried | undefined): boolean =>
  method.run ? !trace || trace.written.length > 0 : !method.byReader && !!begunWork()

/** Why a change can't stand, once the saves that it was made on are answered; nothing if it can. */
async function refusedBelow(change: Change, saves: readonly string[]): Promise<Failure | undefined> {
  const refused = await Promise.all(saves.map(refusalOf))
  return refused.map(first => first && refusedWith(change, first)).find(failure => !!failure)
}

/** A call is tried here and made there; the trial's traces go once the server's own have arrived. */
function made(method: AnyMethod, args: unknown[], kept?: KeptChange, mended?: Change): Promise<unknown> {
  const seed = kept?.seed ?? seedOf(method, mended)
  const attempt = attemptOf(method, seed)
  const trace = attempt.show(args)
  const isChange = !!kept || changesSomething(method, trace)
  const change: Change = shallowReactive({
    seed,
    method: method.name,
    params: args,
    mends: kept?.mends ?? mended?.seed,
    corrected: kept?.corrected,
    rest: kept?.rest,
    written: trace?.written ?? kept?.written,
  })
  if (isChange) change.after = kept ? kept.after : savedBelow(change)
  let isOut = kept?.isOut ?? (connected() && !change.after)
  change.isKept = isChange && (!!kept || keepChange({ ...change, isOut }, method.args))
  const answer = callServer(method.name, args, seed, {
    isKept: change.isKept,
    // the server is asked about an earlier answer only if there may be one: it doesn't keep them for ever
    again: !!kept && (!!kept.isOut || Date.now() - idTime(seed).getTime() > KEPT),
    // else it would be written into what a colleague has made of the record
    after: change.after && refusedBelow(change, change.after),
    setsOut() {
      if (change.isKept && !isOut) isOut = changeKept(seed, { isOut: true })
    },
  })
  const work = answer.result.finally(() => {
    attempt.drop()
    changes.delete(work)
  })

  function takeBack(): void {
    const told = answer.cancel()
    // a page that ends first leaves the question to the next one
    change.isTakenBack = !!told && changeKept(seed, { isTakenBack: true })
    void told?.then(() => dropChange(seed))
  }
  function sendInstead(record: object, rest: object | undefined): boolean {
    if (!change.isKept) return false
    const now = [record]
    if (!answer.correct(now)) {
      changeKept(seed, { corrected: rest && now, rest })
      return false
    }
    change.params = now
    changeKept(seed, { params: now })
    attempt.show(now)
    return true
  }
  cancels.set(work, takeBack)
  corrections.set(work, sendInstead)
  begunWork()?.calls.push(takeBack)
  if (isChange) follow(work, change)
  return work
}

/** Shown among the changes that wait until the server has answered. */
function follow(work: Promise<unknown>, change: Change): void {
  changes.set(work, change)
  work.then(
    result => {
      watcher?.(change, result)
      wasCarriedOut(change, result, announced.delete(work))
    },
    (failure: Failure) => {
      const wasAnnounced = announced.delete(work)
      if (failure.error === 'link.cancelled') forget(change)
      else wasRefused(change, failure, wasAnnounced)
    },
  )
}

/** A page that hasn't loaded the method's area sends it all the same. */
const methodOf = (name: string): AnyMethod => methods.get(name) ?? ({ name, args: [] } as unknown as AnyMethod)

async function goOnFrom({ method }: KeptChange, result: unknown): Promise<void> {
  const next = areas.map(({ changes }) => changes?.[method]?.sent).find(sent => !!sent)
  await (await next?.())?.default(result as never)
}

/** What an ended page had left unsent goes out ahead of all that is done now; so does what somebody tries once more. */
export function sendAgain(left: readonly KeptChange[]): void {
  for (const change of left) {
    if (change.isTakenBack) {
      void takeBackCall(change.seed, change.params).then(() => dropChange(change.seed))
      continue
    }
    const work = made(methodOf(change.method), change.params, change)
    announced.add(work)
    work.then(
      result => goOnFrom(change, result).catch(console.error),
      () => undefined,
    )
  }
}

/** What the server refused may be right by now. Who has read what others wrote in the same fields wants his own there. */
export function tryAgain(change: Change): void {
  const { before } = ofRecord(change)
  const [typed, ...more] = change.params
  const known = Object.entries(change.others ?? {}).reduce((all, [path, now]) => withNews(all, path, now), before ?? {})
  const params = before && change.others ? [{ ...(typed as object), before: known }, ...more] : change.params
  const [work] = revocable(() => made(methodOf(change.method), params, undefined, change))
  announced.add(work)
}

async function within(method: AnyMethod, args: unknown[]): Promise<unknown> {
  return method.run && perform(method, args)
}

export function openRoad(): void {
  addEventListener('beforeunload', askBeforeLeaving)
  startKeeping()
  effect(() => void (isSilent() && announce()))
  setRoad((method, args) => {
    if (trying) return within(method, args)
    if (begunWork()?.isRevoked) return Promise.reject(new Failure('link.cancelled', 'shell.connection.notSent'))
    // whoever asks anew when his question changes doesn't mean what the method reads
    pauseTracking()
    try {
      return made(method, args, undefined, mendedBy(method))
    } finally {
      resetTracking()
    }
  })
}
