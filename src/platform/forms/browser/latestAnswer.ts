import { getCurrentScope, nextTick, onScopeDispose, shallowRef, watchEffect } from 'vue'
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

/** A form whose values settle one by one after an answer asks anew a few times. */
const MOST_IN_A_CIRCLE = 10

/**
 * Counts how often in a row a question was changed by nothing but its own answer. Without an end to it, a page would call
 * the server for ever, and hang for good where the device answers at once.
 */
function watchForCircle() {
  let turns = 0
  let settling: symbol | undefined
  return {
    answered(take: () => void): void {
      const mine = (settling = Symbol())
      take()
      // whatever this answer changes on the page has changed by then; the next one may be here already
      void nextTick(() => settling === mine && (settling = undefined))
    },
    /** To be told of each question; true once it has gone round too often. */
    isClosed(): boolean {
      turns = settling ? turns + 1 : 0
      if (turns === MOST_IN_A_CIRCLE) console.error(new Error('The answer to a question changes what it asks by'))
      return turns >= MOST_IN_A_CIRCLE
    },
  }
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
  const circle = watchForCircle()
  watchEffect(() => {
    void times.value
    const isCircle = circle.isClosed()
    const work = question()
    // the last answer stands until somebody changes something
    if (work && isCircle) return void work.catch(() => undefined)
    if (work) return void asking(work, answer => circle.answered(() => (value.value = answer)))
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
