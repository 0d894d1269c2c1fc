import { effectScope, watchEffect } from 'vue'
import type { Module } from 'vuex'
import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { kept } from '../../machines/data/ownership.ts'
import { subscribeByName } from '../../platform/browser.ts'
import { call, collections, Failure, t } from '../../platform/data.ts'
import { inputTypes } from '../../core/data/tables/inputTypes.ts'
// declares questions that are asked by name below
import '../../fields/data/fieldQuestions.ts'
import { ALL, noActivityFilters } from '../data/activityFilters.ts'
import { type Filters, withFreshDates } from '../data/filters.ts'
import { type FilterSet, FilterSetsApi, type GivenFilterSet } from '../data/filterSets.ts'
import { filterSetsMutationTypes as type } from './mutationTypes.ts'

interface Choice {
  label: string
  value: string
}

const state = () => ({
  /** The saved set that is chosen in the bar of the activities. */
  filterSet: null as FilterSet | null,
  filterSetTitle: '',
  filters: noActivityFilters(),
  customers: [] as Choice[],
  departments: [] as { name: string; _id: string }[],
  customersCid: [] as Choice[],
  activityTypes: [] as Choice[],
  customObjectTypes: [] as unknown[],
  machines: [] as Choice[],
  fields: [] as unknown[],
  users: [] as Choice[],
  inputTypes: [] as Choice[],
  customObjects: [] as { _id: string; name: string }[],
  districts: [] as { nazev: string; kod_ku: string }[],
  fieldSearchDialog: { show: false },
})
export type FilterSetsState = ReturnType<typeof state>

/** Puts what is committed in its place in the state. */
const set =
  <K extends keyof FilterSetsState>(member: K) =>
  (to: FilterSetsState, value: FilterSetsState[K]) =>
    void (to[member] = value)

/** The list of choices stays as it was when its question fails. */
async function ask<Answer>(method: string, use: (answer: Answer) => void, ...args: unknown[]): Promise<void> {
  try {
    const answer = (await call(method, ...args)) as Answer | undefined
    if (answer) use(answer)
  } catch (failure) {
    // not every user may see what each list offers, nor has every farm all of it
    if (!(failure instanceof Failure && [404, 601].includes(Number(failure.error)))) console.error(failure)
  }
}

let machinesAreFollowed = false

const filterSetsStore: Module<FilterSetsState, unknown> = {
  namespaced: true,
  state,
  mutations: {
    [type.SET_FILTER_SET]: set('filterSet'),
    [type.SET_FILTER_SET_TITLE]: set('filterSetTitle'),
    [type.SET_FILTERS]: set('filters'),
    [type.SET_CUSTOMERS]: set('customers'),
    [type.SET_DEPARTMENTS]: set('departments'),
    [type.SET_CUSTOMERS_CID]: set('customersCid'),
    [type.SET_ACTIVITY_TYPES]: set('activityTypes'),
    [type.SET_CUSTOM_OBJECT_TYPES]: set('customObjectTypes'),
    [type.SET_MACHINES]: set('machines'),
    [type.SET_FIELDS]: set('fields'),
    [type.SET_USERS]: set('users'),
    [type.SET_INPUT_TYPES]: set('inputTypes'),
    [type.SET_CUSTOM_OBJECTS]: set('customObjects'),
    [type.SET_DISTRICTS]: set('districts'),
    [type.SET_FIELD_SEARCH_DIALOG_SHOW]: (to, show: boolean) => void (to.fieldSearchDialog.show = show),
    [type.SET_RESET_FIELDS]: to => void (to.filters = { ...to.filters, fields: [] }),
  },
  actions: {
    async saveFilterSet(_, given: GivenFilterSet): Promise<Partial<FilterSet> | undefined> {
      try {
        return await FilterSetsApi.createOrUpdateFilterSet.call(given)
      } catch (failure) {
        console.error(failure)
        return undefined
      }
    },
    async removeFilterSet(_, _id: string) {
      await FilterSetsApi.removeFilterSet.call({ _id }).catch(console.error)
    },

    getCustomers: ({ commit }) =>
      ask<string[]>('Orvana_Fields_GetCustomers', names => {
        if (!names.length) return
        const all = { label: t('widgets.filters.allCustomers'), value: ALL }
        commit(type.SET_CUSTOMERS, [all, ...names.map(name => ({ label: name, value: name }))])
      }),
    async getDepartments({ commit }) {
      const asked = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false], totalItems: 0 }
      const { items } = (await call('Orvana_Departments_FindDepartmentsByFilters', asked)) as { items: object[] }
      commit(type.SET_DEPARTMENTS, [{ name: t('widgets.filters.allDepartments'), _id: ALL }, ...items])
    },
    getCustomersCid: ({ commit }) =>
      ask<{ name: string; cid?: string }[]>('Orvana_Fields_GetCustomersCid', customers =>
        commit(
          type.SET_CUSTOMERS_CID,
          customers.map(({ name, cid = '' }) => ({
            label: t('widgets.filters.customerCid', { name, cid }),
            value: cid,
          })),
        ),
      ),
    getActivityTypes: ({ commit }) =>
      ask<Choice[]>('Orvana_Activities_GetActivityTypesOptions', options => {
        const all = { label: t('packages.ui-vue-store.components.filterSetsStore.labels.all'), value: ALL }
        const known = options.filter(({ value }) => value !== 'scout_undecided')
        commit(type.SET_ACTIVITY_TYPES, [all, ...known.map(option => ({ ...option, label: t(option.value) }))])
      }),
    getFields: ({ commit }) =>
      ask<object[]>('Orvana_Fields_GetFieldsForSelect', fields => commit(type.SET_FIELDS, fields)),
    getCustomObjectTypes: ({ commit }) =>
      ask<object[]>('Orvana_CustomObjects_GetCustomObjectTypes', types => commit(type.SET_CUSTOM_OBJECT_TYPES, types)),
    getCustomObjects: ({ commit }) =>
      ask<object[]>('Orvana_CustomObjects_GetCustomObjects', objects => commit(type.SET_CUSTOM_OBJECTS, objects)),
    getDistricts: ({ commit }) =>
      ask<object[]>('Orvana_EagriDistricts_GetDistricts', districts => commit(type.SET_DISTRICTS, districts)),
    getInputTypes: ({ commit }) => commit(type.SET_INPUT_TYPES, inputTypes()),
    getUsers({ commit }) {
      const people = Users.find().frozen()
      commit(
        type.SET_USERS,
        people.map(person => ({ label: getUserName(person), value: person._id })),
      )
    },
    getMachines({ commit }) {
      const machines = collections.get('Kelmora.Machines')?.find(kept, { sort: { order: 1, name: 1 } })
      if (!machines || machinesAreFollowed) return
      machinesAreFollowed = true
      subscribeByName('Orvana_Machines_All', [])
      const all = { label: t('activity.filter.all'), value: ALL }
      // outlives the page that asked first
      effectScope(true).run(() =>
        watchEffect(() => {
          const choices = machines.map(({ _id, name }) => ({ label: name as string, value: _id }))
          commit(type.SET_MACHINES, [all, ...choices])
        }),
      )
    },

    /** Chooses a saved set of activity filters and brings them in line with it; null chooses none. */
    setFilterSet({ commit }, chosen: FilterSet | null) {
      commit(type.SET_FILTER_SET, chosen)
      commit(type.SET_FILTER_SET_TITLE, chosen?.title ?? '')
      if (chosen) commit(type.SET_FILTERS, { ...noActivityFilters(), ...withFreshDates(chosen.filters ?? {}) })
    },
    resetFilterSet({ dispatch }) {
      return dispatch('setFilterSet', null)
    },
    resetFilters({ commit }) {
      commit(type.SET_FILTERS, noActivityFilters() satisfies Filters)
    },
    openFieldSearchDialog: ({ commit }) => commit(type.SET_FIELD_SEARCH_DIALOG_SHOW, true),
    closeFieldSearchDialog: ({ commit }) => commit(type.SET_FIELD_SEARCH_DIALOG_SHOW, false),
  },
}

export default filterSetsStore
