/** Of the table of Bluetooth events. */
export const machinesMutationTypes = {
  SET_ITEMS: 'setItems',
  SET_TOTAL_ITEMS: 'setTotalItems',
  SET_SHOW_ARCHIVED: 'setShowArchived',
  SET_EVENT_TYPES_SELECT: 'setEventTypesSelect',
  SET_LOADING: 'setLoading',
  SET_PAGINATION: 'setPagination',
  SET_DATE_FROM: 'setDateFrom',
  SET_DATE_TO: 'setDateTo',
  SET_ID_FIELD: 'setIdField',
} as const
