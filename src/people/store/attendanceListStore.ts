import type { Module, MutationTree } from 'vuex'
import { maySeeWages } from '../../accounts/data/hourlyPrices.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { fieldPaths, latest, type ModuleContext, put, stateOf } from '../../platform/browser.ts'
import { type Failure, textTable } from '../../platform/data.ts'
import { AttendanceApi } from '../data/attendance.ts'
import { type Attendance, type PaidAttendance, priceAttendance } from '../data/attendancePay.ts'
import { AGGREGATION, aggregateAttendance, type Aggregation, attendanceCsv } from '../data/attendanceRows.ts'
import { attendanceListMutationTypes as type } from './mutationTypes.ts'

const state = () => ({
  loading: false,
  aggregationTypes: AGGREGATION,
  aggregationType: '' as Aggregation,
  /** As the server has answered them. */
  rawItems: [] as Attendance[],
  /** The same with what they earn. */
  items: [] as PaidAttendance[],
  /** Whose they are. */
  userId: undefined as string | undefined,
  /** Why they have not come. */
  failure: undefined as Failure | undefined,
})
export type AttendanceListState = ReturnType<typeof state>

/** A day as a date field hands it over, or an instant of it; the period holds whole days. */
interface Asked {
  userId?: string
  from: Date | string
  to: Date | string
}

const aggregationName = textTable('common.shortAggregationTypes.', ['all', 'daily', 'weekly', 'monthly'])
const sum = (items: readonly PaidAttendance[], of: 'duration' | 'pay') =>
  items.reduce((total, item) => total + item[of], 0)

const asking = latest()

const mutations = {
  ...fieldPaths.mutations,
  [type.SET_ITEMS]: put('items'),
  [type.SET_AGGREGTION_TYPE]: put('aggregationType'),
  [type.SET_LOADING]: put('loading'),
  setRawItems: put('rawItems'),
  setUserId: put('userId'),
  setFailure: put('failure'),
} satisfies MutationTree<AttendanceListState>
type Context = ModuleContext<AttendanceListState, typeof mutations>

/** The attendance of one person over a period, with what it earns. */
const attendanceListStore = {
  state,
  getters: {
    ...fieldPaths.getters,
    totalWorked: ({ items }) => sum(items, 'duration'),
    totalPay: ({ items }) => sum(items, 'pay'),
    aggregatedTypes: () =>
      (['all', 'daily', 'weekly', 'monthly'] as const).map(value => ({ name: aggregationName(value), value })),
    aggregatedItems: ({ items, aggregationType }) => aggregateAttendance(items, aggregationType),
    csv: ({ aggregationType, userId }, { aggregatedItems }: { aggregatedItems: readonly PaidAttendance[] }) =>
      attendanceCsv(aggregatedItems, aggregationType, maySeeWages(userId)),
  },
  mutations,
  actions: {
    /** Prices nothing yet. */
    async loadRecords({ commit, state: now }: Context, { userId, from, to }: Asked) {
      if (!userId) return void commit(type.SET_LOADING, false)
      commit(type.SET_LOADING, true)
      // nobody's pay stands under another's name, not even while it loads
      const forget = () => {
        commit('setRawItems', [])
        commit(type.SET_ITEMS, [])
      }
      if (userId !== now.userId) forget()
      commit('setUserId', userId)
      commit('setFailure', undefined)
      const asked = AttendanceApi.getRecords.call({ userId, from: startOfDay(from), to: endOfDay(to) })
      const isNewest = await asking(asked, records => commit('setRawItems', records))
      const { failure } = asking.state
      if (failure) {
        forget()
        commit('setFailure', failure)
      }
      if (isNewest || failure) commit(type.SET_LOADING, false)
      return isNewest ? now.rawItems : undefined
    },

    /** Anew after each change of the person's rates, too. */
    decorateItems({ commit, state: now }: Context) {
      const copies = now.rawItems.map(record => ({ ...record }))
      commit(type.SET_ITEMS, priceAttendance(copies, stateOf('usersStore').hourlyPrices))
    },
  },
} satisfies Module<AttendanceListState, unknown>
export default attendanceListStore
