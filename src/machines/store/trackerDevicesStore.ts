/*
 * Keeps one page of tracker devices, which the server sorts and cuts. getTrackers first writes the
 * wanted pagination into the state and then asks with what the state holds, so the table and the
 * question agree.
 */
import type { Module, MutationTree } from 'vuex'
import { latest, type ModuleContext, put } from '../../platform/browser.ts'
import { type TrackerDevice, TrackerDevicesApi } from '../data/trackerDevices.ts'
import { nameGetters, pagedState, type Pagination, pagination } from './pagedTable.ts'

const state = () => pagedState<TrackerDevice>('created', 10)
export type TrackerDevicesState = ReturnType<typeof state>

/**
 * Shared by all calls of getTrackers, because only the newest question counts when pages are
 * turned quickly.
 */
const asking = latest()

const mutations = {
  setItems: put('items'),
  setTotalItems: put('totalItems'),
  // The old page number belongs to another list and could lie past the end of this one. Nothing is
  // fetched here; that takes a dispatch of getTrackers.
  setShowArchived(to, showArchived: boolean) {
    to.showArchived = showArchived
    to.page = 1
  },
  setSortBy: put('sortBy'),
  setDescending: put('sortDesc'),
  setRowsPerPage: put('itemsPerPage'),
  setLoading: put('loading'),
  setPage: put('page'),
  setPagination: (to, asked: Pagination) => void Object.assign(to, pagination(asked)),
  setFailure: put('failure'),
} satisfies MutationTree<TrackerDevicesState>
type Context = ModuleContext<TrackerDevicesState, typeof mutations>

/** The inventory of GPS units, which the service's own staff sees. */
const trackerDevicesStore = {
  state,
  getters: { ...nameGetters, pagination },
  mutations,
  actions: {
    async getTrackers({ commit, state: now }: Context, asked?: Pagination) {
      commit('setLoading', true)
      if (asked) commit('setPagination', asked)
      // Read after the commit above, so it has the new pagination; without one the current page is
      // asked for again.
      const request = { showArchived: now.showArchived, ...pagination(now) }
      await asking(TrackerDevicesApi.getTrackers.call(request), ({ items, totalItems }) => {
        commit('setItems', items)
        commit('setTotalItems', totalItems)
      })
      const { ready, failure } = asking.state
      if (failure) console.error(failure)
      commit('setFailure', failure)
      // With neither set, a newer question is still open, and its own call lowers the flag.
      if (ready || failure) commit('setLoading', false)
    },
  },
} satisfies Module<TrackerDevicesState, unknown>
export default trackerDevicesStore
