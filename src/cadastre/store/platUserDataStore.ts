/*
 * Loads the farm's property sheets of one number into a Vuex module, with a loading flag and the
 * reason of a failure beside them. The one action empties the list, asks the server through a
 * shared `latest` guard, and then commits either the sheets or the failure.
 */
import type { Module, MutationTree } from 'vuex'
import { latest, type ModuleContext, put } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import type { Extract } from '../data/extracts.ts'
import { PlatUserDataApi } from '../data/platUserData.ts'
import { SET_LOADING_PROPERTY_SHEETS, SET_PROPERTY_SHEETS } from './mutationTypes.ts'

const state = () => ({
  loadingPropertySheets: false,
  /** The farm's sheets of the number that was asked for last. */
  propertySheets: [] as Extract[],
  /** Why they could not be loaded. */
  propertySheetsFailure: undefined as Failure | undefined,
})
type PlatUserDataState = ReturnType<typeof state>

/**
 * One guard for the whole module, so that successive loads compete with each other.
 */
const sheets = latest()

const mutations = {
  [SET_LOADING_PROPERTY_SHEETS]: put('loadingPropertySheets'),
  [SET_PROPERTY_SHEETS](now, found: Extract[]) {
    now.propertySheets = found
    // Any new list, even the empty one at the start of a load, wipes the earlier failure, so a
    // failure has to be committed after the list.
    now.propertySheetsFailure = undefined
  },
  setPropertySheetsFailure: put('propertySheetsFailure'),
} satisfies MutationTree<PlatUserDataState>
type Context = ModuleContext<PlatUserDataState, typeof mutations>

/** What the farm keeps about parcels. */
const platUserDataStore = {
  state,
  mutations,
  actions: {
    async loadPropertySheets({ commit }: Context, { propertySheetId }: { propertySheetId: string }) {
      commit(SET_LOADING_PROPERTY_SHEETS, true)
      commit(SET_PROPERTY_SHEETS, [])
      const asked = PlatUserDataApi.getPropertySheets.call({ propertySheetId })
      const taken = await sheets(asked, ({ items }) => commit(SET_PROPERTY_SHEETS, items))
      const { failure } = sheets.state
      if (failure) commit('setPropertySheetsFailure', failure)
      // An answer that was neither taken nor failed leaves the flag on.
      if (taken || failure) commit(SET_LOADING_PROPERTY_SHEETS, false)
    },
  },
} satisfies Module<PlatUserDataState, unknown>
export default platUserDataStore
