import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import {
  type Asked,
  subscribeByName,
  type Subscription,
  useAnswer,
  userId,
  useSubscription,
  waitsForSignal,
  whenSettled,
} from '../../../platform/browser.ts'
import { Activities, ActivitiesApi, type Activity } from '../../data/activities.ts'
import type { PageOfIds } from '../../data/questions.ts'
import type { ActivityFilter } from '../../data/schemas/filters.ts'

export interface ActivityPage {
  /** In the order of the list; reactive, as all of this. What anybody changes shows at once. */
  readonly works: readonly Activity[]
  /** How many the filter lets through in all. */
  readonly totalItems: number
  readonly state: Asked
  /** Nothing newer has been asked than what `works` tell. */
  readonly isAnswered: boolean
  ask(): void
}

/** Names that stand in other records, and which way they go. */
export type ByName = Parameters<typeof ActivitiesApi.getPageByName.call>[1]
interface Page extends PageOfIds {
  /** No publication gives such a page as a whole. */
  isOfIds: boolean
}
/** What is told by other records, as names and crops are, can't be asked for page by page without reading all works. */
const isOfIds = ({ activityCropNames }: ActivityFilter, order: ByName | undefined) =>
  !!order || !!activityCropNames?.length

/**
 * Whoever has just written a work down looks for it in the list. What was merged takes the place of works that were there; a ride
 * is written down for the owner of the machine, though a colleague has confirmed it.
 */
export const isLookedFor = (work: Activity): boolean =>
  !!work.merged_from?.length ||
  (!work.is_not_confirmed && (work.proposed_by_scout ? work.confirmed_by : work.user_id) === userId())

/** Whatever comes to such a page, from wherever in the list, was written just then. */
const LAST_WRITTEN = { skip: 0, sort: { last_update: -1 } } as const

/** Follows all of them by one subscription: a page for paper has more works than a link may have subscriptions. */
function useByIds(ids: () => readonly string[]): { ready(): boolean } {
  const held = shallowRef<{ ids: ReadonlySet<string>; subscription: Subscription }>()
  const holds = (wanted: readonly string[]) => wanted.every(id => held.value?.ids.has(id))
  watch(ids, now => {
    const former = held.value
    if (holds(now) && now.length === (former?.ids.size ?? 0)) return
    held.value = now.length
      ? { ids: new Set(now), subscription: subscribeByName(ActivitiesApi.PUB.BY_IDS.name, [now]) }
      : undefined
    former?.subscription.stop()
  })
  onScopeDispose(() => held.value?.subscription.stop())
  return { ready: () => holds(ids()) && (held.value?.subscription.ready() ?? true) }
}

/**
 * What the filter lets through, from `skip` up to `limit` records, for as long as the component lives; in its own order
 * unless names are asked for. Without a filter nothing is asked yet.
 */
export function useActivityPage(
  filter: () => ActivityFilter | undefined,
  byName?: () => ByName | undefined,
  /** Many records are being changed: the page is drawn and asked for once, when they are. */
  waits: () => boolean = () => false,
): ActivityPage {
  const following = useSubscription(ActivitiesApi.PUB.LIST_FILTERED, () => {
    const asked = filter()
    if (!asked) return undefined
    // what comes right after the last work is shown nowhere, but then there is more to show
    const followed = { ...asked, ...(asked.limit && { limit: asked.limit + 1 }) }
    return [isOfIds(asked, byName?.()) ? { ...followed, ...LAST_WRITTEN } : followed]
  })
  const page = useAnswer<Page>(() => {
    const [asked, order] = [filter(), byName?.()]
    if (!asked) return undefined
    const answer = order ? ActivitiesApi.getPageByName.call(asked, order) : ActivitiesApi.getPage.call(asked)
    return answer.then(found => ({ ...found, isOfIds: isOfIds(asked, order) }))
  })
  const listed = useByIds(() => (page.value?.isOfIds ? page.value.ids : []))
  const isThere = () => following.ready() && listed.ready()

  // the subscription tells that something came or went, the question what the page is now
  const seen = computed(() =>
    !waits() && isThere()
      ? Activities.find()
          .frozen()
          .map(work => `${work._id} ${+(work.last_update ?? 0)}`)
          .sort()
          .join()
      : undefined,
  )
  whenSettled(() => seen.value, page.ask)
  watch(waits, isWaiting => isWaiting || page.ask())

  // what has just left the mirror stays until the next page is there, or the list would shrink and grow again
  const known = new Map<string, Activity>()
  let shown: readonly string[] = []
  const works = computed<readonly Activity[]>(former => {
    if (former && waits()) return former
    if (listed.ready()) shown = page.value?.ids ?? []
    return shown.flatMap(id => {
      // without a signal there is no next page: what was deleted here is gone
      const work = Activities.findOne(id) ?? (waitsForSignal(id) ? undefined : known.get(id))
      if (work) known.set(id, work)
      return work ? [work] : []
    })
  })
  return {
    get works() {
      return works.value
    },
    get totalItems() {
      return page.value?.totalItems ?? 0
    },
    get state() {
      const failure = following.refused() ?? page.state.failure
      return failure ? { ready: false, failure } : { ready: !!page.value && isThere() }
    },
    get isAnswered() {
      return page.state.ready && isThere()
    },
    ask: page.ask,
  }
}
