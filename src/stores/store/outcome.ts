import type { latest } from '../../platform/browser.ts'

/**
 * What a page knows once its question is answered, and what it then shows no more if that is gone. An answer that came too
 * late ends nothing: the newer question is still open.
 */
export function outcomeOf<Gone extends object>({ ready, failure }: ReturnType<typeof latest>['state'], gone: Gone) {
  if (!ready && !failure) return undefined
  return { failure, fetchingData: false, fetchingInitialData: false, ...(failure?.error === 404 && gone) }
}
