import { as, currentCaller, method } from '../../platform/data.ts'
import { type User, Users } from './users.ts'

export const UsersApi = {
  /** The caller's own document, as it stands on the server. */
  me: method('Orvana_User_Me', { args: [], may: 'signedIn', on: 'server', gives: as<User | undefined>() }),

  updateLastLogin: method('Orvana_User_UpdateLastLogin', {
    args: [],
    may: 'signedIn',
    run() {
      Users.update(currentCaller().userId, { $set: { lastLoginAt: new Date() } })
    },
  }),
}
