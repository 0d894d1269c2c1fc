export const usersMutationTypes = {
  SET_PROGRESS: 'setProgress',
  SET_USERS_IN_COMPANY: 'setUsersInCompany',
  SET_USER_ROLE_TEMPLATES: 'setUserRoleTemplates',
  SET_LOADING_USERS_IN_COMPANY: 'setLoadingUsersInCompany',
  SET_LOADING_USERS_GRAPH_DATA_IN_COMPANY: 'setLoadingUsersGraphDataInCompany',
  SET_MY_ACCOUNTS: 'setMyAccounts',
  SET_USER_COMPANIES: 'setUserCompanies',
} as const
