import {
  as,
  currentCaller,
  flag,
  free,
  method,
  number,
  Patterns,
  publication,
  record,
  text,
} from '../../platform/data.ts'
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

export const UsersApi = {
  PUB: {
    /** The people of the caller's company, to be named on screens; the id may be of one who has left it. */
    COMPANY_ALL: publication('Orvana_Users_CompanyAll', { args: [text().optional()], ...signedIn }),
  },

  /** The caller's own document, as it stands on the server. */
  me: method('Orvana_User_Me', { args: [], ...signedIn, on: 'server', gives: as<User | undefined>() }),

  updateLastLogin: method('Orvana_User_UpdateLastLogin', {
    args: [],
    ...signedIn,
    run() {
      Users.update(currentCaller().userId, { $set: { lastLoginAt: new Date() } })
    },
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
    args: [text().max(254).pattern(Patterns.email)],
    ...signedIn,
    run: info_email => storeMine({ info_email }),
  }),
}
