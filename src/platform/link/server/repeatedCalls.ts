import { collection } from '../../documents/collection.ts'
import { idTime } from '../../documents/ids.ts'
import { hasWritten, settled, storedBytes, transact, transactCall } from '../../documents/server/engine.ts'
import { Failure } from '../../methods/failure.ts'
import { date, record, text } from '../../schema/schema.ts'
import { decode, encode, KEPT, type WireError } from '../wire.ts'
import { context, type Context, within } from './context.ts'
import { toWire } from './errors.ts'
import { countGrowth } from './growth.ts'
import { removeInTurns } from './turns.ts'

// A browser that lost its link sends what was not answered again, and can't know whether it had arrived. Calls that did
// something are kept here with their answers, in the same commit, so that nothing is done twice.

const CallsCarriedOut = collection(
  'CallsCarriedOut',
  record({
    /** The user with the random seed of his call. */
    _id: text().optional(),
    at: date(),
    /** Missing while a body that waits is under way, and for good when the server ended meanwhile. */
    answer: text().max(Infinity).optional(),
  }),
  { indexes: ['at'] },
)

export type Answer = { result: unknown } | { error: unknown }

export interface Sent {
  call: string
  again: boolean
}

const unsure = () => new Failure('link.lost', 'common.connectionLost')

/** What an earlier sending of this call was answered. The first one may arrive after the second, so all calls ask. */
export function formerAnswer({ call, again }: Sent): Answer | undefined {
  const known = CallsCarriedOut.findOne(call)
  if (!known) {
    // it may have been carried out so long ago that its answer is gone
    const sent = idTime(call.slice(call.indexOf('/') + 1)).getTime()
    return again && Date.now() - sent > KEPT ? { error: unsure() } : undefined
  }
  if (known.answer === undefined) return { error: unsure() }
  return told(decode(known.answer) as Told)
}

type Told = { result?: unknown; error?: WireError }
const told = ({ result, error }: Told): Answer =>
  error ? { error: new Failure(error.error, error.reason, error.details) } : { result }

/** Part of the call's own transaction. An answer that lets somebody sign in is never stored. */
export function keepAnswer({ call }: Sent, running: Context, result: unknown): void {
  if (running.givesLogin || !hasWritten()) return
  CallsCarriedOut.insert({ _id: call, at: new Date(), answer: encode({ result }) })
}

/** Bodies that wait and have not ended: whoever asks for the same meanwhile gets the same answer. */
const underway = new Map<string, { running: Context; answer: Promise<Answer>; freed: Promise<unknown> }>()

/** Carries out a body that waits, unless it has been or is being carried out already. */
export function waitOnce(
  sent: Sent,
  running: Context,
  carryOut: () => Promise<Answer>,
  ended: () => void,
): Promise<Answer> {
  const first = underway.get(sent.call)
  if (first) {
    first.running.mustEnd = true
    void first.freed.then(ended)
    return first.answer
  }
  const former = formerAnswer(sent)
  if (former) return Promise.resolve(former)

  let begun = false
  const begin = () => {
    if (begun || running.givesLogin) return
    begun = true
    CallsCarriedOut.insert({ _id: sent.call, at: new Date() })
  }
  running.onWrite = begin
  const unblocked = new Promise<void>(resolve => (running.onUnblock = resolve))
  const answer = carryOut()
    .then(async given => {
      running.onWrite = undefined
      return begun ? await kept(sent, running, given) : given
    })
    .finally(() => underway.delete(sent.call))
  underway.set(sent.call, { running, answer, freed: Promise.race([unblocked, answer]) })
  return answer
}

async function kept({ call }: Sent, running: Context, given: Answer): Promise<Answer> {
  try {
    // only now it is known whether all that was written stands
    await new Promise<void>(settled)
    const answer = running.failure === undefined ? given : { error: running.failure }
    const sent: Told = 'error' in answer ? { error: toWire(answer.error) } : answer
    if (running.givesLogin) CallsCarriedOut.remove(call)
    else within(running, () => CallsCarriedOut.update(call, { $set: { answer: encode(sent) } }))
    return told(sent)
  } catch (error) {
    console.error('An answer could not be kept:', error)
    return given
  }
}

/** What has begun is brought to its end, and this tells how it ended. What has not never will, however late it arrives. */
export async function takeBack(call: string, running: Context, reply: (answer: Answer) => void): Promise<void> {
  await underway.get(call)?.answer
  const stop = (): Answer => {
    const error = new Failure('link.cancelled')
    const before = storedBytes()
    CallsCarriedOut.insert({ _id: call, at: new Date(), answer: encode({ error: toWire(error) }) })
    countGrowth(running, storedBytes() - before)
    return { error }
  }
  transactCall(
    () => formerAnswer({ call, again: true }) ?? stop(),
    reply,
    error => reply({ error }),
  )
}

/**
 * To be called before something is done outside that can't be taken back, as a mail: it counts as a write of the call
 * that runs.
 */
export function reachesOut(): void {
  const running = context()
  if (running) transact(() => running.hasActed())
}

export const forgetOldAnswers = (): Promise<void> =>
  removeInTurns(CallsCarriedOut.find({ at: { $lt: new Date(Date.now() - KEPT) } }))
