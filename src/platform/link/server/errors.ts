import { Failure } from '../../methods/failure.ts'
import type { WireError } from '../wire.ts'

/** By the store's own numbers, or those of the system. */
function isFull(error: unknown): boolean {
  const { code, errcode = 0 } = (error ?? {}) as { code?: unknown; errcode?: number }
  return [8, 13].includes(errcode & 0xff) || ['ENOSPC', 'EROFS', 'EDQUOT'].includes(String(code))
}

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
  if (isFull(error)) {
    console.error('Nothing can be stored: the disk is full or can only be read.')
    return { error: 507, reason: 'common.diskFull', message: 'The disk is full [507]' }
  }
  console.error(error)
  return { error: 500, reason: 'common.serverError', message: 'Internal server error [500]' }
}
