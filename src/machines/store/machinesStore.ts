import type { Module } from 'vuex'
import { ColleaguesApi } from '../../accounts/data/colleagues.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import type { User } from '../../accounts/data/users.ts'
import { UsersApi } from '../../accounts/data/usersApi.ts'
import type { Activity } from '../../activities/data/activityRecords.ts'
import { activityQuestions, type MachineStatistics } from '../../activities/data/questions.ts'
import { ActivityFilters } from '../../activities/data/tables/activityFilters.ts'
import { type UserActivity, UserActivitiesApi } from '../../activities/data/userActivities.ts'
import { answered, currentRoute, fieldPaths, go } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import { withPreset } from '../../widgets/data/period.ts'
import { type MImplement, MImplementsApi } from '../data/implements.ts'
import { type BluetoothSettings, type Machine, MachinesApi } from '../data/machines.ts'
import { type EditedMachine, machineChange } from './machineChange.ts'
import { type MachineSums, noSums, sumsByMachine } from './machineSums.ts'
import { type Stretch, withoutOverlaps } from './overlaps.ts'
import { askedUnder, changed, renewDates, set } from './overview.ts'

export type TimelineActivity = Omit<Activity, keyof Stretch> & Stretch
/** A machine with what it did in the chosen period. */
export type ListedMachine = Machine &
  MachineSums & {
    /** By kinds of work; there once the statistics have come. */
    statistics?: Record<string, MachineStatistics>
    /** Newest first, one at a time. */
    activities?: TimelineActivity[]
  }

const filters = () =>
  withPreset(
    {
      companyBranch: [] as string[],
      activityType: null as string | null,
      machines: [] as string[],
      machinesTypes: [] as string[],
      drivers: [] as string[],
      implements: [] as string[],
      presetDate: 'yesterday',
      dateFrom: null as Date | null,
      dateTo: null as Date | null,
      fields: [] as string[],
      showTransports: false,
      confirmed: ActivityFilters.CONFIRMED,
      customAttributes: {},
    },
    'yesterday',
  )
export type MachinesFilter = ReturnType<typeof filters>

const header = (value: string, more: object = {}) => ({
  text: `packages.ui-machines.components.MachinesTable.headers.${value}`,
  value,
  ...more,
})
const right = { align: 'right' }
const headers = () => [
  header('order', { align: 'left' }),
  header('name', { align: 'left' }),
  header('tracker_id'),
  header('inspection_due_date'),
  header('totalTransportDistance', right),
  header('totalActivityDistance', right),
  header('totalDistance', right),
  header('totalCoveredArea', right),
  header('totalCroppedCoveredArea', right),
  header('totalFullArea', right),
  header('action', { ...right, sortable: false, width: '120' }),
]

const state = () => ({
  headers: headers(),
  items: [] as ListedMachine[],
  drivers: [] as { _id: string; name: string }[],
  implements: [] as MImplement[],
  userActivities: [] as UserActivity[],
  timelineActivitiesCount: 0,
  filters: filters(),
  defaultFilters: filters(),
  itemsPerPage: 10,
  changingOrder: false,
  fetchingData: false,
  fetchingStatistics: false,
  fetchingTimeline: false,
  user: null as User | null,
  /** Why the machines could not be loaded. */
  failure: undefined as Failure | undefined,
  /** Why the last change was refused: its action has then resolved with false. */
  refusal: undefined as Failure | undefined,
})
export type MachinesState = ReturnType<typeof state>

const ask = askedUnder(['fetchingData', 'fetchingStatistics', 'fetchingTimeline'])
/** The newest load of the machines: sums that come sooner would be lost. */
let machinesCame: Promise<unknown> = Promise.resolve()

const work = new Set(['statistics', 'activities', ...Object.keys(noSums())])
const workOf = (machine: Partial<ListedMachine> = {}): Partial<ListedMachine> =>
  Object.fromEntries(Object.entries(machine).filter(([name]) => work.has(name)))

const isOn = (route: string) => currentRoute().name === route

const machinesStore: Module<MachinesState, unknown> = {
  state,
  ...fieldPaths,
  actions: {
    /** Machines that are here stay in sight when the link fails, but not when they may no longer be seen. */
    async fetchData(context) {
      renewDates(context)
      const lists = Promise.all([
        MachinesApi.getAllMachines.call(),
        MImplementsApi.getAllImplements.call(),
        ColleaguesApi.inCompany.call(true),
        UserActivitiesApi.getUserActivities.call(),
        context.dispatch('fetchUser'),
      ])
      const loading = ask(context, 'fetchingData', lists, ([machines, implement, people, types]) => {
        // what is shown of their work stays until the newer figures are here
        const former = new Map(context.state.items.map(machine => [machine._id, machine]))
        set(
          context,
          'items',
          machines.map(machine => ({ ...machine, ...noSums(), ...workOf(former.get(machine._id)) })),
        )
        set(context, 'implements', implement)
        set(
          context,
          'drivers',
          people.map(person => ({ _id: person._id, name: getUserName(person) })),
        )
        set(context, 'userActivities', types)
      })
      machinesCame = loading
      void context.dispatch('fetchStatistics')
      const failure = await loading
      set(context, 'failure', failure)
      if (failure?.error === 601) set(context, 'items', [])
      if (!failure) void context.dispatch('fetchTimeline')
    },

    async fetchUser(context) {
      set(context, 'user', (await answered(UsersApi.me.call()))?.answer ?? null)
    },

    async fetchStatistics(context) {
      renewDates(context)
      // attributes of machines say which of them are listed: no work has them
      const { customAttributes: _, ...filter } = context.state.filters
      const load = async () => {
        const works = await activityQuestions.getStatisticsForMachines.call(filter)
        const ways = await activityQuestions.getDistanceStatisticsForMachines.call(filter)
        await machinesCame
        return sumsByMachine(works, ways)
      }
      await ask(context, 'fetchingStatistics', load(), sumsOf =>
        set(
          context,
          'items',
          context.state.items.map(machine => ({ ...machine, ...sumsOf(machine._id) })),
        ),
      )
    },

    async fetchTimeline(context) {
      const { filters: filter, items } = context.state
      const ids = items.map(({ _id }) => _id)
      const machinesList = filter.machines.length ? ids.filter(id => filter.machines.includes(id)) : ids
      const works = activityQuestions.getMachinesTimeline.call({ filters: filter, machinesList })
      await ask(context, 'fetchingTimeline', works, activities => {
        set(context, 'timelineActivitiesCount', activities.length)
        const timeOf = ({ _id }: ListedMachine) =>
          withoutOverlaps<TimelineActivity>(activities.filter(({ machine_id }) => machine_id === _id))
        set(
          context,
          'items',
          context.state.items.map(machine => ({ ...machine, activities: timeOf(machine) })),
        )
      })
    },

    async changeRowsOrder(context, order: { _id: string; order: number }[]) {
      set(context, 'changingOrder', true)
      const isDone = await changed(context, MachinesApi.changeOrder.call({ order }))
      // after a refusal too: a colleague may have taken a row away
      await context.dispatch('fetchData')
      set(context, 'changingOrder', false)
      return isDone
    },

    async submitItem(context, item: EditedMachine) {
      let id: string | undefined
      const { fullPath } = currentRoute()
      const save = async () => (id = await MachinesApi.submitMachine.call(machineChange(item)))
      if (!(await changed(context, save()))) return false
      // whoever has gone elsewhere meanwhile stays there
      if (!item._id && currentRoute().fullPath === fullPath) await go('machines.edit', { id })
      if (isOn('machines')) await context.dispatch('fetchData')
      return true
    },

    async deleteItem(context, _id: string) {
      if (!(await changed(context, MachinesApi.removeMachine.call({ _id })))) return false
      if (isOn('machines.edit')) await go('machines')
      if (isOn('machines')) await context.dispatch('fetchData')
      return true
    },

    async bulkGuardSubmit(context, { ids, guard }: Parameters<typeof MachinesApi.submitBulkGuard.call>[0]) {
      const isDone = await changed(context, MachinesApi.submitBulkGuard.call({ ids, guard }))
      if (isDone) await context.dispatch('fetchData')
      return isDone
    },

    async fetchBTESettings(context, _id: string): Promise<BluetoothSettings | null> {
      let found: BluetoothSettings | null = null
      await changed(
        context,
        MachinesApi.getBTESettings.call({ _id }).then(settings => void (found = settings)),
      )
      return found
    },

    submitBTESettings: (context, machine: Parameters<typeof MachinesApi.saveBTESettings.call>[0]) =>
      changed(context, MachinesApi.saveBTESettings.call(machine)),

    submitAdditionalInfoMachine: (
      context,
      machine: Parameters<typeof MachinesApi.updateAdditionalInfoMachine.call>[0],
    ) => changed(context, MachinesApi.updateAdditionalInfoMachine.call(machine)),
  },
}
export default machinesStore
