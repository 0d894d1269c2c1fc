import { currentUser, type User, Users } from './users.ts'

type Named = Pick<User, 'profile' | 'emails' | 'username'>

export const userEmailByUser = (user: Named | undefined): string => user?.emails?.[0]?.address ?? ''

export const currentUserEmail = (): string => userEmailByUser(currentUser())

/** What texts written for this user are in, be he signed in or not. */
export const getUserLanguage = (user: Pick<User, 'profile'> | undefined): string => user?.profile?.language || 'cs'

/** The name a person is shown by; without one his address says who he is. */
export const getUserName = (user: Named | undefined): string =>
  user?.profile?.name || userEmailByUser(user) || user?.username || ''

export const getUserEmail = (userId: string | undefined): string => userEmailByUser(Users.findOne(userId))
