/**
 * Names by which mutations are committed. With as const they stay literal types, so a store can
 * use them as keys and have its commits checked by name.
 */
export const rentalsMutationTypes = {
  SET_ITEMS: 'setItems',
  SET_LOADING: 'setLoading',
  SET_ITEM: 'setItem',
  SET_VALID_TO: 'setValidTo',
  SET_VALID_FROM: 'setValidFrom',
  SET_SIGNATURE_DATE: 'setSignatureDate',
  SET_NOTICE_PERIOD_START_DATE: 'setNoticePeriodStartDate',
  SET_NOTICE_PERIOD_END_DATE: 'setNoticePeriodEndDate',
  SET_TOTAL_ITEMS: 'setTotalItems',
} as const

export const paymentsMutationTypes = {
  SET_ITEMS: 'setItems',
  SET_LIST: 'setList',
  SET_PAGINATION: 'setPagination',
  SET_LOADING: 'setLoading',
  SET_TOTAL_ITEMS: 'setTotalItems',
} as const
