import { subMonths } from 'date-fns/subMonths'
import type { Module, MutationTree } from 'vuex'
import type { User } from '../../accounts/data/users.ts'
import { UsersApi } from '../../accounts/data/usersApi.ts'
import { dayOf } from '../../core/data/dates.ts'
import { MachinesApi, MachinesTypes } from '../../machines/data/machines.ts'
import { answered, fieldPaths, latest, type ModuleContext } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import { RefuelingApi, type Refuelling } from '../data/refueling.ts'
import { DISTRIBUTION_ERROR } from '../data/schemas/refueling.ts'

/** Nothing is left out. */
const defaultFilters = () => ({
  machines: [] as string[],
  machines_types: [] as string[],
  drivers: [] as string[],
  fuel_stations: [] as string[],
  fuel_types: [] as string[],
  show_only_paired: false,
})
/** What the list begins with. Days are written "2026-05-15". */
const filters = () => ({
  dateFrom: null as string | null,
  dateTo: null as string | null,
  ...defaultFilters(),
  show_only_paired: true,
})

const filtersItems = () => ({
  machinesItems: [] as { text: string; value: string }[],
  machinesTypesItems: MachinesTypes.TYPES as readonly { text: string; value: string }[],
  driversItems: [] as string[],
  fuelStationsItems: [] as string[],
  fuelTypesItems: [] as string[],
})
export type RefuelingFiltersItems = ReturnType<typeof filtersItems>

const state = () => ({
  refueling: [] as Refuelling[],
  /** How many fillings of the same choice nobody has paired yet, whether they are shown or not. */
  waiting: 0,
  /** Whose choice of columns the table follows. */
  user: null as User | null,
  filters: filters(),
  defaultFilters: defaultFilters(),
  filtersItems: filtersItems(),
  fetchingData: false,
  /** Why the fillings could not be loaded. */
  failure: undefined as Failure | undefined,
})
export type RefuelingState = ReturnType<typeof state>

const mutations = {
  ...fieldPaths.mutations,
  write: (now, values: Partial<RefuelingState>) => void Object.assign(now, values),
} satisfies MutationTree<RefuelingState>
type Context = ModuleContext<RefuelingState, typeof mutations>

const isWaiting = ({ fuel_distribution_error: error }: Refuelling) => error === DISTRIBUTION_ERROR.MISSING_MACHINE

/** The filters of the last month: a shorter month ends it with its last day. */
export const lastMonth = (today: Date) => ({ dateFrom: dayOf(subMonths(today, 1)), dateTo: dayOf(today) })

const opening = latest()
const asking = latest()
const counting = latest()

function failed({ commit }: Context, failure: Failure | undefined): void {
  if (!failure) return
  console.error(failure)
  commit('write', { refueling: [], failure })
}

/** Begins with the diesel of the last month; what else was chosen stays chosen. */
async function fetchData(context: Context): Promise<void> {
  const { state: now, commit } = context
  commit('write', { failure: undefined, filters: { ...now.filters, ...lastMonth(new Date()) } })
  const isNamed = await opening(RefuelingApi.getDieselName.call(), diesel => {
    // a farm that has filled up no diesel yet sees all that it has
    commit('write', { filters: { ...now.filters, fuel_types: diesel ? [diesel] : [] } })
  })
  if (!isNamed) return failed(context, opening.state.failure)

  const lists = Promise.all([
    MachinesApi.getAllMachines.call(),
    RefuelingApi.getDrivers.call({}),
    RefuelingApi.getFuelStations.call({}),
    RefuelingApi.getFuelTypes.call({}),
    reloadUser(context),
    fetchRefueling(context),
  ])
  await opening(lists, ([machines, driversItems, fuelStationsItems, fuelTypesItems]) => {
    const machinesItems = machines.map(({ _id, name }) => ({ text: name ?? '', value: _id }))
    const { machinesTypesItems } = now.filtersItems
    commit('write', {
      filtersItems: { machinesItems, machinesTypesItems, driversItems, fuelStationsItems, fuelTypesItems },
    })
  })
  failed(context, opening.state.failure)
}

async function fetchRefueling(context: Context): Promise<void> {
  const { state: now, commit } = context
  commit('write', { fetchingData: true })
  const filter = now.filters
  const fillings = RefuelingApi.filterRefueling.call({ filter })
  const all = filter.show_only_paired
    ? RefuelingApi.filterRefueling.call({ filter: { ...filter, show_only_paired: false } })
    : fillings
  // the list doesn't wait for it, and is whole without it
  void counting(all, found => commit('write', { waiting: found.filter(isWaiting).length }))
  const isTaken = await asking(fillings, refueling => commit('write', { refueling, failure: undefined }))
  failed(context, asking.state.failure)
  // a newer question still has its answer to come
  if (isTaken || asking.state.failure) commit('write', { fetchingData: false })
}

async function reloadUser({ commit }: Context): Promise<void> {
  const found = await answered(UsersApi.me.call())
  if (found) commit('write', { user: found.answer ?? null })
}

const refuelingStore = {
  state,
  getters: fieldPaths.getters,
  mutations,
  actions: { fetchData, fetchRefueling, reloadUser },
} satisfies Module<RefuelingState, unknown>
export default refuelingStore
