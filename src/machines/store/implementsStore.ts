import type { ActionContext, Module } from 'vuex'
import type { User } from '../../accounts/data/users.ts'
import { UsersApi } from '../../accounts/data/usersApi.ts'
import { activityQuestions } from '../../activities/data/questions.ts'
import { ActivityFilters } from '../../activities/data/tables/activityFilters.ts'
import { answered, currentRoute, fieldPaths, go } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import { withPreset } from '../../widgets/data/period.ts'
import { type MImplement, MImplementsApi } from '../data/implements.ts'
import { type Machine, MachinesApi } from '../data/machines.ts'
import { type ImplementSums, sumsByImplement, type WorkOfType } from './implementSums.ts'
import type { TimelineActivity } from './machinesStore.ts'
import { askedUnder, changed, renewDates, set } from './overview.ts'
import { withoutOverlaps } from './overlaps.ts'

/** An implement with what it did in the chosen period. */
export type ListedImplement = MImplement &
  ImplementSums & {
    /** By kinds of work; nothing until they have come. */
    statistics: Record<string, WorkOfType> | undefined
    /** Newest first, one at a time. */
    activities: TimelineActivity[]
  }

const filters = () =>
  withPreset(
    {
      implements: [] as string[],
      activityType: null as string | null,
      presetDate: 'yesterday',
      dateFrom: null as Date | null,
      dateTo: null as Date | null,
      showTransports: false,
      confirmed: ActivityFilters.CONFIRMED,
      customAttributes: {},
    },
    'yesterday',
  )
export type ImplementsFilter = ReturnType<typeof filters>

const header = (value: string, more: object = {}) => ({
  text: `packages.ui-machines.components.ImplementsTable.headers.${value}`,
  value,
  ...more,
})
const right = { align: 'right' }
const headers = () => [
  header('order', { align: 'left' }),
  header('name', { align: 'left' }),
  header('tracker_id'),
  header('inspection_due_date'),
  header('width', right),
  header('totalDuration', right),
  header('totalCoveredArea', right),
  header('action', { ...right, sortable: false, width: '120' }),
]

const state = () => ({
  headers: headers(),
  items: [] as ListedImplement[],
  machines: [] as Machine[],
  /** Ids of the machines that can see an implement's chip. */
  onlineMachines: [] as string[],
  timelineActivitiesCount: 0,
  filters: filters(),
  defaultFilters: filters(),
  changingOrder: false,
  fetchingData: false,
  fetchingStatistics: false,
  fetchingTimeline: false,
  user: null as User | null,
  /** Why the implements could not be loaded. */
  failure: undefined as Failure | undefined,
  /** Why the last change was refused: its action has then resolved with false. */
  refusal: undefined as Failure | undefined,
})
export type ImplementsState = ReturnType<typeof state>
type Context = ActionContext<ImplementsState, unknown>

const ask = askedUnder(['fetchingData', 'fetchingStatistics', 'fetchingTimeline'])

/** What the implements did; where there are none, the question would be about all work of the farm. */
const worksOf = async ({ state: { filters: asked, items } }: Context) => {
  const ids = items.map(({ _id }) => _id)
  const implementsList = asked.implements.length ? ids.filter(id => asked.implements.includes(id)) : ids
  if (!implementsList.length) return []
  return activityQuestions.getImplementsTimeline.call({ filters: asked, implementsList })
}
const withWork = (context: Context, workOf: (implement: ListedImplement) => Partial<ListedImplement>) =>
  set(
    context,
    'items',
    context.state.items.map(implement => ({ ...implement, ...workOf(implement) })),
  )

const isOn = (route: string) => currentRoute().name === route

const implementsStore: Module<ImplementsState, unknown> = {
  state,
  ...fieldPaths,
  actions: {
    /** Implements that are here stay in sight when the link fails, but not when they may no longer be seen. */
    async fetchData(context) {
      renewDates(context)
      const lists = Promise.all([
        MImplementsApi.getAllImplements.call(),
        MachinesApi.getAllMachines.call(),
        context.dispatch('fetchUser'),
      ])
      const failure = await ask(context, 'fetchingData', lists, ([found, machines]) => {
        // what is shown of their work stays until the newer figures are here
        const former = new Map(context.state.items.map(item => [item._id, item]))
        const workOf = (id: string) => {
          const { totalCoveredArea = 0, totalDuration = 0, statistics, activities = [] } = former.get(id) ?? {}
          return { totalCoveredArea, totalDuration, statistics, activities }
        }
        set(
          context,
          'items',
          found.map((implement): ListedImplement => ({ ...implement, ...workOf(implement._id) })),
        )
        set(context, 'machines', machines)
        set(
          context,
          'onlineMachines',
          machines.filter(({ tracker_id }) => tracker_id).map(({ _id }) => _id),
        )
      })
      set(context, 'failure', failure)
      if (failure?.error === 601) set(context, 'items', [])
      if (failure) return
      void context.dispatch('fetchStatistics')
      void context.dispatch('fetchTimeline')
    },

    async fetchUser(context) {
      set(context, 'user', (await answered(UsersApi.me.call()))?.answer ?? null)
    },

    async fetchStatistics(context) {
      renewDates(context)
      // the others say which implements are listed
      const { dateFrom, dateTo, confirmed } = context.state.filters
      const sums = activityQuestions.getStatisticsForImplements.call({ dateFrom, dateTo, confirmed })
      await ask(context, 'fetchingStatistics', sums, rows => {
        const sumsOf = sumsByImplement(rows)
        withWork(context, ({ _id }) => sumsOf(_id))
      })
    },

    async fetchTimeline(context) {
      await ask(context, 'fetchingTimeline', worksOf(context), works => {
        set(context, 'timelineActivitiesCount', works.length)
        withWork(context, ({ _id }) => ({
          activities: withoutOverlaps<TimelineActivity>(works.filter(work => work.implements?.includes(_id))),
        }))
      })
    },

    async changeRowsOrder(context, order: { _id: string; order: number }[]) {
      set(context, 'changingOrder', true)
      const isDone = await changed(context, MImplementsApi.changeOrder.call({ order }))
      // after a refusal too: a colleague may have taken a row away
      await context.dispatch('fetchData')
      set(context, 'changingOrder', false)
      return isDone
    },

    /** A new one stays in the list, where the next can be added. */
    async submitItem(context, item: Parameters<typeof MImplementsApi.submit.call>[0]) {
      if (!(await changed(context, MImplementsApi.submit.call(item)))) return false
      if (isOn('implements')) await context.dispatch('fetchData')
      return true
    },

    async deleteItem(context, _id: string) {
      if (!(await changed(context, MImplementsApi.remove.call({ _id })))) return false
      if (isOn('implements.edit')) await go('implements')
      if (isOn('implements')) await context.dispatch('fetchData')
      return true
    },

    async createBasicSet(context) {
      const isDone = await changed(context, MImplementsApi.createDefaultSet.call())
      if (isDone) await context.dispatch('fetchData')
      return isDone
    },
  },
}
export default implementsStore
