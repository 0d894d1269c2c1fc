import { nextTick, onScopeDispose, shallowRef } from 'vue'
import { signingOut } from '../../accounts/browser/session.ts'
import { randomId } from '../../documents/ids.ts'
import { announce, cancel, ownChanges } from '../../link/browser/calls.ts'
import { letGoOf, takeInHand } from '../../link/browser/kept.ts'
import { connected, linkStatus } from '../../link/browser/link.ts'
import { isSlow } from '../../link/browser/pulse.ts'
import { revocable } from '../../link/browser/revocable.ts'
import type { Failure } from '../../methods/failure.ts'
import { t } from '../../texts/texts.ts'

export interface Saving {
  /**
   * True when the work has succeeded; a failure is kept to be shown beside what was typed. Work of several calls is given
   * unstarted, so that all of them can be cancelled.
   */
  (work: Promise<unknown> | (() => Promise<unknown>)): Promise<boolean>
  readonly busy: boolean
  readonly failure: string
  /** The device keeps it, and sends it by itself as soon as there is a signal. */
  readonly waits: boolean
  /** Whoever closes what he was saving from doesn't want it sent later on. */
  cancel(): void
  /** He goes on to something else, and it is sent all the same. */
  letWait(): void
}

/** Why a call has failed, in the user's words. */
export function failureText(failure: unknown): string {
  const { reason, message } = failure as Partial<Failure>
  return t(reason || message || 'common.serverError')
}

/**
 * Asks whether the device keeps what is being saved from now on and sends it by itself, so that nothing more is asked of
 * whoever saved it. What waits already is of others.
 */
export function keptSince(earlier: readonly object[] = ownChanges()): () => boolean {
  return () => {
    if (connected()) return false
    const changes = ownChanges().filter(change => !earlier.includes(change))
    return changes.length > 0 && changes.every(change => change.isKept)
  }
}

/** What somebody is told whose work or question can't be sent yet; it goes out by itself with the connection. */
export function heldUp(busy: boolean, isKept = false): string {
  if (!busy || connected()) return ''
  if (isKept) return t('shell.connection.kept')
  return t(linkStatus() === 'silent' ? 'shell.connection.weak' : 'common.waitsForConnection')
}

/** What stands beside the button of a form that is being saved, if that takes long. */
export const delay = (busy: boolean, isKept: boolean): string =>
  heldUp(busy, isKept) || (busy && isSlow() ? t('shell.connection.sending') : '')

export function useSaving(): Saving {
  const busy = shallowRef(false)
  const failure = shallowRef('')
  let newest: Promise<unknown> | undefined
  let revoke = () => {}
  let isKept = () => false
  const left = new WeakSet<Promise<unknown>>()
  const form = randomId()
  /** Whoever has read why it was refused tries again, or goes without it. */
  const forget = () => letGoOf(form, true)
  // who signs out closes nothing, and finds it again when he comes back
  onScopeDispose(() => letGoOf(form, !signingOut()), true)
  let isRead = false
  function letWait(): void {
    if (!busy.value) return
    announce()
    if (newest) left.add(newest)
    newest = undefined
    busy.value = false
  }
  async function saving(given: Promise<unknown> | (() => Promise<unknown>)): Promise<boolean> {
    // what is given begun has made its change already
    isKept = keptSince(typeof given === 'function' ? undefined : [])
    const [work, takeBack] = typeof given === 'function' ? revocable(given) : [given, () => cancel(given)]
    newest = work
    revoke = takeBack
    busy.value = true
    failure.value = ''
    forget()
    try {
      await work
      return !left.has(work)
    } catch (fault) {
      if (work !== newest) return false
      failure.value = failureText(fault)
      busy.value = isRead = false
      // a window that was closed meanwhile shows nothing
      await nextTick()
      if (isRead) takeInHand(fault as object, form)
      return false
    } finally {
      if (work === newest) busy.value = false
    }
  }
  return Object.defineProperties(saving, {
    cancel: { value: () => busy.value && revoke() },
    busy: { get: () => busy.value },
    waits: { get: () => busy.value && isKept() },
    letWait: { value: letWait },
    failure: {
      get() {
        isRead = true
        return failure.value || delay(busy.value, isKept())
      },
    },
  }) as Saving
}
