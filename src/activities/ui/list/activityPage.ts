import { computed, onScopeDispose, watch } from 'vue'
import { type Asked, useAnswer, useSubscription } from '../../../platform/browser.ts'
import { Activities, ActivitiesApi, type Activity } from '../../data/activities.ts'
import type { ActivityFilter } from '../../data/schemas/filters.ts'

export interface ActivityPage {
  /** In the order of the list; reactive, as all of this. What anybody changes shows at once. */
  readonly works: readonly Activity[]
  /** How many the filter lets through in all. */
  readonly totalItems: number
  readonly state: Asked
  ask(): void
}

const SETTLED = 300

/** What the filter lets through, from `skip` up to `limit` records, for as long as the component lives. */
export function useActivityPage(filter: () => ActivityFilter): ActivityPage {
  const following = useSubscription(ActivitiesApi.PUB.LIST_FILTERED, () => [filter()])
  const page = useAnswer(() => ActivitiesApi.getPage.call(filter()))

  // the subscription tells that something came or went, the question what the page is now
  const seen = computed(() =>
    following.ready()
      ? Activities.find()
          .frozen()
          .map(work => `${work._id} ${+(work.last_update ?? 0)}`)
          .sort()
          .join()
      : undefined,
  )
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(seen, (now, before) => {
    if (now === undefined || before === undefined) return
    clearTimeout(timer)
    timer = setTimeout(page.ask, SETTLED)
  })
  onScopeDispose(() => clearTimeout(timer))

  // what has just left the mirror stays until the next page is there, or the list would shrink and grow again
  const known = new Map<string, Activity>()
  const works = computed(() =>
    (page.value?.ids ?? []).flatMap(id => {
      const work = Activities.findOne(id) ?? known.get(id)
      if (work) known.set(id, work)
      return work ? [work] : []
    }),
  )
  return {
    get works() {
      return works.value
    },
    get totalItems() {
      return page.value?.totalItems ?? 0
    },
    get state() {
      const failure = following.refused() ?? page.state.failure
      return failure ? { ready: false, failure } : { ready: !!page.value && following.ready() }
    },
    ask: page.ask,
  }
}
