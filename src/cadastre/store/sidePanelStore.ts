/*
 * Keeps what the map's panel has gathered: leases, property sheets and five lists that the server
 * supplies on request. Parcels are not stored but derived from these sources by `parcelsOf`, while
 * `selectedItems` remembers by parcel key which of them are shown. Each action that changes a
 * source therefore commits it first and rebuilds the selection afterwards. The server's lists
 * share one pattern, `switched`, whose reset also drops an answer that is still on its way.
 */
import { markRaw } from 'vue'
import type { Module, MutationTree } from 'vuex'
import { latest, type ModuleContext, put } from '../../platform/browser.ts'
import { type RealEstate, RealEstatesApi } from '../../rentals/data/realEstates.ts'
import type { Rental } from '../../rentals/data/rentals.ts'
import { cuzkData } from '../data/cuzkData.ts'
import type { Extract } from '../data/extracts.ts'
import { ParcelListsApi } from '../data/parcelLists.ts'
import type { Plat } from '../data/plats.ts'
import { sidePanelMutationTypes as type } from './mutationTypes.ts'
import { getItemPropertyName, type PanelParcel, parcelsOf } from './panelParcels.ts'

/**
 * The extract sits in a wrapper because `parcelsOf` and the sheet's key read it from
 * `propertySheet`.
 */
interface AddedSheet {
  propertySheet: Extract
}

/**
 * The source lists bear the names that `parcelsOf` expects, so the state can be handed to it as it
 * is.
 */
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

const mutations = {
  [type.SET_PROPERTY_SHEETS]: put('propertySheets'),
  [type.SET_RENTALS]: put('rentals'),
  [type.SET_PLATS_WITHOUT_RENTALS]: put('platsWithoutRentals'),
  [type.SET_USED_PLATS]: put('usedPlats'),
  [type.SET_UNUSED_PLATS]: put('unUsedPlats'),
  [type.SET_OWN_REAL_ESTATES]: put('ownRealEstates'),
  [type.SET_WITHOUT_OWN_REAL_ESTATES]: put('withoutOwnRealEstates'),
  [type.SET_SELECTED_ITEMS]: put('selectedItems'),
  [type.SET_SHOW_CROP_COLOR]: put('showCropColor'),
} satisfies MutationTree<SidePanelState>
type Context = ModuleContext<SidePanelState, typeof mutations>

/** Numbers repeat in every cadastral area. */
const sheetKey = ({ propertySheet }: AddedSheet): string => {
  // `cuzkData` reads an extract from under this property name.
  const data = { property_sheet_data: propertySheet }
  // Sheet 12 of area 643205 becomes `643205 12`, which differs from sheet 12 of area 643211.
  return `${cuzkData.getCadastralAreaCode(data)} ${cuzkData.getPropertySheetId(data)}`
}

/**
 * Makes a new array and leaves the old one untouched; a position outside the list removes nothing.
 */
const without = <T>(list: readonly T[], position: number): T[] => list.filter((_, i) => i !== position)

/** A parcel that comes is shown; one that was here stays as it was. */
function updateSelectedItems({ state: now, commit }: Context): void {
  // Reads the sources from the state, so it has to run after the commit that changed them.
  const keys = [...parcelsOf(now).keys()]
  // With `{ a: false }` remembered and keys a and b present, the result is `{ a: false, b: true
  // }`. `??` keeps the false that `||` would turn into true. Keys that are gone are not copied, so
  // a parcel that comes back is shown again.
  commit(type.SET_SELECTED_ITEMS, Object.fromEntries(keys.map(key => [key, now.selectedItems[key] ?? true])))
}

/** A list of the server's that is switched on and off. Switching on fails with the server's reason. */
function switched<T extends object>(ask: () => Promise<T[]>, take: (context: Context, list: T[]) => void) {
  // One guard for each list: resetting the used parcels must not drop a pending answer for the
  // unused ones.
  const asking = latest()
  return {
    // `take` commits the list before the selection is rebuilt from it. An answer that was dropped
    // meanwhile changes nothing and raises no error.
    async load(context: Context) {
      // thousands of outlines that nobody changes needn't be watched
      if (await asking(ask(), found => take(context, markRaw(found)))) updateSelectedItems(context)
      else if (asking.state.failure) throw asking.state.failure
    },
    reset(context: Context) {
      // Without this, an answer still under way could fill the list again after it was emptied.
      asking.drop()
      take(context, [])
      updateSelectedItems(context)
    },
  }
}
const used = switched(
  () => ParcelListsApi.getUsedPlats.call(),
  ({ commit }, plats) => commit(type.SET_USED_PLATS, plats),
)
const unused = switched(
  () => ParcelListsApi.getUnusedPlats.call(),
  ({ commit }, plats) => commit(type.SET_UNUSED_PLATS, plats),
)
const withoutRentals = switched(
  () => ParcelListsApi.getPlatsWithoutRental.call(),
  ({ commit }, plats) => commit(type.SET_PLATS_WITHOUT_RENTALS, plats),
)
const own = switched(
  () => RealEstatesApi.getOwnRealEstates.call(),
  ({ commit }, realEstates) => commit(type.SET_OWN_REAL_ESTATES, realEstates),
)
/**
 * Asks for the same real estates as `own`, but puts them where `parcelsOf` removes parcels instead
 * of adding them. With its own guard and list, either can be switched without the other.
 */
const leftOut = switched(
  () => RealEstatesApi.getOwnRealEstates.call(),
  ({ commit }, realEstates) => commit(type.SET_WITHOUT_OWN_REAL_ESTATES, realEstates),
)

/** The parcels that somebody gathers in the map's panel, and which of them the map shows. */
const sidePanelStore = {
  state,
  getters: {
    // Joins the lists without removing duplicates: a parcel that is both used and without a lease
    // appears twice here, but once in `parcels`.
    plats: ({ usedPlats, platsWithoutRentals, unUsedPlats }): Plat[] => [
      ...usedPlats,
      ...platsWithoutRentals,
      ...unUsedPlats,
    ],
    // Returns the function itself, so that readers of the store build keys just as the selection
    // does.
    getItemPropertyName: () => getItemPropertyName,
    parcels: (now): PanelParcel[] => [...parcelsOf(now).values()],
    // A key missing from the record counts as not shown, so a parcel appears here only after
    // `updateSelectedItems` has run.
    selectedParcels: ({ selectedItems }, { parcels }: { parcels: PanelParcel[] }): PanelParcel[] =>
      parcels.filter(
        ({ plat_code, cadastral_community_code }) =>
          selectedItems[getItemPropertyName(plat_code, cadastral_community_code)],
      ),
  },
  mutations,
  actions: {
    reset(context: Context) {
      context.commit(type.SET_RENTALS, [])
      context.commit(type.SET_PROPERTY_SHEETS, [])
      context.commit(type.SET_SHOW_CROP_COLOR, true)
      // Leases and sheets are emptied before this because each list's reset rebuilds the
      // selection. After the last one no source is left, and the record of ticks is empty too.
      for (const list of [unused, used, withoutRentals, own, leftOut]) list.reset(context)
    },

    addPropertySheet(context: Context, sheet: AddedSheet) {
      const { propertySheets } = context.state
      // A sheet that is already there is ignored, even if its contents differ.
      if (propertySheets.some(added => sheetKey(added) === sheetKey(sheet))) return
      context.commit(type.SET_PROPERTY_SHEETS, [...propertySheets, sheet])
      updateSelectedItems(context)
    },
    // The position counts within the state's own list of sheets.
    removePropertySheet(context: Context, position: number) {
      context.commit(type.SET_PROPERTY_SHEETS, without(context.state.propertySheets, position))
      updateSelectedItems(context)
    },

    addRental(context: Context, rental: Rental) {
      const { rentals } = context.state
      // The lease already held stays as it was; `updateRental` is the way to replace it.
      if (rentals.some(({ _id }) => _id === rental._id)) return
      context.commit(type.SET_RENTALS, [...rentals, rental])
      updateSelectedItems(context)
    },
    /** As it was stored anew; one that isn't there is added. */
    updateRental(context: Context, rental: Rental) {
      // The stored lease moves to the end of the list. Order matters, since a parcel in several
      // leases shows the number of the first: after A of A and B is updated, a parcel they share
      // is listed under B.
      const others = context.state.rentals.filter(({ _id }) => _id !== rental._id)
      context.commit(type.SET_RENTALS, [...others, rental])
      updateSelectedItems(context)
    },
    // Parcels that another lease or list still brings stay in the panel, and keep their ticks.
    removeRental(context: Context, position: number) {
      context.commit(type.SET_RENTALS, without(context.state.rentals, position))
      updateSelectedItems(context)
    },

    loadUnUsedParcels: unused.load,
    resetUnUsedParcels: unused.reset,
    loadUsedParcels: used.load,
    resetUsedParcels: used.reset,
    loadParcelsWithoutRentals: withoutRentals.load,
    resetParcelsWithoutRentals: withoutRentals.reset,
    loadOwnRealEstates: own.load,
    resetOwnRealEstates: own.reset,
    showPlatsWithoutOwnRealEstates: leftOut.load,
    resetWithoutOwnRealEstates: leftOut.reset,

    updateSelectedItems,
  },
} satisfies Module<SidePanelState, unknown>
export default sidePanelStore
