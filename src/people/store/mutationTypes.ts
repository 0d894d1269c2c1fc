/**
 * Names of store mutations, shared so that a store and those who commit to it can't drift apart;
 * `as const` keeps each a literal type, fit for a typed key.
 */
export const usersMutationTypes = {
  SET_PROGRESS: 'setProgress',
  SET_USERS_IN_COMPANY: 'setUsersInCompany',
  SET_USER_ROLE_TEMPLATES: 'setUserRoleTemplates',
  SET_LOADING_USERS_IN_COMPANY: 'setLoadingUsersInCompany',
  SET_LOADING_USERS_GRAPH_DATA_IN_COMPANY: 'setLoadingUsersGraphDataInCompany',
  SET_MY_ACCOUNTS: 'setMyAccounts',
  SET_USER_COMPANIES: 'setUserCompanies',
} as const

export const attendanceListMutationTypes = {
  SET_ITEMS: 'setItems',
  // outsiders know it by this name
  SET_AGGREGTION_TYPE: 'setAggregationType',
  SET_LOADING: 'setLoading',
} as const
