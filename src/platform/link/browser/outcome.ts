import { shallowRef } from '@vue/reactivity'
import { filesUnderWay } from '../../files/browser/underWay.ts'
import { t } from '../../texts/texts.ts'
import { hasRefused } from './kept.ts'

const told = shallowRef('')
const success = shallowRef('')
let timer: ReturnType<typeof setTimeout> | undefined
/** Changes that were cancelled too late, as long as the page says so. */
let stored: string[] = []

/** What became of work whose form may be closed by now; empty if there is nothing to say. Reactive. */
export const outcome = (): string => told.value || (hasRefused() || filesUnderWay().length ? '' : success.value)

export function forgetOutcome(): void {
  clearTimeout(timer)
  stored = []
  told.value = success.value = ''
}

/** Stays until somebody has closed it. */
export function tellOutcome(text: string): void {
  forgetOutcome()
  told.value = text
}

/** Of several changes that were cancelled together, each is named. */
export function tellStored(change: string): void {
  const changes = [...stored, change]
  tellOutcome(`${changes.join(', ')}: ${t('shell.connection.stored')}`)
  stored = changes
}

/** Whoever cancels something else would take the notice for an answer to that. */
export function forgetStored(): void {
  if (stored.length) forgetOutcome()
}

/** Good news goes by itself, and is never told beside bad. */
export function tellSuccess(text: string): void {
  clearTimeout(timer)
  success.value = text
  timer = setTimeout(() => (success.value = ''), 8000)
}
