import { shallowRef } from 'vue'
import { connected } from '../../link/browser/link.ts'
import type { Failure } from '../../methods/failure.ts'
import { t } from '../../texts/texts.ts'

export interface Saving {
  /** True when the work has succeeded; a failure is kept to be shown beside what was typed. */
  (work: Promise<unknown>): Promise<boolean>
  readonly busy: boolean
  readonly failure: string
}

/** Why a call has failed, in the user's words. */
export function failureText(failure: unknown): string {
  const { reason, message } = failure as Partial<Failure>
  return t(reason || message || 'common.serverError')
}

/** What somebody is told whose work can't be sent yet; it goes out by itself with the connection. */
export const heldUp = (busy: boolean): string => (busy && !connected() ? t('common.waitsForConnection') : '')

export function useSaving(): Saving {
  const busy = shallowRef(false)
  const failure = shallowRef('')
  async function saving(work: Promise<unknown>): Promise<boolean> {
    busy.value = true
    failure.value = ''
    try {
      await work
      return true
    } catch (fault) {
      failure.value = failureText(fault)
      return false
    } finally {
      busy.value = false
    }
  }
  return Object.defineProperties(saving, {
    busy: { get: () => busy.value },
    failure: { get: () => failure.value || heldUp(busy.value) },
  }) as Saving
}
