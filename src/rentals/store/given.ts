// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.

export const contractsMutationTypes = {
  SET_ITEMS: 'setItems',
  SET_TOTAL_ITEMS: 'setTotalItems',
  SET_LOADING: 'setLoading',
  SET_ITEM: 'setItem',
} as const
