import { Failure } from '../../methods/failure.ts'
import { encode, type ToBrowser, type WireError } from '../wire.ts'

/** A call that was under way when the link was lost so many times is given up. */
const MOST_LOSSES = 3

interface Call {
  text: string
  /** Names it for good, so that it can be sent again; what has no seed is sent once. */
  seed: string | undefined
  isOut: boolean
  losses: number
  done(result: unknown): void
  failed(failure: Failure): void
}

export interface Answer {
  result: Promise<unknown>
  /** A call that waits for the link is not sent any more; nobody waits for the answer to one that is out. */
  cancel(): void
}

let counter = 0
const calls = new Map<string, Call>()

export const failureOf = ({ error, reason, details }: WireError): Failure => new Failure(error, reason, details)

type Post = (text: string) => void

/** `post` is there when the call may go out at once. */
export function addCall(
  { method, params, seed }: { method: string; params: unknown[]; seed: string | undefined },
  post: Post | undefined,
): Answer {
  const id = String(++counter)
  // written down now: what the caller does to his values afterwards is not a part of it
  const text = encode({ msg: 'method', method, params, id, ...(seed && { randomSeed: seed }) })
  const result = new Promise<unknown>((done, failed) => {
    const call: Call = { text, seed, isOut: false, losses: 0, done, failed }
    calls.set(id, call)
    if (post) send(call, post)
  })
  return {
    result,
    cancel() {
      const call = calls.get(id)
      calls.delete(id)
      call?.failed(new Failure('link.cancelled', 'common.connectionLost'))
    },
  }
}

function send(call: Call, post: Post): void {
  call.isOut = true
  post(call.losses ? `${call.text.slice(0, -1)},"again":true}` : call.text)
}

/** The link is gone, and nobody knows which of the calls on their way have been carried out. */
export function loseCalls(): void {
  for (const [id, call] of calls) {
    if (!call.isOut) continue
    call.isOut = false
    if (call.seed && ++call.losses < MOST_LOSSES) continue
    calls.delete(id)
    call.failed(new Failure('link.lost', 'common.connectionLost'))
  }
}

/** What waits goes out in the order in which it was asked. */
export function sendCalls(post: Post): void {
  for (const call of calls.values()) if (!call.isOut) send(call, post)
}

/** Of somebody who has left: nothing of it is sent, and there is nobody to be told. */
export const forgetCalls = (): void => calls.clear()

export function settleCall({ id, result, error }: Extract<ToBrowser, { msg: 'result' }>): void {
  const call = calls.get(id)
  calls.delete(id)
  if (error) call?.failed(failureOf(error))
  else call?.done(result)
}
