import { effectScope, watchEffect } from 'vue'
import type { Module, MutationTree } from 'vuex'
import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { notDeleted } from '../../machines/data/ownership.ts'
import { act, type ModuleContext, put, subscribeByName } from '../../platform/browser.ts'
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

const mutations = {
  [type.SET_FILTER_SET]: put('filterSet'),
  [type.SET_FILTER_SET_TITLE]: put('filterSetTitle'),
  [type.SET_FILTERS]: put('filters'),
  [type.SET_CUSTOMERS]: put('customers'),
  [type.SET_DEPARTMENTS]: put('departments'),
  [type.SET_CUSTOMERS_CID]: put('customersCid'),
  [type.SET_ACTIVITY_TYPES]: put('activityTypes'),
  [type.SET_CUSTOM_OBJECT_TYPES]: put('customObjectTypes'),
  [type.SET_MACHINES]: put('machines'),
  [type.SET_FIELDS]: put('fields'),
  [type.SET_USERS]: put('users'),
  [type.SET_INPUT_TYPES]: put('inputTypes'),
  [type.SET_CUSTOM_OBJECTS]: put('customObjects'),
  [type.SET_DISTRICTS]: put('districts'),
  [type.SET_FIELD_SEARCH_DIALOG_SHOW]: (to, show: boolean) => void (to.fieldSearchDialog.show = show),
  [type.SET_RESET_FIELDS]: to => void (to.filters = { ...to.filters, fields: [] }),
} satisfies MutationTree<FilterSetsState>
type Context = ModuleContext<FilterSetsState, typeof mutations>

const filterSetsStore = {
  namespaced: true,
  state,
  mutations,
  actions: {
    async saveFilterSet(_: Context, given: GivenFilterSet): Promise<Partial<FilterSet> | undefined> {
      try {
        return await FilterSetsApi.createOrUpdateFilterSet.call(given)
      } catch (failure) {
        console.error(failure)
        return undefined
      }
    },
    async removeFilterSet(_: Context, _id: string) {
      await FilterSetsApi.removeFilterSet.call({ _id }).catch(console.error)
    },

    getCustomers: ({ commit }: Context) =>
      ask<string[]>('Orvana_Fields_GetCustomers', names => {
        if (!names.length) return
        const all = { label: t('widgets.filters.allCustomers'), value: ALL }
        commit(type.SET_CUSTOMERS, [all, ...names.map(name => ({ label: name, value: name }))])
      }),
    async getDepartments({ commit }: Context) {
      const asked = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false], totalItems: 0 }
      const { items } = (await call('Orvana_Departments_FindDepartmentsByFilters', asked)) as {
        items: FilterSetsState['departments']
      }
      commit(type.SET_DEPARTMENTS, [{ name: t('widgets.filters.allDepartments'), _id: ALL }, ...items])
    },
    getCustomersCid: ({ commit }: Context) =>
      ask<{ name: string; cid?: string }[]>('Orvana_Fields_GetCustomersCid', customers =>
        commit(
          type.SET_CUSTOMERS_CID,
          customers.map(({ name, cid = '' }) => ({
            label: t('widgets.filters.customerCid', { name, cid }),
            value: cid,
          })),
        ),
      ),
    getActivityTypes: ({ commit }: Context) =>
      ask<Choice[]>('Orvana_Activities_GetActivityTypesOptions', options => {
        const all = { label: t('packages.ui-vue-store.components.filterSetsStore.labels.all'), value: ALL }
        const known = options.filter(({ value }) => value !== 'scout_undecided')
        commit(type.SET_ACTIVITY_TYPES, [all, ...known.map(option => ({ ...option, label: t(option.value) }))])
      }),
    getFields: ({ commit }: Context) =>
      ask<object[]>('Orvana_Fields_GetFieldsForSelect', fields => commit(type.SET_FIELDS, fields)),
    getCustomObjectTypes: ({ commit }: Context) =>
      ask<object[]>('Orvana_CustomObjects_GetCustomObjectTypes', types => commit(type.SET_CUSTOM_OBJECT_TYPES, types)),
    getCustomObjects: ({ commit }: Context) =>
      ask<FilterSetsState['customObjects']>('Orvana_CustomObjects_GetCustomObjects', objects =>
        commit(type.SET_CUSTOM_OBJECTS, objects),
      ),
    getDistricts: ({ commit }: Context) =>
      ask<FilterSetsState['districts']>('Orvana_EagriDistricts_GetDistricts', districts =>
        commit(type.SET_DISTRICTS, districts),
      ),
    getInputTypes: ({ commit }: Context) => commit(type.SET_INPUT_TYPES, inputTypes()),
    getUsers({ commit }: Context) {
      const people = Users.find().frozen()
      commit(
        type.SET_USERS,
        people.map(person => ({ label: getUserName(person), value: person._id })),
      )
    },
    getMachines({ commit }: Context) {
      const machines = collections.get('Kelmora.Machines')?.find(notDeleted, { sort: { order: 1, name: 1 } })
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
    setFilterSet({ commit }: Context, chosen: FilterSet | null) {
      commit(type.SET_FILTER_SET, chosen)
      commit(type.SET_FILTER_SET_TITLE, chosen?.title ?? '')
      if (chosen) commit(type.SET_FILTERS, { ...noActivityFilters(), ...withFreshDates(chosen.filters ?? {}) })
    },
    async resetFilterSet(_: Context): Promise<void> {
      await act('filterSetsStore/setFilterSet', null)
    },
    resetFilters({ commit }: Context) {
      commit(type.SET_FILTERS, noActivityFilters() satisfies Filters)
    },
    openFieldSearchDialog: ({ commit }: Context) => commit(type.SET_FIELD_SEARCH_DIALOG_SHOW, true),
    closeFieldSearchDialog: ({ commit }: Context) => commit(type.SET_FIELD_SEARCH_DIALOG_SHOW, false),
  },
} satisfies Module<FilterSetsState, unknown>

export default filterSetsStore
