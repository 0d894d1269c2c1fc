/*
 * Keeps the menu of the settings pages and the company they belong to. The menu is made of fixed
 * entries followed by one for each of the farm's enumerations, and it falls back to the fixed ones
 * when these can't be loaded. The company is loaded on its own, and read again after the
 * refuelling settings are saved, so that the state follows the server.
 */
import type { Module, MutationTree } from 'vuex'
import { CompaniesApi, type Company } from '../../accounts/data/companies.ts'
import { EnumerationsApi } from '../../definitions/data/enumerations.ts'
import { act, latest, type ModuleContext, put } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'

/**
 * Entries of enumerations all share one route, so only `id` tells them apart.
 */
export interface MenuItem {
  name: string
  /** Name of the route. */
  path: string
  /** Of an enumeration; null for the fixed entries. */
  id: string | null
}

const state = () => ({
  enumerationMenuItems: [] as MenuItem[],
  company: null as Company | null,
  fetchingCompany: false,
})
type SettingsMenuState = ReturnType<typeof state>

/** What was changed, and what it was before. */
export interface RefuelingChange {
  /**
   * A missing threshold was not changed, whereas null is a value that gets sent.
   */
  changes: { merge_transactions_threshold?: number | null }
  before: Record<string, unknown>
}

const types = {
  SET_ITEMS_FOR_ENUMERATIONS: 'setItemsForEnumerations',
  SET_COMPANY: 'setCompany',
  SET_FETCHING_COMPANY: 'setFetchingCompany',
} as const
const mutations = {
  [types.SET_ITEMS_FOR_ENUMERATIONS]: put('enumerationMenuItems'),
  [types.SET_COMPANY]: put('company'),
  [types.SET_FETCHING_COMPANY]: put('fetchingCompany'),
} satisfies MutationTree<SettingsMenuState>
type Context = ModuleContext<SettingsMenuState, typeof mutations>

/**
 * The menu and the company each have their own, so a load of one never makes a load of the other
 * outdated.
 */
const items = latest()
const company = latest()
const everything = { sortDesc: [false], page: 0, itemsPerPage: 0, sortBy: ['name'] }

/** What the frame of the settings pages knows: the farm's own lists, and its company. */
const userSettingsMenuStore = {
  state,
  getters: {
    enumerationMenuItems: now => now.enumerationMenuItems,
    company: now => now.company,
    fetchingCompany: now => now.fetchingCompany,
  },
  mutations,
  actions: {
    async loadMenuItemsForEnumerations({ commit }: Context) {
      // Translated at each load and not once for the module, so a later load can follow a change
      // of language.
      const fixed = [
        { name: t('user_menu.departments'), path: 'profile.settings.departments', id: null },
        { name: t('user_menu.user_activities'), path: 'profile.settings.user_activities', id: null },
        { name: t('user_menu.custom_enumerations'), path: 'profile.settings.enumerations', id: null },
        { name: t('user_menu.enumerations_map'), path: 'profile.settings.enumerations.map', id: null },
      ]
      // Replaces the whole menu, so loading it twice doubles nothing.
      const list = (own: readonly { name: string; _id: string }[]) => {
        const added = own.map(({ name, _id }) => ({ name, path: 'profile.settings.enumerations.detail', id: _id }))
        commit(types.SET_ITEMS_FOR_ENUMERATIONS, [...fixed, ...added])
      }
      // False comes for a failed load as well as for one overtaken by a newer; only the failure
      // may reset the menu, or an old load would wipe out the newer one's entries.
      const isAnswered = await items(EnumerationsApi.findByFilters.call(everything), found => list(found.items))
      // without the farm's own lists the others are there all the same
      if (!isAnswered && items.state.failure) list([])
    },

    async fetchCompany({ commit }: Context) {
      commit(types.SET_FETCHING_COMPANY, true)
      // An answer without a company becomes null, the state's own sign for none.
      await company(CompaniesApi.getMyCompany.call(), found => commit(types.SET_COMPANY, found ?? null))
      // A company from an earlier load doesn't outlive a failure.
      if (company.state.failure) commit(types.SET_COMPANY, null)
      commit(types.SET_FETCHING_COMPANY, false)
    },

    /** Fails with the server's reason. */
    async submitRefuelingSettings(_: Context, { changes, before }: RefuelingChange) {
      // Sends only the changed settings, along with what they were before. A refusal is thrown
      // from here, so the company isn't read again.
      await CompaniesApi.saveProfile.call({ profile: { refueling_settings: changes }, before })
      await act('userSettingsMenuStore/fetchCompany')
    },
  },
} satisfies Module<SettingsMenuState, unknown>
export default userSettingsMenuStore
