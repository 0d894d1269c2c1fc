import { hasWritten, settled, storedBytes, transactCall } from '../../documents/server/engine.ts'
import { admit } from '../../methods/admission.ts'
import { Failure } from '../../methods/failure.ts'
import { type AnyMethod, methods, perform as runHere } from '../../methods/method.ts'
import { decode } from '../wire.ts'
import { answerTo } from './bodies.ts'
import { within, type Context } from './context.ts'
import { mayBeTrial } from './debts.ts'
import { countGrowth } from './growth.ts'
import { type Answer, formerAnswer, keepAnswer, type Sent, waitOnce } from './repeatedCalls.ts'
import { hasReader, readApart, Written } from './reader.ts'

/** Whether a method is carried out in one piece, which can be undone as a whole. */
export const canBeUndone = (name: string): boolean => !!methods.get(name)?.run && !answerTo(name)

/**
 * Runs a method for a caller. The reply waits until everything that was written stands on disk; the caller's next call
 * may start as soon as this one's body has ended. What was `sent` by a browser is carried out once, however often it
 * arrives.
 */
export async function perform(
  context: Context,
  name: string,
  params: readonly unknown[],
  reply: (answer: Answer) => void,
  ended: () => void = () => {},
  sent?: Sent,
): Promise<void> {
  const method = methods.get(name)
  const body = answerTo(name)
  if (!method || (!method.run && !body)) return reply({ error: new Failure(404, 'common.unknownMethod') })
  if (!body) {
    const carryOut = (): Answer => {
      const before = storedBytes()
      const result = within(context, () => mayBeTrial(() => runHere(method, params)))
      if (sent) keepAnswer(sent, context, result)
      if (hasWritten()) countGrowth(context, storedBytes() - before)
      return { result }
    }
    transactCall(
      () => (sent && formerAnswer(sent)) ?? carryOut(),
      reply,
      error => reply({ error }),
    )
    return ended()
  }
  const carryOut = () => waited(context, method, body, params)
  const answer = await (method.byReader && hasReader()
    ? readApart(context, name, params)
    : sent
      ? waitOnce(sent, context, carryOut, ended)
      : carryOut())
  settled(() => reply(context.failure === undefined ? answer : { error: context.failure }))
  ended()
}

async function waited(
  context: Context,
  method: AnyMethod,
  body: (...args: unknown[]) => unknown,
  params: readonly unknown[],
): Promise<Answer> {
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
    return { result }
  } catch (error) {
    return { error }
  }
}

/** For callers on the server itself: tests, HTTP routes, jobs. */
export function performed(context: Context, name: string, ...params: unknown[]): Promise<unknown> {
  return new Promise((resolve, reject) => {
    void perform(context, name, params, answer =>
      'error' in answer
        ? reject(answer.error instanceof Error ? answer.error : new Error(String(answer.error)))
        : resolve(
            answer.result instanceof Written ? decode(Buffer.from(answer.result.bytes).toString()) : answer.result,
          ),
    )
  })
}
