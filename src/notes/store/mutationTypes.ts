/**
 * Names that a store's mutations and its commits share.
 */
export const SET_CURRENT_NOTE = 'setCurrentNote'

export const SET_ITEMS_BY_CONTEXT_AND_CONTEXT_ID = 'setItemsByContextAndContextId'
export const SET_LOADING = 'setLoading'
