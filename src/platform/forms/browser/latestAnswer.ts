import { getCurrentScope, onScopeDispose, shallowRef, watchEffect } from 'vue'
import { Failure } from '../../methods/failure.ts'

/** How the latest question stands, as `ListStates` takes it. With neither of the two its answer is awaited. */
export interface Asked {
  readonly ready: boolean
  /** Why there is no answer, in the server's words; of the code 601 if the asker may not know. */
  readonly failure?: Failure
}

export interface Latest {
  /** Reactive. */
  readonly state: Asked
  /**
   * Hands the answer to `take`, unless something newer was asked meanwhile or the page that asked is gone: what a
   * component asks while it is set up ends with it. True when the answer was taken.
   */
  <T>(work: Promise<T>, take: (answer: T) => unknown): Promise<boolean>
  /** What is on its way counts no more. */
  drop(): void
}

const asFailure = (fault: unknown) =>
  fault instanceof Failure ? fault : new Failure(500, (fault as Partial<Error> | undefined)?.message)

/**
 * For store modules, one for each member that answers are put in:
 * `const list = latest()`, then `list(WorksApi.find.call(filters), found => commit(type.SET_WORKS, found))`
 */
export function latest(): Latest {
  const state = shallowRef<Asked>({ ready: false })
  let asked = 0

  async function ask<T>(work: Promise<T>, take: (answer: T) => unknown): Promise<boolean> {
    const mine = ++asked
    const isLatest = () => mine === asked
    if (getCurrentScope()) onScopeDispose(() => isLatest() && drop())
    state.value = { ready: false }
    try {
      const answer = await work
      if (!isLatest()) return false
      take(answer)
      state.value = { ready: true }
      return true
    } catch (fault) {
      if (isLatest()) state.value = { ready: false, failure: asFailure(fault) }
      return false
    }
  }
  function drop(): void {
    asked++
    state.value = { ready: false }
  }
  return Object.defineProperty(Object.assign(ask, { drop }), 'state', { get: () => state.value }) as unknown as Latest
}

export interface Answer<T> {
  /** The last answer; it stays in sight while a newer one is on its way. Reactive, as all of this. */
  readonly value: T | undefined
  readonly state: Asked
  /** Once more, as after a failure. */
  ask(): void
}

/**
 * For components: asks at once, and anew when what the question reads changes. Undefined asks nothing.
 * `const works = useAnswer(() => WorksApi.find.call(filters.value))`, then
 * `<ListStates v-bind="works.state" :count="works.value?.length ?? 0" @retry="works.ask">`
 */
export function useAnswer<T>(question: () => Promise<T> | undefined): Answer<T> {
  const value = shallowRef<T>()
  const times = shallowRef(0)
  const asking = latest()
  watchEffect(() => {
    void times.value
    const work = question()
    if (work) return void asking(work, answer => (value.value = answer))
    asking.drop()
    value.value = undefined
  })
  onScopeDispose(asking.drop)
  return {
    get value() {
      return value.value
    },
    get state() {
      return asking.state
    },
    ask: () => void times.value++,
  }
}
