/**
 * Holds the mutation names that two Vuex modules use as computed keys and in their commits: the
 * loose constants for the farm's property sheets, the object for the map's panel.
 */
export const SET_LOADING_PROPERTY_SHEETS = 'setLoadingPropertySheets'
export const SET_PROPERTY_SHEETS = 'setPropertySheets'

export const sidePanelMutationTypes = {
  SET_PROPERTY_SHEETS: 'setPropertySheets',
  SET_RENTALS: 'setRentals',
  SET_PLATS_WITHOUT_RENTALS: 'setPlatsWithoutRentals',
  SET_USED_PLATS: 'setUsedPlats',
  SET_UNUSED_PLATS: 'setUnUsedPlats',
  SET_OWN_REAL_ESTATES: 'setOwnRealEstates',
  SET_WITHOUT_OWN_REAL_ESTATES: 'setWithoutOwnRealEstates',
  SET_SELECTED_ITEMS: 'setSelectedItems',
  SET_SHOW_CROP_COLOR: 'setShowCropColor',
} as const
