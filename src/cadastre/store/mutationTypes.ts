export const SET_LOADING_PROPERTY_SHEETS = 'setLoadingPropertySheets'
export const SET_PROPERTY_SHEETS = 'setPropertySheets'
