import { effectScope, watchEffect } from 'vue'
import type { Module, MutationTree } from 'vuex'
import { type User, Users } from '../../accounts/data/users.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import { getGovData } from '../../core/data/companyLookup.ts'
import { Units } from '../../core/data/units.ts'
import { type ModuleContext, user } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'

interface Option {
  label: string
  value: string
}
interface Pagination {
  sortDesc: boolean[]
  page: number
  itemsPerPage: number
  sortBy: string[]
  totalItems: number
}
interface State {
  /** The layouts show their central loader. */
  loading: boolean
  companyUsers: Option[]
  totalItems: number
  rowsPerPageItems: number[]
  pagination: Pagination
  Units: typeof Units
  currentUser: Partial<User>
}

/** A firm as the public register knows it. */
export interface GovDataCompany {
  name: string
  street: string
  city: string
  zip: string
  vat: string
  id: string
}

const types = {
  SET_COMPANY_USERS: 'setCompanyUsers',
  SET_PAGINATION: 'setPagination',
  SET_LOADING: 'setLoading',
  SET_TOTAL_ITEMS: 'setTotalItems',
  SET_CURRENT_USER: 'setCurrentUser',
} as const

let following = false

const mutations = {
  [types.SET_COMPANY_USERS](state, users: Option[]) {
    state.companyUsers = [...users]
  },
  [types.SET_LOADING](state, loading: boolean) {
    state.loading = loading
  },
  [types.SET_PAGINATION](state, change: Partial<Pagination>) {
    state.pagination = { ...state.pagination, ...change }
  },
  [types.SET_TOTAL_ITEMS](state, count: number) {
    state.totalItems = count
  },
  [types.SET_CURRENT_USER](state, current: Partial<User>) {
    state.currentUser = { ...current }
  },
} satisfies MutationTree<State>
type Context = ModuleContext<State, typeof mutations>

const baseStore = {
  state: (): State => ({
    loading: false,
    companyUsers: [],
    totalItems: 0,
    rowsPerPageItems: [5, 10, 25, 100],
    pagination: { sortDesc: [true], page: 1, itemsPerPage: 10, sortBy: ['valid_to'], totalItems: 0 },
    Units,
    currentUser: {},
  }),
  mutations,
  actions: {
    fetchSignedInUser({ commit }: Context) {
      if (following) return
      following = true
      effectScope(true).run(() => watchEffect(() => commit(types.SET_CURRENT_USER, user() ?? {})))
    },
    getCompanyUsers({ commit }: Context) {
      const options = Users.find().map(each => ({ label: getUserName(each), value: each._id }))
      commit(types.SET_COMPANY_USERS, options)
    },
    async getCompanyDetailsFromGovdata(_: Context, id: string): Promise<GovDataCompany | null> {
      if (!id) return null
      try {
        const answer = await getGovData.call(id)
        if (!answer?.data) return null
        const { formatted, data } = answer.data.address.ruian
        const [street = ''] = formatted
        const { city, postal_code: zip } = data
        return { name: answer.data.name, street, city, zip, vat: answer.vat?.data.dic ?? '', id }
      } catch (failure) {
        console.error(failure)
        feedback('packages.ui-vue-store.components.baseStore.noInfoFeedback')
        return null
      }
    },
    showCentralLoader: ({ commit }: Context) => commit(types.SET_LOADING, true),
    hideCentralLoader: ({ commit }: Context) => commit(types.SET_LOADING, false),
  },
} satisfies Module<State, unknown>
export default baseStore
