import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'

/** A colleague's name; without one his address says who he is. */
export const userNameEmail = (userId: string | null | undefined): string =>
  getUserName(Users.findOne(userId ?? undefined))
