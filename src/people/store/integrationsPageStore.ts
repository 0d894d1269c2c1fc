/*
 * Loads the company with the systems it can be connected to, and stores changes to one system at a
 * time. `fetchData` joins the stored profiles with the fixed list of integrations and groups them
 * by type. `submit` saves a change and then runs `fetchData` again, so the page shows what the
 * server holds and not what was typed. A failed load ends up in `failure`, while a failed save is
 * thrown to the caller.
 */
import type { Module, MutationTree } from 'vuex'
import { CompaniesApi, type Company } from '../../accounts/data/companies.ts'
import { type Integration, Integrations, type IntegrationType } from '../../accounts/data/integrations.ts'
import { type Enumeration, EnumerationsApi } from '../../definitions/data/enumerations.ts'
import { act, fieldPaths, latest, type ModuleContext, put, servicesNow } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import { checkSatelliteAccount } from '../../satellite/data/account.ts'
import { loadUserActivitiesAsync } from '../../shell/offers.ts'

export type SystemProfile = { enabled?: boolean | undefined } & Readonly<Record<string, unknown>>

export interface IntegrationEntry extends Integration {
  /** As it is stored; a system without one is not connected. */
  initialProfile?: SystemProfile
  /**
   * Present even for a system that was never connected, which gets `{ enabled: false }`;
   * `initialProfile` tells the two apart.
   */
  profile: SystemProfile
  /** What the accounting chooses from. */
  enumerations?: Enumeration[]
}
export interface IntegrationGroup {
  header: string
  type: IntegrationType
  items: IntegrationEntry[]
}

/** One system that was switched on or changed: `profile` has what was changed, and nothing once it is off. */
export interface SystemChange {
  key: 'ekosoft' | 'evotech' | 'fuelomat' | 'copernicus'
  profile?: object
  before?: Record<string, unknown>
}

const state = () => ({
  company: undefined as Company | undefined,
  integrations: [] as IntegrationGroup[],
  /** Why they could not be loaded. */
  failure: undefined as Failure | undefined,
})
type IntegrationsState = ReturnType<typeof state>

const mutations = {
  ...fieldPaths.mutations,
  setCompany: put('company'),
  setIntegrations: put('integrations'),
  setFailure: put('failure'),
} satisfies MutationTree<IntegrationsState>
type Context = ModuleContext<IntegrationsState, typeof mutations>

/**
 * Shared by all loads, so that the answer of an older one can't replace that of a newer.
 */
const asking = latest()
const everything = { sortDesc: [false], page: 0, itemsPerPage: 0, sortBy: ['name'] }

/**
 * Works without a company, too: every system then comes out as switched off.
 */
function groupsOf(company: Company | undefined, enumerations: Enumeration[]): IntegrationGroup[] {
  const stored = (company?.profile?.integrations ?? {}) as Record<string, SystemProfile | undefined>
  const entry = (system: Integration): IntegrationEntry => {
    const initialProfile = stored[system.key]
    return {
      ...system,
      ...(initialProfile && { initialProfile }),
      profile: initialProfile ?? { enabled: false },
      ...(system.key === Integrations.INTEGRATION.EKOSOFT && { enumerations }),
    }
  }
  // The order of the groups is that of the type options; a type without systems still gets its
  // group, with no items.
  return Integrations.getTypesOptions().map(({ text: header, value: type }) => ({
    header,
    type,
    items: Integrations.INTEGRATIONS_ALL.filter(system => system.type === type).map(entry),
  }))
}

const integrationsPageStore = {
  state,
  getters: fieldPaths.getters,
  mutations,
  actions: {
    async fetchData({ commit }: Context) {
      // Both are needed before the groups can be built, as the Ekosoft entry carries the
      // enumerations. If either call fails, neither answer is committed and the earlier groups
      // stay.
      const both = Promise.all([CompaniesApi.getMyCompany.call(), EnumerationsApi.findByFilters.call(everything)])
      await asking(both, ([company, { items }]) => {
        commit('setCompany', company)
        commit('setIntegrations', groupsOf(company, items))
      })
      // Stands outside the callback, which doesn't run on a failure; after a good load it clears
      // the earlier reason.
      commit('setFailure', asking.state.failure)
    },

    /** Fails with the server's reason. */
    async submit(_: Context, { key, profile, before }: SystemChange) {
      // Checked before anything is saved, so a refused account leaves the stored settings alone.
      // Switching off comes without a `profile` and needs no check.
      if (key === Integrations.INTEGRATION.COPERNICUS && profile) await checkSatelliteAccount.call(profile)
      // A system that is switched off is missing from `integrations`, and `key` alone says which
      // one is meant: `{ integrations: {}, key: 'evotech' }`.
      await CompaniesApi.saveIntegrations.call({
        integrations: profile ? { [key]: profile } : {},
        key,
        ...(before && { before }),
      })
      // kinds of work go by what the accounting calls them
      if (key === Integrations.INTEGRATION.EKOSOFT) void loadUserActivitiesAsync()
      servicesNow(true)
      // Comes last, since it must read the company after the save.
      await act('integrationsPageStore/fetchData')
    },
  },
} satisfies Module<IntegrationsState, unknown>
export default integrationsPageStore
