import { t } from '../texts/texts.ts'

/**
 * What a caller is told when something could not be done: a lasting code, and a text key (or text) that says why.
 * 601 stands for "not signed in or not allowed", 501 for arguments of a wrong shape.
 */
export class Failure extends Error {
  readonly error: string | number
  readonly reason: string
  readonly details: unknown

  constructor(error: string | number, reason: string = typeof error === 'string' ? error : '', details?: unknown) {
    super(reason ? `${reason} [${error}]` : String(error))
    this.name = 'Failure'
    this.error = error
    this.reason = reason
    this.details = details
  }
}

export const unauthorized = () => new Failure(601, 'common.unauthorized')

/** For a method's `refused`: what somebody is told who may not do what he asks for. */
export const refusal =
  (key: string, code: string | number = 601) =>
  (): never => {
    throw new Failure(code, t(key))
  }
