import type { User } from '../../accounts/data/users.ts'
import { UsersApi } from '../../accounts/data/usersApi.ts'
import type { Activity } from '../../activities/data/activityRecords.ts'
import { ActivityFilters } from '../../activities/data/tables/activityFilters.ts'
import {
  answered,
  currentRoute,
  type fieldPaths,
  goInstead,
  latest,
  type ModuleContext,
  pathFor,
} from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import { withPreset } from '../../widgets/data/period.ts'
import { type Stretch, withoutOverlaps } from './overlaps.ts'

// What the lists of machines and of implements hold, ask and change alike.

export type TimelineActivity = Omit<Activity, keyof Stretch> & Stretch
/** A machine or an implement with what it did in the chosen period. */
export type WithActivities<Item, Sums, Statistics> = Item &
  Sums & {
    /** By kinds of work; nothing until they have come. */
    statistics: Record<string, Statistics> | undefined
    /** Newest first, one at a time. */
    activities: TimelineActivity[]
  }

/** Which work is counted. */
export const workFilters = () =>
  withPreset(
    {
      presetDate: 'yesterday',
      dateFrom: null as Date | null,
      dateTo: null as Date | null,
      showTransports: false,
      confirmed: ActivityFilters.CONFIRMED,
      customAttributes: {},
    },
    'yesterday',
  )
type WorkFilters = ReturnType<typeof workFilters>

/** `texts` begins the keys of the headings, the column's name ends them. */
export const headerOf =
  (texts: string) =>
  (value: string, more: object = {}) => ({ text: texts + value, value, ...more })

export const overviewState = <Item extends { _id: string }, Filters extends WorkFilters>(filters: () => Filters) => ({
  items: [] as Item[],
  timelineActivitiesCount: 0,
  filters: filters(),
  defaultFilters: filters(),
  changingOrder: false,
  fetchingData: false,
  fetchingStatistics: false,
  fetchingTimeline: false,
  user: null as User | null,
  /** Why the list could not be loaded. */
  failure: undefined as Failure | undefined,
  /** Why the last change was refused: its action has then resolved with false. */
  refusal: undefined as Failure | undefined,
})
export type Overview<Item extends { _id: string }, Filters extends WorkFilters> = ReturnType<
  typeof overviewState<Item, Filters>
>
type Context<State> = ModuleContext<State, typeof fieldPaths.mutations>

function set<State, Path extends keyof State & string>({ commit }: Context<State>, path: Path, value: State[Path]) {
  commit('updateField', { path, value })
}

/** "Yesterday" is another day in a page that has been open since then. */
function renewDates<Item extends { _id: string }, Filters extends WorkFilters>(
  context: Context<Overview<Item, Filters>>,
): void {
  for (const path of ['filters', 'defaultFilters'] as const) {
    const held = context.state[path]
    const renewed = withPreset(held, held.presetDate)
    if (renewed.dateFrom && +renewed.dateFrom !== +(held.dateFrom ?? 0)) set(context, path, renewed)
  }
}

/** True when the server has done it. */
export async function changed(
  context: Context<{ refusal: Failure | undefined }>,
  work: Promise<unknown>,
): Promise<boolean> {
  set(context, 'refusal', undefined)
  try {
    await work
    return true
  } catch (failure) {
    if ((failure as Partial<Failure>).error !== 'link.cancelled') console.error(failure)
    set(context, 'refusal', failure as Failure)
    return false
  }
}

const isOn = (route: string) => currentRoute().name === route

interface Questions<Item extends { _id: string }, Filters, Saved> {
  /** The routes of the list and of a record's page. */
  list: string
  page: string
  /** Whoever has made a record goes on with its page; without it the next can be added. */
  opensNew?: boolean
  /** The records, and by their fields of the state the others that the list names. */
  load(): Promise<{ items: object[] }>
  /** What is added to a record before anything is known of its work. */
  noSums(): object
  /** What to add to each record. */
  sums(filters: Filters): Promise<(id: string) => Partial<Item>>
  /** Ids that the list is narrowed to, if there are any. */
  chosen(filters: Filters): readonly string[]
  works(filters: Filters, ids: string[]): Promise<Activity[]>
  isOf(work: Activity, id: string): boolean
  changeOrder(order: { _id: string; order: number }[]): Promise<unknown>
  save(item: Saved): Promise<string | undefined>
  remove(_id: string): Promise<unknown>
}

export function overviewActions<Item extends { _id: string }, Filters extends WorkFilters, Saved>(
  questions: Questions<Item, Filters, Saved>,
) {
  const { list, page, opensNew, load, noSums, sums, chosen, works, isOf, changeOrder, save, remove } = questions
  type ListContext = Context<Overview<Item, Filters>>
  type Flag = 'fetchingData' | 'fetchingStatistics' | 'fetchingTimeline'
  const asking = { fetchingData: latest(), fetchingStatistics: latest(), fetchingTimeline: latest() }
  /** The flag is up until the newest question is answered; an answer that comes too late ends nothing. */
  async function ask<T>(context: ListContext, flag: Flag, work: Promise<T>, take: (answer: T) => void) {
    set(context, flag, true)
    await asking[flag](work, take)
    const { ready, failure } = asking[flag].state
    if (failure) console.error(failure)
    if (ready || failure) set(context, flag, false)
    return failure
  }
  const add = (context: ListContext, more: (id: string) => object) =>
    set(
      context,
      'items',
      context.state.items.map(item => ({ ...item, ...more(item._id) })),
    )
  /** The newest load of the records: sums that come sooner would be lost. */
  let recordsCame: Promise<unknown> = Promise.resolve()

  /** Records that are here stay in sight when the link fails, but not when they may no longer be seen. */
  async function fetchData(context: ListContext): Promise<void> {
    renewDates(context)
    const lists = Promise.all([load(), fetchUser(context)])
    const loading = ask(context, 'fetchingData', lists, ([{ items, ...others }]) => {
      // what is shown of their work stays until the newer figures are here
      const former = new Map<unknown, object>(context.state.items.map(item => [item._id, item]))
      const nothing = Object.entries({ statistics: undefined, activities: [], ...noSums() })
      const workOf = (item: object) => {
        const known = former.get((item as Item)._id) as Record<string, unknown> | undefined
        return Object.fromEntries(nothing.map(([name, none]) => [name, known?.[name] ?? none]))
      }
      set(
        context,
        'items',
        items.map(item => ({ ...item, ...workOf(item) }) as Item),
      )
      for (const [path, value] of Object.entries(others)) context.commit('updateField', { path, value })
    })
    recordsCame = loading
    void fetchStatistics(context)
    const failure = await loading
    set(context, 'failure', failure)
    if (failure?.error === 601) set(context, 'items', [])
    if (!failure) void fetchTimeline(context)
  }

  async function fetchUser(context: ListContext): Promise<void> {
    set(context, 'user', (await answered(UsersApi.me.call()))?.answer ?? null)
  }

  async function fetchStatistics(context: ListContext): Promise<void> {
    renewDates(context)
    const found = sums(context.state.filters).then(sumsOf => recordsCame.then(() => sumsOf))
    await ask(context, 'fetchingStatistics', found, sumsOf => add(context, sumsOf))
  }

  async function fetchTimeline(context: ListContext): Promise<void> {
    const { filters, items } = context.state
    const wanted = chosen(filters)
    const ids = items.map(({ _id }) => _id).filter(id => !wanted.length || wanted.includes(id))
    // without any the question would be about all work of the farm
    const found = ids.length ? works(filters, ids) : Promise.resolve([])
    await ask(context, 'fetchingTimeline', found, activities => {
      set(context, 'timelineActivitiesCount', activities.length)
      add(context, id => ({
        activities: withoutOverlaps<TimelineActivity>(activities.filter(work => isOf(work, id))),
      }))
    })
  }

  return {
    fetchData,
    fetchUser,
    fetchStatistics,
    fetchTimeline,

    async changeRowsOrder(context: ListContext, order: { _id: string; order: number }[]) {
      set(context, 'changingOrder', true)
      const isDone = await changed(context, changeOrder(order))
      // after a refusal too: a colleague may have taken a row away
      await fetchData(context)
      set(context, 'changingOrder', false)
      return isDone
    },

    /** False after a refusal; the id of a new record whose page is to be opened. */
    async submitItem(context: ListContext, item: Saved & { _id?: string }): Promise<string | boolean> {
      const saving = save(item)
      if (!(await changed(context, saving))) return false
      const made = opensNew && !item._id && (await saving)
      const listed = isOn(list) ? fetchData(context) : undefined
      if (made) return made
      await listed
      return true
    },

    async deleteItem(context: ListContext, _id: string) {
      if (!(await changed(context, remove(_id)))) return false
      // it may have waited for a signal, and another one's page is open by now
      if (isOn(page) && currentRoute().params['id'] === _id) await goInstead(pathFor(list))
      if (isOn(list)) await fetchData(context)
      return true
    },
  }
}
