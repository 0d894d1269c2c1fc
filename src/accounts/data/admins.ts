import { publication, userIsInGroup } from '../../platform/data.ts'

const forStaff = { may: () => userIsInGroup('admins', 'sales') }

/** What the back office follows of the whole service. */
export const AdminsApi = {
  PUB: {
    // those of machines are published where machines are kept
    MACHINES_ALL: 'AM_All',
    CURRENT_TRACKERS_ALL: 'ACT_All',
    USERS_ALL: publication('AU_All', forStaff),
    ONLINE_USERS: publication('AU_ONLINE', forStaff),
  },
}
