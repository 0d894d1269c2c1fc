import { idTime } from '../../documents/ids.ts'
import { Failure } from '../../methods/failure.ts'
import { t } from '../../texts/texts.ts'
import { type CancelMessage, decode, encode, type MethodMessage, type ToBrowser, type WireError } from '../wire.ts'
import { forgetStored, tellOutcome, tellStored } from './outcome.ts'
import { expectPong } from './pulse.ts'

/**
 * A call that was under way when the link was lost so many times is given up, unless the device keeps it: it may be what
 * ends the link. A bad line takes several with it, and what a page asks once would be missing there for good.
 */
const MOST_LOSSES = 10

/** Names the pings that follow work on its way: their answers tell that the server has it. */
export const SENT = 'sent'

interface Call {
  text: string
  /** Names it for good, so that it can be sent again; what has no seed is sent once. */
  seed: string | undefined
  isOut: boolean
  /** It goes on with what still has to be answered. */
  isHeld: boolean
  losses: number
  isKept: boolean
  setsOut: (() => void) | undefined
  done(result: unknown): void
  failed(failure: Failure): void
}

export interface Sending {
  /** The device keeps it until it is answered. */
  isKept: boolean
  /** An earlier page may have sent it. */
  again: boolean
  /** It is sent once this has ended, or fails with what this gives. */
  after: Promise<Failure | undefined> | undefined
  /** Told ahead of each time that it is sent. */
  setsOut(): void
}

export type Answered = Pick<Extract<ToBrowser, { msg: 'result' }>, 'result' | 'error'>

export interface Answer {
  result: Promise<unknown>
  /**
   * A call that waits for the link is not sent any more. One that is out may be carried out already, which is then told:
   * what is given back ends with that.
   */
  cancel(): Promise<boolean> | undefined
  /** False once it has set out: nobody knows then which of the two the server has carried out. */
  correct(params: unknown[]): boolean
}

let counter = 0
const calls = new Map<string, Call>()

export const failureOf = ({ error, reason, details }: WireError): Failure => new Failure(error, reason, details)

type Post = (text: string) => void
/** Gives the way to the server when a call may go out at once. */
type Road = () => Post | undefined

function add(
  message: MethodMessage | CancelMessage,
  road: Road,
  { isKept = false, again = false, after, setsOut }: Partial<Sending> = {},
): { id: string; call: Call; result: Promise<unknown> } {
  // written down now: what the caller does to his values afterwards is not a part of it
  const text = encode(message)
  const { id, randomSeed } = message
  let call!: Call
  const result = new Promise<unknown>((done, failed) => {
    call = {
      text,
      seed: randomSeed as string | undefined,
      isOut: false,
      isHeld: !!after,
      losses: again ? 1 : 0,
      isKept,
      setsOut,
      done,
      failed,
    }
  })
  calls.set(id, call)
  const setOut = () => {
    const post = road()
    if (post) send(call, post)
  }
  if (after) {
    void after.then(failure => {
      call.isHeld = false
      // somebody may have taken it back
      if (!calls.has(id)) return
      if (!failure) return setOut()
      calls.delete(id)
      call.failed(failure)
    })
  } else setOut()
  return { id, call, result }
}

const newId = () => String(++counter)

const fates = new WeakMap<object, Promise<boolean>>()
/** Whether the work that was called off stands all the same: the server says so as soon as it can be asked. */
export const standsAfterAll = async (failure: unknown): Promise<boolean> =>
  (await fates.get(failure as object)) ?? false

export function addCall(
  {
    method,
    params,
    seed,
    ...sending
  }: { method: string; params: unknown[]; seed: string | undefined } & Partial<Sending>,
  road: Road,
): Answer {
  const message: MethodMessage = { msg: 'method', method, params, id: newId(), ...(seed && { randomSeed: seed }) }
  const { id, call, result } = add(message, road, sending)
  return {
    result,
    correct(params) {
      if (!calls.has(id) || call.isOut || call.losses) return false
      call.text = encode({ ...message, params })
      return true
    },
    cancel() {
      if (!calls.delete(id)) return undefined
      forgetStored()
      const mayBeThere = seed && (call.isOut || call.losses)
      const failure = new Failure(
        'link.cancelled',
        mayBeThere ? 'shell.connection.cancelling' : 'shell.connection.notSent',
      )
      call.failed(failure)
      if (!mayBeThere) return undefined
      const told = takeBack(seed, params, road)
      fates.set(failure, told)
      return told
    },
  }
}

/** By the name of its record, where it has one, and by the time at which it was made. */
function nameOf(params: readonly unknown[], seed: string): string {
  const name = params
    .map(param => (param as { name?: unknown } | null | undefined)?.name)
    .find(name => name && typeof name === 'string')
  const time = idTime(seed).toLocaleTimeString('cs-CZ', {
    hour: 'numeric',
    minute: '2-digit',
    timeZone: 'Europe/Prague',
  })
  return name ? `${name as string} (${time})` : time
}

/** The server drops what it has not begun; whoever took back the rest learns that it stands, which is then true. */
export async function takeBack(seed: string, params: readonly unknown[], road: Road): Promise<boolean> {
  try {
    await add({ msg: 'cancel', id: newId(), randomSeed: seed }, road, { isKept: true }).result
    tellStored(nameOf(params, seed))
    return true
  } catch (failure) {
    // any other failure of its own has left nothing either
    if ((failure as Failure).error === 'link.lost') tellOutcome(t('common.connectionLost'))
    return false
  }
}

function send(call: Call, post: Post): void {
  call.isOut = true
  call.setsOut?.()
  post(call.losses ? `${call.text.slice(0, -1)},"again":true}` : call.text)
  if (!call.isKept) return
  post(encode({ msg: 'ping', id: SENT }))
  expectPong()
}

/** The link is gone, and nobody knows which of the calls on their way have been carried out. */
export function loseCalls(): void {
  for (const [id, call] of calls) {
    if (!call.isOut) continue
    call.isOut = false
    if (call.seed && (++call.losses < MOST_LOSSES || call.isKept)) continue
    calls.delete(id)
    call.failed(new Failure('link.lost', 'common.connectionLost'))
  }
}

export const awaitsAnswer = (): boolean => [...calls.values()].some(({ isOut }) => isOut)

/** What waits goes out in the order in which it was asked. */
export function sendCalls(post: Post): void {
  for (const call of calls.values()) if (!call.isOut && !call.isHeld) send(call, post)
}

/** Of somebody who has left: nothing of it is sent, and there is nobody to be told. */
export const forgetCalls = (): void => calls.clear()

/** Questions that can be answered here don't wait for the server, nor for a line on which nothing comes back. */
export function answerCalls(answerTo: (method: string, params: readonly unknown[]) => Answered | undefined): void {
  for (const [id, { text, isKept }] of calls) {
    const { msg, method, params = [] } = decode(text) as MethodMessage
    const known = isKept || msg !== 'method' ? undefined : answerTo(method, params)
    if (known) settleCall({ msg: 'result', id, ...known })
  }
}

export function settleCall({ id, result, error }: Extract<ToBrowser, { msg: 'result' }>): void {
  const call = calls.get(id)
  calls.delete(id)
  if (error) call?.failed(failureOf(error))
  else call?.done(result)
}
