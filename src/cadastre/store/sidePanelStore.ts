import { markRaw } from 'vue'
import type { ActionContext, Module } from 'vuex'
import { latest, put } from '../../platform/browser.ts'
import { type RealEstate, RealEstatesApi } from '../../rentals/data/realEstates.ts'
import type { Rental } from '../../rentals/data/rentals.ts'
import { cuzkData } from '../data/cuzkData.ts'
import type { Extract } from '../data/extracts.ts'
import { ParcelListsApi } from '../data/parcelLists.ts'
import type { Plat } from '../data/plats.ts'
import { sidePanelMutationTypes as type } from './mutationTypes.ts'
import { getItemPropertyName, type PanelParcel, parcelsOf } from './panelParcels.ts'

interface AddedSheet {
  propertySheet: Extract
}

const state = () => ({
  propertySheets: [] as AddedSheet[],
  rentals: [] as Rental[],
  unUsedPlats: [] as Plat[],
  usedPlats: [] as Plat[],
  platsWithoutRentals: [] as Plat[],
  ownRealEstates: [] as RealEstate[],
  /** The farm's own while their parcels are left out. */
  withoutOwnRealEstates: [] as RealEstate[],
  /** Whether each parcel of the list is shown on the map, by its key. */
  selectedItems: {} as Record<string, boolean>,
  showCropColor: true,
})
export type SidePanelState = ReturnType<typeof state>
export interface SidePanelGetters {
  'cuzkSidePanelStore/plats': Plat[]
  'cuzkSidePanelStore/parcels': PanelParcel[]
  'cuzkSidePanelStore/selectedParcels': PanelParcel[]
}
type Context = ActionContext<SidePanelState, unknown>

/** Numbers repeat in every cadastral area. */
const sheetKey = ({ propertySheet }: AddedSheet): string => {
  const data = { property_sheet_data: propertySheet }
  return `${cuzkData.getCadastralAreaCode(data)} ${cuzkData.getPropertySheetId(data)}`
}

const without = <T>(list: readonly T[], position: number): T[] => list.filter((_, i) => i !== position)

/** A list of the server's that is switched on and off. Switching on fails with the server's reason. */
function switched<T>(mutation: string, ask: () => Promise<T[]>) {
  const asking = latest()
  return {
    async load({ commit, dispatch }: Context) {
      // thousands of outlines that nobody changes needn't be watched
      if (await asking(ask(), found => commit(mutation, markRaw(found)))) await dispatch('updateSelectedItems')
      else if (asking.state.failure) throw asking.state.failure
    },
    async reset({ commit, dispatch }: Context) {
      asking.drop()
      commit(mutation, [])
      await dispatch('updateSelectedItems')
    },
  }
}
const used = switched(type.SET_USED_PLATS, () => ParcelListsApi.getUsedPlats.call())
const unused = switched(type.SET_UNUSED_PLATS, () => ParcelListsApi.getUnusedPlats.call())
const bare = switched(type.SET_PLATS_WITHOUT_RENTALS, () => ParcelListsApi.getPlatsWithoutRental.call())
const own = switched(type.SET_OWN_REAL_ESTATES, () => RealEstatesApi.getOwnRealEstates.call())
const leftOut = switched(type.SET_WITHOUT_OWN_REAL_ESTATES, () => RealEstatesApi.getOwnRealEstates.call())

/** The parcels that somebody gathers in the map's panel, and which of them the map shows. */
const sidePanelStore: Module<SidePanelState, unknown> = {
  state,
  getters: {
    plats: ({ usedPlats, platsWithoutRentals, unUsedPlats }): Plat[] => [
      ...usedPlats,
      ...platsWithoutRentals,
      ...unUsedPlats,
    ],
    getItemPropertyName: () => getItemPropertyName,
    parcels: (now): PanelParcel[] => [...parcelsOf(now).values()],
    selectedParcels: ({ selectedItems }, { parcels }: { parcels: PanelParcel[] }): PanelParcel[] =>
      parcels.filter(
        ({ plat_code, cadastral_community_code }) =>
          selectedItems[getItemPropertyName(plat_code, cadastral_community_code)],
      ),
  },
  mutations: {
    [type.SET_PROPERTY_SHEETS]: put<SidePanelState, 'propertySheets'>('propertySheets'),
    [type.SET_RENTALS]: put<SidePanelState, 'rentals'>('rentals'),
    [type.SET_PLATS_WITHOUT_RENTALS]: put<SidePanelState, 'platsWithoutRentals'>('platsWithoutRentals'),
    [type.SET_USED_PLATS]: put<SidePanelState, 'usedPlats'>('usedPlats'),
    [type.SET_UNUSED_PLATS]: put<SidePanelState, 'unUsedPlats'>('unUsedPlats'),
    [type.SET_OWN_REAL_ESTATES]: put<SidePanelState, 'ownRealEstates'>('ownRealEstates'),
    [type.SET_WITHOUT_OWN_REAL_ESTATES]: put<SidePanelState, 'withoutOwnRealEstates'>('withoutOwnRealEstates'),
    [type.SET_SELECTED_ITEMS]: put<SidePanelState, 'selectedItems'>('selectedItems'),
    [type.SET_SHOW_CROP_COLOR]: put<SidePanelState, 'showCropColor'>('showCropColor'),
  },
  actions: {
    async reset(context: Context) {
      context.commit(type.SET_RENTALS, [])
      context.commit(type.SET_PROPERTY_SHEETS, [])
      context.commit(type.SET_SHOW_CROP_COLOR, true)
      for (const list of [unused, used, bare, own, leftOut]) await list.reset(context)
    },

    async addPropertySheet({ state: { propertySheets }, commit, dispatch }: Context, sheet: AddedSheet) {
      if (propertySheets.some(added => sheetKey(added) === sheetKey(sheet))) return
      commit(type.SET_PROPERTY_SHEETS, [...propertySheets, sheet])
      await dispatch('updateSelectedItems')
    },
    async removePropertySheet({ state: { propertySheets }, commit, dispatch }: Context, position: number) {
      commit(type.SET_PROPERTY_SHEETS, without(propertySheets, position))
      await dispatch('updateSelectedItems')
    },

    async addRental({ state: { rentals }, commit, dispatch }: Context, rental: Rental) {
      if (rentals.some(({ _id }) => _id === rental._id)) return
      commit(type.SET_RENTALS, [...rentals, rental])
      await dispatch('updateSelectedItems')
    },
    /** As it was stored anew; one that isn't there is added. */
    async updateRental({ state: { rentals }, commit, dispatch }: Context, rental: Rental) {
      commit(type.SET_RENTALS, [...rentals.filter(({ _id }) => _id !== rental._id), rental])
      await dispatch('updateSelectedItems')
    },
    async removeRental({ state: { rentals }, commit, dispatch }: Context, position: number) {
      commit(type.SET_RENTALS, without(rentals, position))
      await dispatch('updateSelectedItems')
    },

    loadUnUsedParcels: unused.load,
    resetUnUsedParcels: unused.reset,
    loadUsedParcels: used.load,
    resetUsedParcels: used.reset,
    loadParcelsWithoutRentals: bare.load,
    resetParcelsWithoutRentals: bare.reset,
    loadOwnRealEstates: own.load,
    resetOwnRealEstates: own.reset,
    showPlatsWithoutOwnRealEstates: leftOut.load,
    resetWithoutOwnRealEstates: leftOut.reset,

    /** A parcel that comes is shown; one that was here stays as it was. */
    updateSelectedItems({ state: now, commit }: Context) {
      const keys = [...parcelsOf(now).keys()]
      commit(type.SET_SELECTED_ITEMS, Object.fromEntries(keys.map(key => [key, now.selectedItems[key] ?? true])))
    },
  },
}
export default sidePanelStore
