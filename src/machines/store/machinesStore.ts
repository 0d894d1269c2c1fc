/*
 * Holds the state and the Vuex actions of the list of machines. Loading, statistics, timeline,
 * reordering, saving and deleting run in overviewActions; this module supplies the questions to
 * put to the server and puts their answers into shape. The actions added below serve guards,
 * Bluetooth settings and additional info. Like the shared ones that change something, they go
 * through changed, which notes a refusal in the state instead of throwing.
 */
import type { Module } from 'vuex'
import { ColleaguesApi } from '../../accounts/data/colleagues.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import { activityQuestions, type MachineStatistics } from '../../activities/data/questions.ts'
import { type UserActivity, UserActivitiesApi } from '../../activities/data/userActivities.ts'
import { fieldPaths, type ModuleContext } from '../../platform/browser.ts'
import { type MImplement, MImplementsApi } from '../data/implements.ts'
import { type BluetoothSettings, type Machine, MachinesApi } from '../data/machines.ts'
import { type EditedMachine, machineChange } from './machineChange.ts'
import { changed, headerOf, type WithActivities, overviewActions, overviewState, workFilters } from './overview.ts'
import { type MachineSums, noSums, sumsByMachine } from './workSums.ts'

export type ListedMachine = WithActivities<Machine, MachineSums, MachineStatistics>

/**
 * A function and not an object, since overviewState calls it twice: filters and defaultFilters
 * then share no arrays, and a change to one leaves the other alone.
 */
const filters = () => ({
  companyBranch: [] as string[],
  activityType: null as string | null,
  machines: [] as string[],
  machinesTypes: [] as string[],
  drivers: [] as string[],
  implements: [] as string[],
  fields: [] as string[],
  ...workFilters(),
})
export type MachinesFilter = ReturnType<typeof filters>

const header = headerOf('packages.ui-machines.components.MachinesTable.headers.')
const right = { align: 'right' }
const state = () => ({
  ...overviewState<ListedMachine, MachinesFilter>(filters),
  headers: [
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
  ],
  drivers: [] as { _id: string; name: string }[],
  implements: [] as MImplement[],
  userActivities: [] as UserActivity[],
  itemsPerPage: 10,
})
export type MachinesState = ReturnType<typeof state>

type Context = ModuleContext<MachinesState, typeof fieldPaths.mutations>

const listActions = overviewActions<ListedMachine, MachinesFilter, EditedMachine>({
  list: 'machines',
  page: 'machines.edit',
  opensNew: true,
  async load() {
    // All four are asked at once, and a failure of one rejects the whole load, so the state takes
    // over all of these lists or none.
    const [items, implement, people, userActivities] = await Promise.all([
      MachinesApi.getAllMachines.call(),
      MImplementsApi.getAllImplements.call(),
      ColleaguesApi.inCompany.call(true),
      UserActivitiesApi.getUserActivities.call(),
    ])
    const drivers = people.map(person => ({ _id: person._id, name: getUserName(person) }))
    // fetchData commits each key besides items as the path of a field, so implements, drivers and
    // userActivities must be spelled as in the state.
    return { items, implements: implement, drivers, userActivities }
  },
  noSums,
  // attributes of machines say which of them are listed: no work has them
  async sums({ customAttributes: _, ...filter }) {
    // The two questions run one after the other. If either fails, nothing is added and the rows
    // keep the figures they had.
    const works = await activityQuestions.getStatisticsForMachines.call(filter)
    // These rows give the distances, those above the areas and the duration. With 3000 m of
    // 'transport' and 5000 m of other work a machine gets a totalDistance of 8000.
    const ways = await activityQuestions.getDistanceStatisticsForMachines.call(filter)
    return sumsByMachine(works, ways)
  },
  // An empty choice narrows nothing: the timeline is then asked for every listed machine,
  // otherwise for those both listed and chosen.
  chosen: filter => filter.machines,
  works: (filter, machinesList) => activityQuestions.getMachinesTimeline.call({ filters: filter, machinesList }),
  isOf: (work, id) => work.machine_id === id,
  changeOrder: order => MachinesApi.changeOrder.call({ order }),
  save: item => MachinesApi.submitMachine.call(machineChange(item)),
  remove: _id => MachinesApi.removeMachine.call({ _id }),
})

const machinesStore = {
  state,
  ...fieldPaths,
  actions: {
    ...listActions,

    // The new load of the records is awaited before this resolves with true, while sums and
    // timeline may still be on their way. After a refusal nothing is loaded.
    async bulkGuardSubmit(context: Context, { ids, guard }: Parameters<typeof MachinesApi.submitBulkGuard.call>[0]) {
      const isDone = await changed(context, MachinesApi.submitBulkGuard.call({ ids, guard }))
      if (isDone) await listActions.fetchData(context)
      return isDone
    },

    async fetchBTESettings(context: Context, _id: string): Promise<BluetoothSettings | null> {
      // One call whose promise is used twice: changed waits for its outcome, and returning it then
      // hands out the answer without asking again.
      const asked = MachinesApi.getBTESettings.call({ _id })
      return (await changed(context, asked)) ? asked : null
    },

    // Unlike bulkGuardSubmit, neither this nor submitAdditionalInfoMachine loads the list anew, so
    // the rows in the state stay as they were.
    submitBTESettings: (context: Context, machine: Parameters<typeof MachinesApi.saveBTESettings.call>[0]) =>
      changed(context, MachinesApi.saveBTESettings.call(machine)),

    submitAdditionalInfoMachine: (
      context: Context,
      machine: Parameters<typeof MachinesApi.updateAdditionalInfoMachine.call>[0],
    ) => changed(context, MachinesApi.updateAdditionalInfoMachine.call(machine)),
  },
} satisfies Module<MachinesState, unknown>
export default machinesStore
