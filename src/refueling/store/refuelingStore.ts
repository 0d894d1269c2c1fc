import { subMonths } from 'date-fns/subMonths'
import type { ActionContext, Module } from 'vuex'
import type { User } from '../../accounts/data/users.ts'
import { UsersApi } from '../../accounts/data/usersApi.ts'
import { dayOf } from '../../core/data/dates.ts'
import { MachinesApi, MachinesTypes } from '../../machines/data/machines.ts'
import { answered, fieldPaths, latest } from '../../platform/browser.ts'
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
export type RefuelingFilters = ReturnType<typeof filters>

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
type Context = ActionContext<RefuelingState, unknown>

const isWaiting = ({ fuel_distribution_error: error }: Refuelling) => error === DISTRIBUTION_ERROR.MISSING_MACHINE

const set = ({ commit }: Context, path: string, value: unknown) => commit('updateField', { path, value })

/** The filters of the last month: a shorter month ends it with its last day. */
export const lastMonth = (today: Date) => ({ dateFrom: dayOf(subMonths(today, 1)), dateTo: dayOf(today) })

const opening = latest()
const asking = latest()
const counting = latest()

function failed(context: Context, failure: Failure | undefined) {
  if (!failure) return
  console.error(failure)
  set(context, 'refueling', [])
  set(context, 'failure', failure)
}

const refuelingStore: Module<RefuelingState, unknown> = {
  state,
  ...fieldPaths,
  actions: {
    /** Begins with the diesel of the last month; what else was chosen stays chosen. */
    async fetchData(context) {
      set(context, 'failure', undefined)
      set(context, 'filters', { ...context.state.filters, ...lastMonth(new Date()) })
      const isNamed = await opening(RefuelingApi.getDieselName.call(), diesel => {
        // a farm that has filled up no diesel yet sees all that it has
        set(context, 'filters', { ...context.state.filters, fuel_types: diesel ? [diesel] : [] })
      })
      if (!isNamed) return failed(context, opening.state.failure)

      const lists = Promise.all([
        MachinesApi.getAllMachines.call(),
        RefuelingApi.getDrivers.call({}),
        RefuelingApi.getFuelStations.call({}),
        RefuelingApi.getFuelTypes.call({}),
        context.dispatch('reloadUser'),
        context.dispatch('fetchRefueling'),
      ])
      await opening(lists, ([machines, driversItems, fuelStationsItems, fuelTypesItems]) =>
        set(context, 'filtersItems', {
          ...context.state.filtersItems,
          machinesItems: machines.map(({ _id, name }) => ({ text: name ?? '', value: _id })),
          driversItems,
          fuelStationsItems,
          fuelTypesItems,
        }),
      )
      failed(context, opening.state.failure)
    },

    async fetchRefueling(context) {
      set(context, 'fetchingData', true)
      const filter = context.state.filters
      const fillings = RefuelingApi.filterRefueling.call({ filter })
      const all = filter.show_only_paired
        ? RefuelingApi.filterRefueling.call({ filter: { ...filter, show_only_paired: false } })
        : fillings
      // the list doesn't wait for it, and is whole without it
      void counting(all, found => set(context, 'waiting', found.filter(isWaiting).length))
      const isTaken = await asking(fillings, found => {
        set(context, 'refueling', found)
        set(context, 'failure', undefined)
      })
      failed(context, asking.state.failure)
      // a newer question still has its answer to come
      if (isTaken || asking.state.failure) set(context, 'fetchingData', false)
    },

    async reloadUser(context) {
      const found = await answered(UsersApi.me.call())
      if (found) set(context, 'user', found.answer ?? null)
    },
  },
}
export default refuelingStore
