import { nextTick, ref, shallowRef } from 'vue'
import { delay, failureText, keptSince, revocable } from '../../../platform/browser.ts'
import { type ChangedMeanwhile, copy, type Detail, type Doc, t } from '../../../platform/data.ts'
import { feedback } from '../../store/feedback.ts'
import { whoseHolds, type WhoseHolds } from './conflict.ts'
import type { Faults } from './faults.ts'
import type { FormFields, FormSchema } from './formFields.ts'
import { setAt, valueAt, type Values } from './paths.ts'
import type { Edits, WorkingCopy } from './workingCopy.ts'

export interface WayToStore<S extends FormSchema> {
  /** Stores the tidy values, in which null empties a field that was filled in before. What it throws is told. */
  save?(values: Doc<S>, edits: Edits): Promise<unknown>
  saved?(values: Doc<S>, answer: unknown): unknown
  /** Tells whoever has left the form meanwhile that it is stored, where there is more to say than that. */
  savedElsewhere?: () => unknown
  /** `isShown`: the fault stands at a field already. */
  failed?: (reason: string, isShown: boolean) => void
  /** Saves by itself whenever a field has been changed. */
  saveOnChange?: () => boolean
  /** Files go along, which the device can't send by itself as it does the rest: whoever saves them stays until they are stored. */
  hasFiles?: () => boolean
}

interface Sending {
  /** The device sends it by itself. */
  isKept: () => boolean
  /** Takes back what has been sent and waits for its answer. */
  revoke: () => void
  /** Somebody has gone to another page meanwhile. */
  isAbandoned: boolean
}

/** A conflict, with what has happened where the names of the fields don't say it. */
type Conflict = ChangedMeanwhile & { what?: string }

/** How what is typed gets stored, and what becomes of it if that fails. */
export function useStoring(given: WayToStore<FormSchema>, fields: FormFields, typed: WorkingCopy, wrong: Faults) {
  const busy = ref(false)
  const failure = ref('')
  /** A colleague has changed the same meanwhile, and somebody must choose. */
  const conflict = shallowRef<Conflict>()
  /** Something was changed while the form was saving by itself. */
  let again = false
  /** What the form is saving now. */
  let sending: Sending | undefined
  const waits = () => busy.value && !given.hasFiles?.() && !!sending?.isKept()

  /** True once it is stored. */
  async function submit(): Promise<boolean> {
    if (busy.value) {
      again = !!given.saveOnChange?.()
      return false
    }
    busy.value = true
    reset()
    const mine: Sending = (sending = { isKept: keptSince(), revoke() {}, isAbandoned: false })
    const isStored = await store(mine).finally(() => sending === mine && (busy.value = false))
    if (sending !== mine) return false
    if (!again) return isStored
    again = false
    return typed.changed.value ? submit() : isStored
  }

  async function store(mine: Sending): Promise<boolean> {
    const reason = await wrong.check()
    if (reason) return complain(reason, !wrong.unplaced.value.length)
    const sent = copy(typed.values.value)
    const tidy = typed.result()
    let answer: unknown
    try {
      const [work, takeBack] = revocable(() => handOver(tidy))
      mine.revoke = takeBack
      answer = await work
    } catch (failed) {
      return mine.isAbandoned ? tellElsewhere(failed) : tellHere(failed, sent)
    }
    // the form holds something else by now
    if (sending !== mine) return tellElsewhere(undefined, given.savedElsewhere)
    // what was typed since counts as a change again
    for (const path of fields.outermost.value) typed.keep(path, valueAt(sent, path))
    wrong.tried.value = false
    if (mine.isAbandoned) return tellElsewhere(undefined, given.savedElsewhere)
    given.saved?.(tidy, answer)
    return true
  }

  /** A method's own `call` may stand as `save`, and refuses an argument too many. */
  function handOver(tidy: Values): Promise<unknown> | undefined {
    const { save } = given
    if (save && save.length < 2) return (save as (values: Values) => Promise<unknown>)(tidy)
    return save?.(tidy, typed.edits(tidy))
  }

  function tellHere(failed: unknown, sent: Values): false {
    const { details, error } = failed as { details?: unknown; error?: unknown }
    if (error === 'common.changedMeanwhile') {
      conflict.value = details as Conflict
      return complain(failureText(failed), true)
    }
    const isShown = wrong.refuse(Array.isArray(details) ? (details as Detail[]) : [], sent)
    if (!isShown) failure.value = failureText(failed)
    return complain(failureText(failed), isShown)
  }

  function complain(reason: string, isShown: boolean): false {
    given.failed?.(reason, isShown)
    void nextTick(() => wrong.frame.value?.focusFault())
    return false
  }

  /** What to ask when others have changed the same meanwhile. */
  function question(): WhoseHolds | undefined {
    if (!conflict.value) return undefined
    const { who, fields: changed, what } = conflict.value
    return whoseHolds(who, what ?? changed.map(path => t(fields.labelOf(path) ?? path)).join(', '))
  }

  /** Of what both have changed, the colleague's values or what was typed here. The rest is stored either way. */
  async function settle(whose: 'mine' | 'theirs'): Promise<boolean> {
    for (const [path, value] of Object.entries(conflict.value?.now ?? {})) {
      typed.keep(path, value)
      if (whose === 'theirs') setAt(typed.values.value, path, copy(value) ?? undefined)
    }
    conflict.value = undefined
    const isStored = !typed.changed.value || (await submit())
    if (isStored) wrong.frame.value?.saved()
    return isStored
  }

  /**
   * What the last attempt lacked may be there by now. Its reason goes with the first letter: if it went when the field is
   * left, the buttons would move away from under the finger that presses them.
   */
  const edited = () => void (failure.value = '')

  /** A choice has been made, or a text left. */
  function settled(): void {
    edited()
    if (given.saveOnChange?.()) void nextTick(() => void (typed.changed.value && submit()))
  }

  /** Whoever closes the form while it saves doesn't want it stored. */
  const cancel = () => void (busy.value && sending?.revoke())
  /** Another page is open now. What is being saved goes on, but takes nobody back. */
  const abandon = () => void (sending && (sending.isAbandoned = busy.value))
  /** What is being saved goes on by itself, and the form is free for the next. */
  function letWait(): void {
    abandon()
    sending = undefined
    busy.value = false
  }

  function reset(): void {
    failure.value = ''
    conflict.value = undefined
  }

  /** What somebody is told who waits for it to be stored. */
  const delayed = () => (busy.value && given.hasFiles?.() ? t('widgets.form.files') : delay(busy.value, waits()))

  return { busy, waits, delayed, failure, question, submit, settle, edited, settled, cancel, abandon, letWait, reset }
}

/** Nobody looks at the form any more: its own words would stand nowhere, and where it leads on he doesn't want to go. */
function tellElsewhere(failed: unknown, tellSaved: () => unknown = () => feedback('common.feedbacks.saved')): boolean {
  if (!failed) tellSaved()
  else if ((failed as { error?: unknown }).error !== 'link.cancelled')
    feedback(`${t('common.feedbacks.errorDuringSaving')} (${failureText(failed)})`, 8000)
  return !failed
}
