/*
 * Holds the list of implements with the work of each in the chosen period. The loading, filtering,
 * saving and deleting come from the shared overview actions, which get here the calls and rules
 * that are particular to implements. The component reads the state and changes it through the
 * field path mutations. Creating the basic set is the one action added here, and it reloads the
 * list through the same shared fetchData.
 */
import type { Module } from 'vuex'
import { activityQuestions, type ImplementStatistics } from '../../activities/data/questions.ts'
import { fieldPaths, type ModuleContext } from '../../platform/browser.ts'
import { type MImplement, MImplementsApi } from '../data/implements.ts'
import { type Machine, MachinesApi } from '../data/machines.ts'
import { changed, headerOf, type WithActivities, overviewActions, overviewState, workFilters } from './overview.ts'
import { type ImplementSums, noWork, sumsByImplement } from './workSums.ts'

export type ListedImplement = WithActivities<MImplement, ImplementSums, ImplementStatistics>

/**
 * A function, so that each call gives new arrays and objects and no two holders share a filter.
 */
const filters = () => ({ implements: [] as string[], activityType: null as string | null, ...workFilters() })
export type ImplementsFilter = ReturnType<typeof filters>

const header = headerOf('packages.ui-machines.components.ImplementsTable.headers.')
const right = { align: 'right' }
const state = () => ({
  ...overviewState<ListedImplement, ImplementsFilter>(filters),
  headers: [
    header('order', { align: 'left' }),
    header('name', { align: 'left' }),
    header('tracker_id'),
    header('inspection_due_date'),
    header('width', right),
    header('totalDuration', right),
    header('totalCoveredArea', right),
    header('action', { ...right, sortable: false, width: '120' }),
  ],
  machines: [] as Machine[],
  /** Ids of the machines that can see an implement's chip. */
  onlineMachines: [] as string[],
})
export type ImplementsState = ReturnType<typeof state>

const listActions = overviewActions<
  ListedImplement,
  ImplementsFilter,
  Parameters<typeof MImplementsApi.submit.call>[0]
>({
  list: 'implements',
  page: 'implements.edit',
  // Both lists are asked for at once, and a failure of either fails the whole load. An empty
  // tracker_id counts as none, so such a machine is not online.
  async load() {
    const [items, machines] = await Promise.all([
      MImplementsApi.getAllImplements.call(),
      MachinesApi.getAllMachines.call(),
    ])
    return { items, machines, onlineMachines: machines.filter(one => one.tracker_id).map(({ _id }) => _id) }
  },
  noSums: noWork,
  // the other filters say which implements are listed
  sums: async ({ dateFrom, dateTo, confirmed }) =>
    sumsByImplement(await activityQuestions.getStatisticsForImplements.call({ dateFrom, dateTo, confirmed })),
  chosen: filter => filter.implements,
  works: (filter, implementsList) => activityQuestions.getImplementsTimeline.call({ filters: filter, implementsList }),
  // A work without a list of implements belongs to none of them.
  isOf: (work, id) => !!work.implements?.includes(id),
  changeOrder: order => MImplementsApi.changeOrder.call({ order }),
  save: item => MImplementsApi.submit.call(item),
  remove: _id => MImplementsApi.remove.call({ _id }),
})

const implementsStore = {
  state,
  ...fieldPaths,
  actions: {
    ...listActions,

    // Resolves to false when the set was refused, and then the list is not asked for again;
    // otherwise it resolves once the list has been fetched.
    async createBasicSet(context: ModuleContext<ImplementsState, typeof fieldPaths.mutations>) {
      const isDone = await changed(context, MImplementsApi.createDefaultSet.call())
      if (isDone) await listActions.fetchData(context)
      return isDone
    },
  },
} satisfies Module<ImplementsState, unknown>
export default implementsStore
