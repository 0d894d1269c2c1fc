import { effectScope, getCurrentScope, onScopeDispose, shallowRef, watchEffect } from 'vue'
import type { Failure } from '../../methods/failure.ts'
import type { AnyField } from '../../schema/schema.ts'
import type { Given } from '../../methods/admission.ts'
import type { Publication } from '../../methods/publication.ts'
import { encode } from '../wire.ts'
import { subscribeByName, type Subscription } from './link.ts'

export interface Following {
  /** Reactive: all that was asked for has arrived. */
  ready(): boolean
  /** Reactive: why the server gives nothing. */
  refused(): Failure | undefined
  stop(): void
}

/**
 * Follows a publication for as long as the component lives. Its arguments may be a function: when they change, the new
 * question is asked before the old one is dropped, so what both give never leaves the page. Undefined asks nothing.
 */
export function useSubscription<A extends readonly AnyField[]>(
  publication: Publication<A>,
  args: Given<A> | (() => Given<A> | undefined) = [] as unknown as Given<A>,
): Following {
  const held = shallowRef<Subscription>()
  let asked: string | undefined
  const scope = effectScope(!getCurrentScope())
  scope.run(() =>
    watchEffect(() => {
      const given = typeof args === 'function' ? args() : args
      const question = given && encode(given)
      if (question === asked) return
      asked = question
      const former = held.value
      held.value = given && subscribeByName(publication.name, given)
      former?.stop()
    }),
  )
  const stop = () => {
    scope.stop()
    held.value?.stop()
    held.value = undefined
  }
  if (getCurrentScope()) onScopeDispose(stop)
  return {
    ready: () => held.value?.ready() ?? false,
    refused: () => held.value?.refused(),
    stop,
  }
}
