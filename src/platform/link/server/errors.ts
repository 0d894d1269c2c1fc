import { Failure } from '../../methods/failure.ts'
import type { WireError } from '../wire.ts'

/** What a caller is told of a failure; one that nobody foresaw is described in the server's log alone. */
export function toWire(error: unknown): WireError {
  if (error instanceof Failure) {
    const { reason, message, details } = error
    return { error: error.error, reason, message, ...(details !== undefined && { details }) }
  }
  const refused = error as { error?: unknown; reason?: unknown; details?: unknown; message?: string } | undefined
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
