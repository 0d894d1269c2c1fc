import {
  as,
  companyIdByUser,
  currentCaller,
  flag,
  free,
  list,
  method,
  number,
  Patterns,
  publication,
  record,
  text,
  userIsInGroup,
  whole,
} from '../../platform/data.ts'
import { currentUserEmail } from './userNames.ts'
import { type User, Users } from './users.ts'

const signedIn = { may: 'signedIn' } as const

/** Writes below the caller's own profile; undefined takes the entry out. */
function storeMine(entries: Readonly<Record<string, unknown>>): void {
  const paths = Object.entries(entries).map(([path, value]) => [`profile.${path}`, value] as const)
  Users.update(currentCaller().userId, { $set: Object.fromEntries(paths) })
}

/** The parts that were given, as paths below a setting: what was not named stays. */
const below = (setting: string, parts: object) =>
  Object.fromEntries(
    Object.entries(parts)
      .filter(([, value]) => value !== undefined && value !== null)
      .map(([name, value]) => [`${setting}.${name}`, value as unknown]),
  )

const HomepageSchema = record({
  /** An address of this program; two strokes would lead to another one. */
  path: text()
    .max(2000)
    .pattern(/^\/(?![/\\])/),
  params: free().optional(),
  queryParams: free().optional(),
  routeName: text().max(200).optional(),
})

/** Where somebody wants his reminders; empty for the address that he signs in with. */
export const InfoEmail = text()
  .max(254)
  .check(
    address =>
      !address ||
      Patterns.email.test(address) ||
      'packages.ui-users.components.FormNotificationSettings.rules.invalidEmail',
  )
  .label('packages.ui-users.components.FormNotificationSettings.labels.infoEmail')
  .hint({ kind: 'email' })

const TypeOrder = record({ value: text().max(100), order: whole().min(0) })

export const UsersApi = {
  PUB: {
    /**
     * The people of the caller's company, to be named on screens, with those who have left: the work that they did names
     * them still. Choices leave out who is `deleted`. Nobody has to be asked for by his id any more.
     */
    COMPANY_ALL: publication('Orvana_Users_CompanyAll', { args: [text().optional()], ...signedIn }),
  },

  /** The caller's own document, as it stands on the server. */
  me: method('Orvana_User_Me', { args: [], ...signedIn, on: 'server', gives: as<User | undefined>() }),

  /** True for who has founded his farm with an address that another has proved by now: he needs one of his own. */
  updateLastLogin: method('Orvana_User_UpdateLastLogin', {
    args: [],
    ...signedIn,
    on: 'server',
    gives: as<boolean>(),
  }),

  /** Where the caller begins his day; null leaves it to the program. */
  setHomepage: method('Orvana_Users_SetHomepage', {
    args: [HomepageSchema.optional()],
    ...signedIn,
    run: homepage => storeMine({ homepage: homepage ?? undefined }),
  }),

  savePrivateTrack: method('Orvana_User_SavePrivateTrack', {
    args: [record({ scoutPrivateTrack: flag() })],
    ...signedIn,
    run: ({ scoutPrivateTrack }) => storeMine({ scoutPrivateTrack }),
  }),

  saveViewSettings: method('Orvana_User_SaveViewSettings', {
    args: [record({ activities: free().optional(), map: free().optional() })],
    ...signedIn,
    run: views => storeMine(below('views', views)),
  }),

  /** Kinds of work in the order of the caller's own pickers: those that moved take the place of their former entries. */
  updateActivityTypeOrder: method('Orvana_User_UpdateActivityTypeOrder', {
    args: [record({ activityTypes: list(TypeOrder).max(1000), order: list(TypeOrder).max(1000) })],
    clean: true,
    ...signedIn,
    run({ activityTypes, order: moved }) {
      const places = new Map([...activityTypes, ...moved].map(({ value, order }) => [value, order]))
      const types = [...places].map(([value, order]) => ({ value, order }))
      storeMine({ 'views.activities.activity_types_order': types.sort((one, other) => one.order - other.order) })
    },
  }),

  saveMapSettings: method('Orvana_User_SaveMapSettings', {
    args: [record({ machineSortMode: text().max(50).optional(), showCategories: flag().optional() })],
    ...signedIn,
    run: settings => storeMine(below('mapSettings', settings)),
  }),

  saveMachinesSettings: method('Orvana_User_SaveMachinesSettings', {
    args: [record({ inspectionDueDays: number().min(0).max(3650) })],
    ...signedIn,
    run: settings => storeMine(below('machinesSettings', settings)),
  }),

  saveInfoMail: method('Orvana_User_SaveUserInfoMail', {
    args: [InfoEmail],
    ...signedIn,
    // who hasn't chosen another gets them wherever he signs in with by then
    run: address => storeMine({ info_email: address.toLowerCase() === currentUserEmail() ? undefined : address }),
  }),

  /** The caller's account at the cadastre's portal, without its password. */
  getCuzkCredentials: method('Orvana_User_GetCuzkCredentials', {
    args: [],
    ...signedIn,
    on: 'server',
    gives: as<{ username?: string; subjectId?: string }>(),
  }),
  /** A password that is left out stays as it is. */
  saveCuzkCredentials: method('Orvana_User_SaveCuzkCredentials', {
    args: [record({ username: text().max(200).optional(), password: text().max(200).optional() })],
    clean: true,
    ...signedIn,
    on: 'server',
  }),

  /** Marks that somebody has got his first sensor, so that his dashboard is laid out for him. */
  setUsersFirstSensorFlag: method('Orvana_User_SetUsersFirstSensorFlag', {
    args: [record({ user_id: text(), usersFirstSensorFlag: flag() })],
    may: ({ user_id }) => {
      const { userId, user } = currentCaller()
      if (user_id === userId || userIsInGroup('admins', 'sales')) return true
      return !!user?.companyId && companyIdByUser(user_id) === user.companyId
    },
    on: 'server',
  }),
}
