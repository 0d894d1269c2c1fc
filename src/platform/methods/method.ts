import type { AnyField } from '../schema/schema.ts'
import { admit, type Clean, type Given, type Guarded, type May, type Values } from './admission.ts'
import { Failure } from './failure.ts'

interface Settings<A extends readonly AnyField[], R> {
  args: A
  may: May<Values<A>>
  clean?: Clean
  /** What a refused caller gets instead of "not allowed": an answer, or a failure of its own that it throws. */
  refused?: () => R
}

interface Both<A extends readonly AnyField[], R> extends Settings<A, R> {
  /** Runs at once in the browser as a trial, and on the server as one transaction; so it never waits. */
  run: (...args: Values<A>) => R
}

interface ServerOnly<A extends readonly AnyField[], R> extends Settings<A, R> {
  /**
   * The body is given with `answer` on the server, and may wait. One that does nothing but read, and may do so for
   * seconds, runs in the server's reader, where it holds up nobody else. So does what a form asks before it saves: what
   * else it calls then is a change, which the device keeps in place of the form.
   */
  on: 'server' | 'reader'
  /** Only for its type: `gives: as<number>()`. */
  gives?: Type<R>
}

export interface Type<R> {
  readonly type?: R
}
export const as = <R>(): Type<R> => ({})

export interface Method<A extends readonly AnyField[] = readonly AnyField[], R = unknown> extends Guarded {
  readonly run: ((...args: Values<A>) => R) | undefined
  readonly refused: (() => R) | undefined
  readonly byReader: boolean
  call(...args: Given<A>): Promise<Awaited<R>>
  /** Part of the call that runs already, in its transaction. */
  here(...args: Given<A>): R
}

export type AnyMethod = Method<readonly AnyField[], unknown>

const everyMethod = new Map<string, AnyMethod>()
export const methods: ReadonlyMap<string, AnyMethod> = everyMethod

type Road = (method: AnyMethod, args: unknown[]) => Promise<unknown>
let road: Road = () => Promise.reject(new Error('A method is called before the program has started'))

/** How a call reaches the server from this side. */
export function setRoad(taken: Road): void {
  road = taken
}

export function method<const A extends readonly AnyField[], R = unknown>(
  name: string,
  settings: Both<A, R> | ServerOnly<A, R>,
): Method<A, R> {
  if (everyMethod.has(name)) throw new Error(`There are two methods named ${name}`)
  const made: Method<A, R> = {
    name,
    args: settings.args,
    may: settings.may,
    clean: settings.clean ?? false,
    run: 'run' in settings ? settings.run : undefined,
    refused: settings.refused,
    byReader: 'on' in settings && settings.on === 'reader',
    call: (...args) => road(made as unknown as AnyMethod, args) as Promise<Awaited<R>>,
    here: (...args) => perform(made as unknown as AnyMethod, args) as R,
  }
  everyMethod.set(name, made as unknown as AnyMethod)
  return made
}

/** Checks caller and arguments, then runs the shared body. */
export function perform(called: AnyMethod, given: readonly unknown[]): unknown {
  if (!called.run) throw new Failure(500, 'common.onlyOnServer', called.name)
  let args: unknown[]
  try {
    args = admit(called, given)
  } catch (failure) {
    if (called.refused && failure instanceof Failure && failure.error === 601) return called.refused()
    throw failure
  }
  return (called.run as (...args: unknown[]) => unknown)(...args)
}

type Callback = (error: Failure | undefined, result?: unknown) => void

/** A method whose area is not loaded on this side; the server may know it. */
const elsewhere = (name: string) =>
  ({ name, args: [], may: 'everyone', clean: false, run: undefined }) as unknown as AnyMethod

/** Calls a method by its name; the last argument may be a callback. */
export function call(name: string, ...args: unknown[]): Promise<unknown> {
  const callback = typeof args.at(-1) === 'function' ? (args.pop() as Callback) : undefined
  const answer = road(everyMethod.get(name) ?? elsewhere(name), args)
  if (!callback) return answer
  return answer.then(
    result => callback(undefined, result),
    (failure: Failure) => callback(failure),
  )
}
