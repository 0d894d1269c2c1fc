import { settled, transactCall } from '../../documents/server/engine.ts'
import { admit } from '../../methods/admission.ts'
import { Failure } from '../../methods/failure.ts'
import { methods, perform as runHere } from '../../methods/method.ts'
import type { WireError } from '../wire.ts'
import { answerTo } from './bodies.ts'
import { within, type Context } from './context.ts'

type Reply = (answer: { result?: unknown } | { error: unknown }) => void

/**
 * Runs a method for a caller. The reply waits until everything that was written stands on disk; the caller's next call
 * may start as soon as this one's body has ended.
 */
export async function perform(
  context: Context,
  name: string,
  params: readonly unknown[],
  reply: Reply,
  ended: () => void = () => {},
): Promise<void> {
  const done: Reply = answer => {
    reply(answer)
    if (!('error' in answer)) context.runLater()
  }
  const method = methods.get(name)
  const body = answerTo(name)
  if (!method || (!method.run && !body)) return reply({ error: new Failure(404, 'common.unknownMethod', name) })
  if (!body) {
    transactCall(
      () => within(context, () => runHere(method, params)),
      result => done({ result }),
      error => reply({ error }),
    )
    return ended()
  }
  try {
    const result = await within(context, async () => {
      let args: unknown[]
      try {
        args = admit(method, params)
      } catch (failure) {
        if (method.refused && failure instanceof Failure && failure.error === 601) return method.refused()
        throw failure
      }
      return body(...args)
    })
    settled(() => (context.failure ? reply({ error: context.failure }) : done({ result })))
  } catch (error) {
    settled(() => reply({ error }))
  }
  ended()
}

/** For callers on the server itself: tests, HTTP routes, jobs. */
export function performed(context: Context, name: string, ...params: unknown[]): Promise<unknown> {
  return new Promise((resolve, reject) => {
    void perform(context, name, params, answer =>
      'error' in answer
        ? reject(answer.error instanceof Error ? answer.error : new Error(String(answer.error)))
        : resolve(answer.result),
    )
  })
}

export function toWire(error: unknown): WireError {
  if (error instanceof Failure) {
    const { reason, message, details } = error
    return { error: error.error, reason, message, ...(details !== undefined && { details }) }
  }
  const refused = error as { error?: unknown; reason?: unknown; details?: unknown; message?: string }
  if (refused?.error === 'validation-error')
    return {
      error: 'validation-error',
      reason: String(refused.reason),
      message: String(refused.message),
      details: refused.details,
    }
  console.error(error)
  return { error: 500, reason: 'common.serverError', message: 'Internal server error [500]' }
}
