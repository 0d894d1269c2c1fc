import type { Module } from 'vuex'
import { maySeeWages } from '../../accounts/data/hourlyPrices.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { element } from '../../core/data/objects.ts'
import { latest, put } from '../../platform/browser.ts'
import { type Failure, textTable } from '../../platform/data.ts'
import { AttendanceApi } from '../data/attendance.ts'
import { type Attendance, type PaidAttendance, priceAttendance } from '../data/attendancePay.ts'
import { AGGREGATION, aggregateAttendance, type Aggregation, attendanceCsv } from '../data/attendanceRows.ts'
import { attendanceListMutationTypes as type } from './mutationTypes.ts'
import type { UsersState } from './usersStore.ts'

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

/** The attendance of one person over a period, with what it earns. */
const attendanceListStore: Module<AttendanceListState, unknown> = {
  state,
  getters: {
    getField: from => (path: string) => element(from, path),
    totalWorked: ({ items }) => sum(items, 'duration'),
    totalPay: ({ items }) => sum(items, 'pay'),
    aggregatedTypes: () =>
      (['all', 'daily', 'weekly', 'monthly'] as const).map(value => ({ name: aggregationName(value), value })),
    aggregatedItems: ({ items, aggregationType }) => aggregateAttendance(items, aggregationType),
    csv: ({ aggregationType, userId }, { aggregatedItems }: { aggregatedItems: readonly PaidAttendance[] }) =>
      attendanceCsv(aggregatedItems, aggregationType, maySeeWages(userId)),
  },
  mutations: {
    updateField(to, { path, value }: { path: keyof AttendanceListState; value: never }) {
      to[path] = value
    },
    [type.SET_ITEMS]: put('items'),
    [type.SET_AGGREGTION_TYPE]: put('aggregationType'),
    [type.SET_LOADING]: put('loading'),
  },
  actions: {
    /** Prices nothing yet. */
    async loadRecords({ commit, state: now }, { userId, from, to }: Asked) {
      const keep = (path: keyof AttendanceListState, value: unknown) => commit('updateField', { path, value })
      if (!userId) return void commit(type.SET_LOADING, false)
      commit(type.SET_LOADING, true)
      // nobody's pay stands under another's name, not even while it loads
      const forget = () => {
        keep('rawItems', [])
        commit(type.SET_ITEMS, [])
      }
      if (userId !== now.userId) forget()
      keep('userId', userId)
      keep('failure', undefined)
      const asked = AttendanceApi.getRecords.call({ userId, from: startOfDay(from), to: endOfDay(to) })
      const isNewest = await asking(asked, records => keep('rawItems', records))
      const { failure } = asking.state
      if (failure) {
        forget()
        keep('failure', failure)
      }
      if (isNewest || failure) commit(type.SET_LOADING, false)
      return isNewest ? now.rawItems : undefined
    },

    /** Anew after each change of the person's rates, too. */
    decorateItems({ commit, state: now, rootState }) {
      const { hourlyPrices } = (rootState as { usersStore: UsersState }).usersStore
      const copies = now.rawItems.map(record => ({ ...record }))
      commit(type.SET_ITEMS, priceAttendance(copies, hourlyPrices))
    },
  },
}
export default attendanceListStore
