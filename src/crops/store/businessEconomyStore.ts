import { markRaw } from 'vue'
import type { GetterTree, Module, MutationTree } from 'vuex'
import { ActivitiesApi } from '../../activities/data/activities.ts'
import { type HourlyPrice, HourlyPricesApi } from '../../accounts/data/hourlyPrices.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { EagriCropsApi } from '../../eagri/data/codeLists/crops.ts'
import { MachinesApi } from '../../machines/data/machines.ts'
import { latest, type ModuleContext } from '../../platform/browser.ts'
import { type Failure, textTable, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { type CropOfWorks, CropsOfWorksApi } from '../../reports/data/cropsOfWorks.ts'
import { ItemMovesApi } from '../../stores/data/itemMovesApi.ts'
import type { StoreItem } from '../../stores/data/storeItems.ts'
import { StoreItemsApi } from '../../stores/data/storeItemsApi.ts'
import {
  type CropEconomics,
  emptyRows,
  filledRows,
  restOf,
  salesByCrop,
  type SalesGroup,
  worksByCrop,
} from '../data/economics/cropRows.ts'
import { EconomicsApi, type PricedMove } from '../data/economics/economicsApi.ts'
import { cardsWithoutPrice, worksWithoutStore } from '../data/economics/missingPrices.ts'
import { hourlyRates, wagesOf } from '../data/economics/labour.ts'
import { cropsOnLand, type GrownCrop, onItsLand } from '../data/economics/land.ts'
import { atWork, depreciationShare, insuranceCosts, type WorkingMachine } from '../data/economics/machineCosts.ts'
import {
  type ActivityToPrice,
  type PricedActivity,
  type PriceList,
  priceWork,
} from '../data/economics/activityCosts.ts'
import { worksOf } from '../data/economics/works.ts'
import { businessEconomyMutationTypes as type } from './mutationTypes.ts'

interface Period {
  dateFrom: Date
  dateTo: Date
}

const state = () => ({
  activities: [] as readonly (ActivityToPrice | PricedActivity)[],
  /** Works of the next period that had begun before the last one of this had ended. */
  worksBeside: [] as Parameters<typeof wagesOf>[0],
  hourlyPrices: [] as readonly HourlyPrice[],
  /** Kč that each machine's insurance comes to in the period. */
  insurancePrices: new Map<string, number>(),
  fieldCrops: [] as readonly GrownCrop[],
  cropsOfWorks: [] as readonly CropOfWorks[],
  itemMoves: [] as readonly PricedMove[],
  storeItems: new Map<string, StoreItem>(),
  cropsPrices: new Map<string, CropEconomics>(),
  /** What no crop bears. */
  rest: undefined as Omit<CropEconomics, 'name' | 'id'> | undefined,
  /** Cards on which prices are missing that the figures need. */
  unpriced: [] as readonly StoreItem[],
  /** How many works used something that was taken from no store, and costs nothing here. */
  withoutStore: 0,
  machines: new Map<string, WorkingMachine>(),
  sales: new Map<string | null, SalesGroup>(),
  /** What is being done; empty when nothing is, and after a failure the sentence that says so. */
  loading: '',
  /** Why the last load has ended before its end. */
  failure: undefined as Failure | undefined,
})
export type BusinessEconomyState = ReturnType<typeof state>

const message = textTable('packages.ui-vue-store.components.businessEconomyStore.messages.', [
  'machinesLoad',
  'activitiesLoad',
  'hourPriceLoad',
  'cropLoad',
  'storeLoad',
  'storeMovesLoad',
  'salesLoad',
  'priceCount',
  'cropPriceCount',
  'error',
])

/** Whoever may not see machines works out costs without what they lose in value and cost in insurance. */
export const maySeeMachines = (): boolean => userIsInRoleOrIsCompanyAdmin('machines.view')

const byId = <D extends { _id: string }>(documents: readonly D[]) => new Map(documents.map(each => [each._id, each]))

/** Thousands of records that nobody changes in place would only be slowed down by being watched. */
const hold =
  <K extends keyof BusinessEconomyState>(member: K) =>
  (state: BusinessEconomyState, value: BusinessEconomyState[K]): void =>
    void (state[member] = value && typeof value === 'object' ? markRaw(value) : value)

const mutations = {
  [type.SET_ACTIVITIES]: hold('activities'),
  [type.SET_WORKS_BESIDE]: hold('worksBeside'),
  [type.SET_HOURLY_PRICES]: hold('hourlyPrices'),
  [type.SET_INSURANCE_PRICES]: hold('insurancePrices'),
  [type.SET_LOADING]: hold('loading'),
  [type.SET_FAILURE]: hold('failure'),
  [type.SET_ITEM_MOVES]: hold('itemMoves'),
  [type.SET_CROPS_PRICES]: hold('cropsPrices'),
  [type.SET_REST]: hold('rest'),
  [type.SET_UNPRICED]: hold('unpriced'),
  [type.SET_WITHOUT_STORE]: hold('withoutStore'),
  [type.SET_SALES]: hold('sales'),
  [type.SET_STORE_ITEMS]: hold('storeItems'),
  [type.SET_MACHINES]: hold('machines'),
  [type.UPDATE_MACHINE]: (state, machine: WorkingMachine) =>
    void (state.machines = markRaw(new Map(state.machines).set(machine._id, machine))),
  [type.SET_FIELD_CROPS]: hold('fieldCrops'),
  [type.SET_CROPS_OF_WORKS]: hold('cropsOfWorks'),
} satisfies MutationTree<BusinessEconomyState>
type Context = ModuleContext<BusinessEconomyState, typeof mutations>

const getters = {
  priceByDateAndUserId: state => hourlyRates(state.hourlyPrices),
  /** Asked with a work, which has its date. */
  cropByDateAndLandArea: state => cropsOnLand(state.cropsOfWorks),
  storePriceByItemMove(state) {
    const prices = new Map(
      state.itemMoves.map(move => [move._id, move.prices.reduce((sum, { price }) => round(sum + price, 2), 0)]),
    )
    return (id: string) => prices.get(id) ?? 0
  },
  cropIdByStoreItemId: state => (id: string) => state.storeItems.get(id)?.crop_id ?? null,
  saleByCropId:
    state =>
    (id: string): SalesGroup =>
      state.sales.get(id) ?? { price: 0, items: [] },
  machineById: state => (id: string) => state.machines.get(id) ?? null,
  insuranceByMachineId: state => (id: string) => state.insurancePrices.get(id) ?? 0,
  amortization: state => (id: string, year: number, area: number) =>
    depreciationShare(state.machines.get(id), year, area),
} satisfies GetterTree<BusinessEconomyState, unknown>

const asking = latest()

/** Each is true once it is done. They build on one another, in this order. */
const steps = {
  loadMachines: ({ commit }: Context) =>
    asking(maySeeMachines() ? MachinesApi.getAllMachines.call({ removed: true }) : Promise.resolve([]), machines =>
      commit(type.SET_MACHINES, byId(machines)),
    ),
  loadInsurancePrices: ({ commit }: Context, period: Period) =>
    asking(EconomicsApi.getInsurancePrices.call(period), prices =>
      commit(type.SET_INSURANCE_PRICES, insuranceCosts(prices, period.dateFrom, period.dateTo)),
    ),
  loadActivities: ({ commit, state }: Context, period: Period) =>
    asking(worksOf(period, ActivitiesApi.findByDates.call), ({ works: activities, beside }) => {
      const machines = atWork(state.machines, activities, period.dateFrom, period.dateTo)
      for (const machine of machines) commit(type.UPDATE_MACHINE, machine)
      commit(type.SET_WITHOUT_STORE, worksWithoutStore(activities))
      commit(type.SET_ACTIVITIES, activities.map(onItsLand))
      commit(type.SET_WORKS_BESIDE, beside)
    }),
  loadHourlyPrices({ commit, state }: Context, { dateFrom, dateTo }: Period) {
    // a night's work may end by the rates of the next day
    const end = state.activities.reduce((latest, { to_date }) => (to_date > latest ? to_date : latest), dateTo)
    return asking(HourlyPricesApi.getPricesByDate.call({ dateFrom, dateTo: end }), prices =>
      commit(type.SET_HOURLY_PRICES, prices),
    )
  },
  loadFieldCrops: ({ commit }: Context, period: Period) =>
    asking(
      Promise.all([EconomicsApi.getGrownCrops.call(period), CropsOfWorksApi.getCropsOfWorks.call(period)]),
      ([crops, ofWorks]) => {
        commit(type.SET_CROPS_PRICES, emptyRows(crops))
        commit(type.SET_FIELD_CROPS, crops)
        commit(type.SET_CROPS_OF_WORKS, ofWorks)
      },
    ),
  loadStoreItems: ({ commit }: Context) =>
    asking(StoreItemsApi.getStoreItems.call({ removed: true }), items => commit(type.SET_STORE_ITEMS, byId(items))),
  loadItemMoves: ({ commit }: Context, period: Period, pricing = EconomicsApi.getPricedMoves.call(period)) =>
    asking(pricing, moves => commit(type.SET_ITEM_MOVES, moves)),
  loadSales({ commit, state }: Context, period: Period) {
    const { cropsPrices, fieldCrops } = state
    async function find() {
      const sales = salesByCrop(await ItemMovesApi.getSales.call(period), getters.cropIdByStoreItemId(state))
      // what was harvested before the period, and grew on no field in it
      const sold = [...sales.keys()].flatMap(id => (id !== null && !cropsPrices.has(id) ? [id] : []))
      return { sales, names: sold.length ? await EagriCropsApi.getCropsNames.call(sold) : [] }
    }
    return asking(find(), ({ sales, names }) => {
      commit(type.SET_SALES, sales)
      const formerly = names.map(([crop_id, crop_name]) => ({ crop_id, crop_name }))
      commit(type.SET_CROPS_PRICES, emptyRows([...fieldCrops, ...formerly]))
    })
  },

  calculatePriceOfActivities({ commit, state }: Context): boolean {
    const prices: PriceList = {
      wages: wagesOf([...state.activities, ...state.worksBeside], getters.priceByDateAndUserId(state)),
      cropsOf: getters.cropByDateAndLandArea(state),
      priceOfMove: getters.storePriceByItemMove(state),
      machineById: getters.machineById(state),
      insuranceOf: getters.insuranceByMachineId(state),
    }
    commit(
      type.SET_ACTIVITIES,
      state.activities.map(work => priceWork(work, prices)),
    )
    return true
  },
  calculateCropsPrices({ commit, state }: Context): boolean {
    const works = state.activities as readonly PricedActivity[]
    const rows = filledRows(state.cropsPrices, worksByCrop(works, getters.saleByCropId(state)), state.sales)
    commit(type.SET_REST, restOf(works, state.sales, rows))
    commit(type.SET_CROPS_PRICES, rows)
    const unpriced = cardsWithoutPrice(works, state.itemMoves, state.sales)
    commit(
      type.SET_UNPRICED,
      unpriced.flatMap(id => state.storeItems.get(id) ?? []),
    )
    return true
  },
}

/** What is said while a step is under way. */
const messageOf = {
  loadMachines: 'machinesLoad',
  loadInsurancePrices: 'machinesLoad',
  loadActivities: 'activitiesLoad',
  loadHourlyPrices: 'hourPriceLoad',
  loadFieldCrops: 'cropLoad',
  loadStoreItems: 'storeLoad',
  loadItemMoves: 'storeMovesLoad',
  loadSales: 'salesLoad',
  calculatePriceOfActivities: 'priceCount',
  calculateCropsPrices: 'cropPriceCount',
} as const

let loads = 0

const businessEconomyStore = {
  state,
  mutations,
  getters,
  actions: {
    /** False when a step has failed, or a newer load has begun. */
    async loadData(context: Context, { dateFrom, dateTo }: Period): Promise<boolean> {
      const { commit } = context
      const load = ++loads
      const period = { dateFrom: startOfDay(dateFrom), dateTo: endOfDay(dateTo) }
      commit(type.SET_FAILURE, undefined)
      // the longest answer, which waits for nothing; a failure is told when its turn comes
      const pricing = EconomicsApi.getPricedMoves.call(period)
      pricing.catch(() => undefined)
      for (const step of Object.keys(steps) as (keyof typeof steps)[]) {
        commit(type.SET_LOADING, message(messageOf[step]))
        const isDone = await steps[step](context, period, pricing)
        if (load !== loads) return false
        if (isDone) continue
        // figures of this period and the last one together would be worse than none
        commit(type.SET_FAILURE, asking.state.failure)
        commit(type.SET_LOADING, message('error'))
        return false
      }
      commit(type.SET_LOADING, '')
      return true
    },
    ...steps,
  },
} satisfies Module<BusinessEconomyState, unknown>
export default businessEconomyStore
