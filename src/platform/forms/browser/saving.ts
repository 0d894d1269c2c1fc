import { shallowRef } from 'vue'
import { cancel, waitingChanges } from '../../link/browser/calls.ts'
import { connected } from '../../link/browser/link.ts'
import { isSilent } from '../../link/browser/pulse.ts'
import type { Failure } from '../../methods/failure.ts'
import { t } from '../../texts/texts.ts'

export interface Saving {
  /** True when the work has succeeded; a failure is kept to be shown beside what was typed. */
  (work: Promise<unknown>): Promise<boolean>
  readonly busy: boolean
  readonly failure: string
  /** Whoever closes what he was saving from doesn't want it sent later on. */
  cancel(): void
}

/** Why a call has failed, in the user's words. */
export function failureText(failure: unknown): string {
  const { reason, message } = failure as Partial<Failure>
  return t(reason || message || 'common.serverError')
}

/** What somebody is told whose work can't be sent yet; it goes out by itself with the connection. */
export function heldUp(busy: boolean): string {
  if (!busy) return ''
  if (connected()) return isSilent() ? t('shell.connection.weak') : ''
  const changes = waitingChanges()
  // who knows that nothing more is asked of him can go on with his work
  const isKept = changes.length > 0 && changes.every(change => change.isKept)
  return t(isKept ? 'shell.connection.kept' : 'common.waitsForConnection')
}

export function useSaving(): Saving {
  const busy = shallowRef(false)
  const failure = shallowRef('')
  let newest: Promise<unknown> | undefined
  async function saving(work: Promise<unknown>): Promise<boolean> {
    newest = work
    busy.value = true
    failure.value = ''
    try {
      await work
      return true
    } catch (fault) {
      if (work === newest) failure.value = failureText(fault)
      return false
    } finally {
      if (work === newest) busy.value = false
    }
  }
  return Object.defineProperties(saving, {
    cancel: { value: () => newest && cancel(newest) },
    busy: { get: () => busy.value },
    failure: { get: () => failure.value || heldUp(busy.value) },
  }) as Saving
}
