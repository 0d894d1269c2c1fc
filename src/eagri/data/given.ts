// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { type User, Users } from '../../accounts/data/users.ts'
import { CropColors } from '../../core/data/cropColours.ts'
import { dayOf } from '../../core/data/dates.ts'
import { Units } from '../../core/data/units.ts'
import {
  companyWiseIdQuery,
  currentCaller,
  flag,
  number,
  record,
  securityQueryWrapper,
  text,
} from '../../platform/data.ts'
import { EagriLandAreasAEO2 as theEagriLandAreasAEO2 } from './codeLists/codeLists.ts'
import { offered } from './codeLists/entries.ts'
import { EagriFertilizersNitro as theEagriFertilizersNitro, type Fertilizer } from './codeLists/fertilizers.ts'
import { byCode, EagriLandAreas as theEagriLandAreas } from './landBlockRecords.ts'
import { AppLogs, AppLogsModel as theAppLogsModel } from './portal/appLogs.ts'
import { BADGE, type Badged, lacks } from './portal/badges.ts'

/**
 * `Object.assign` adds the methods to the collection itself and returns that same object, so
 * whoever imports it from its own file gets them too once this one is loaded.
 */
export const EagriLandAreasAEO2 = Object.assign(theEagriLandAreasAEO2, {
  // Finds the user's records of one block that were in force on a given day.
  findEagriLandAreaAEOsByCodeSquare(
    userId: string,
    iddpb: string | number,
    code: string | number,
    square: string | number,
    date: Date = new Date(2015, 5, 1),
  ) {
    // Both ends count as in force: a record that ends on this very day is still found. One without
    // an end has null there and is taken as lasting.
    const day = dayOf(date)
    return theEagriLandAreasAEO2.find(
      securityQueryWrapper(
        {
          'item.IDDPB': iddpb,
          'item.ZKOD': code,
          'item.CTVEREC': square,
          'item.PLATNOSTOD': { $lte: day },
          $or: [{ 'item.PLATNOSTDO': null }, { 'item.PLATNOSTDO': { $gte: day } }],
          user_id: userId,
        },
        userId,
      ),
    )
  },
  removeUsers(userId: string | null | undefined): void {
    // Without an id nothing may be removed: in a Mongo selector null would match the records that
    // have no user.
    if (userId) theEagriLandAreasAEO2.remove({ user_id: userId })
  },
})

export const EagriFertilizersNitro = Object.assign(theEagriFertilizersNitro, {
  /** Farm manures. */
  getManuresOptions(): Fertilizer[] {
    // `$and` keeps the two conditions apart, so that neither can overwrite a key of the other, as
    // spreading them into one object could.
    return theEagriFertilizersNitro.find({ $and: [offered(), { MD: 'HS' }] }).fetch()
  },
})

/** The user's alone, not his colleagues'. */
const only = (userId: string | undefined) => ({ user_id: userId ?? { $in: [] } })
/**
 * Asked anew at each call, because the default of a parameter is evaluated then. Where there is no
 * user, `only` turns it into `$in: []`, which matches nothing.
 */
const me = () => currentCaller().userId
const byRegistryUser = (id: string) => ({ 'land_area.UZIVATEL.IDUZIVATELE': id })

const keys = ['ZAKLADNI', 'IDDPB', 'ZKOD', 'CTVEREC', 'PREKRYVKATUZE', 'KULTURA', 'KULTURANAZEV', 'VYMERA']
/**
 * A projection such as `{ name: 1, 'land_area.IDDPB': 1 }`: it names single keys of `land_area`,
 * so the rest of that record isn't loaded. A key that maps come to need has to be added to the
 * list above.
 */
const DRAWN = Object.fromEntries(
  ['name', 'size', 'polygon', 'user_id', ...keys.map(key => `land_area.${key}`)].map(path => [path, 1 as const]),
)

export const EagriLandAreas = Object.assign(theEagriLandAreas, {
  // An undefined `userId` counts as left out, so it means the caller and not everybody.
  findEagriLandAreaByCodeSquare(code: string, square: string, userId = me()) {
    return theEagriLandAreas.findOne({ ...byCode(code, square), ...only(userId) })
  },
  findEagriLandAreaByIddpbCodeSquare(iddpb: string, code: string, square: string, userId = me()) {
    return theEagriLandAreas.findOne({ 'land_area.IDDPB': iddpb, ...byCode(code, square), ...only(userId) })
  },
  // Goes through `securityQueryWrapper` and not `only`, so what it finds isn't bound to one user's
  // own records by this file. An empty list finds nothing.
  findByIDDPBs(iddpbs: readonly string[], userId: string | undefined) {
    return theEagriLandAreas.find(securityQueryWrapper({ 'land_area.IDDPB': { $in: [...iddpbs] } }, userId))
  },
  /** Blocks in force, the largest first, with what maps draw. */
  findAll(ids: string | readonly string[] | null | undefined, userId: string | undefined) {
    // No ids at all means every block that the wrapper lets through. An empty array is not the
    // same: it is truthy and goes to `companyWiseIdQuery` as a choice.
    const chosen = ids ? companyWiseIdQuery(ids, userId) : securityQueryWrapper({}, userId)
    return theEagriLandAreas.find({ ...chosen, 'land_area.STAV': 'UCINNY' }, { fields: DRAWN, sort: { size: -1 } })
  },

  // `$ne: 1` also matches blocks that have no `customer` key, so a block is the farm's own unless
  // it is marked.
  findMyLandAreas(registryUser: string) {
    return theEagriLandAreas.find({ ...only(me()), ...byRegistryUser(registryUser), 'land_area.customer': { $ne: 1 } })
  },
  // Bound to the caller's own records, whoever the customer is; the next method asks for one
  // registry user instead and goes through the wrapper.
  findCustomersLandAreas() {
    return theEagriLandAreas.find({ ...only(me()), 'land_area.customer': 1 })
  },
  findCustomersLandAreasByEagriUser(registryUser: string, userId: string | undefined) {
    return theEagriLandAreas.find(
      securityQueryWrapper({ ...byRegistryUser(registryUser), 'land_area.customer': 1 }, userId),
    )
  },

  removeEagriLandAreaByIddpbCodeSquare(iddpb: string, code: string, square: string) {
    return theEagriLandAreas.remove({ 'land_area.IDDPB': iddpb, ...byCode(code, square), ...only(me()) })
  },
  // Without the IDDPB this is wider than the method above: each of the caller's blocks with that
  // code and square goes.
  removeEagriLandAreaByCodeSquare(code: string, square: string) {
    return theEagriLandAreas.remove({ ...byCode(code, square), ...only(me()) })
  },
  removeCustomerLandAreas(registryUser: string, district: string) {
    // Both are needed to narrow the removal down to one customer in one district. The 0 stands for
    // the number of records removed.
    if (!registryUser || !district) return 0
    const theirs = { ...byRegistryUser(registryUser), 'land_area.district.KUKOD': district }
    return theEagriLandAreas.remove({ ...only(me()), ...theirs, 'land_area.customer': 1 })
  },
  // Takes the blocks marked as customers' along with the others, as `customer` isn't asked for. An
  // empty registry user removes nothing.
  removeLandAreas(registryUser: string) {
    return registryUser ? theEagriLandAreas.remove(securityQueryWrapper(byRegistryUser(registryUser), me())) : 0
  },
})

export const AppLogsModel = Object.assign(theAppLogsModel, {
  clearLogs(type: string = theAppLogsModel.TYPE.GENERAL): void {
    // Entries that were archived before are passed over, so they keep the time at which that
    // happened.
    const live = { user_id: currentCaller().userId ?? { $in: [] }, type, archived: null }
    // The logs are only marked, not deleted. Without `multi` Mongo would change just the first one
    // that matches.
    AppLogs.update(live, { $set: { archived: new Date() } }, { multi: true })
  },
  // Returns through the extended model, which is there by the time anybody calls this.
  clearImportLogs: (): void => AppLogsModel.clearLogs(theAppLogsModel.TYPE.IMPORT),
})

/**
 * Milliseconds in a day.
 */
const day = 86_400_000
/**
 * High enough to count as older than any limit used below. It also stands in for a user who isn't
 * found or has no such date, so an unknown id is "really old" and no newbie.
 */
const neverSignedIn = 99_999
/**
 * Days with their fraction: 36 hours give 1.5.
 */
const ageSince = (instant: Date | undefined): number =>
  instant ? (Date.now() - instant.getTime()) / day : neverSignedIn

/**
 * Answers questions about a user's age and last sign-in by id, reading the record anew each time.
 * The methods call each other through `UsersInspector` and not `this`, so they also work when
 * handed on by themselves.
 */
export const UsersInspector = {
  BADGE,
  getAgeInDays: (userId: string): number => ageSince(Users.findOne(userId)?.createdAt),
  isYoungerThanDays: (userId: string, days: number): boolean => UsersInspector.getAgeInDays(userId) < days,
  // The exact opposite of `isYoungerThanDays`: a user of exactly `days` days is older, never both
  // or neither.
  isOlderThanDays: (userId: string, days: number): boolean => UsersInspector.getAgeInDays(userId) >= days,
  getLastLoginBeforeDays: (userId: string): number => ageSince(Users.findOne(userId)?.lastLoginAt),
  getUser: (userId: string): User | undefined => Users.findOne(userId),
  // Two days either way, ends included: for 30 that is from 28 to 32.
  isAgedAround: (userId: string, days: number): boolean => Math.abs(UsersInspector.getAgeInDays(userId) - days) <= 2,
  lastLoginMoreThanDays: (userId: string, days: number): boolean =>
    UsersInspector.getLastLoginBeforeDays(userId) >= days,
  /** A month to get to know the program, a year until it is a habit. */
  isNewbie: (userId: string): boolean => UsersInspector.isYoungerThanDays(userId, 30),
  // Has no upper limit, so whoever is `isReallyOld` is this as well.
  isBadlyOld: (userId: string): boolean => UsersInspector.isOlderThanDays(userId, 90),
  isReallyOld: (userId: string): boolean => UsersInspector.isOlderThanDays(userId, 365),
  // Where `lacks` can't tell, the user counts as one with a problem.
  hasProblemBadges: (user: Badged): boolean => lacks(user, BADGE.GPS_WORKING_AFTER_ASSIGNED_TO_MACHINE) ?? true,
}

/** The class that gives a list's entry the colour of its crop. */
export const cropColor = (cropId: string | number | null | undefined): string => CropColors.getById(cropId)

/**
 * The search form below takes both its choices for waters and the one it starts with from here, so
 * the default is written the same way as the options.
 */
const { WATERS_2LVL_TYPES, WATERS_2LVL_OPTIONS } = Units.PP

/** The form by which a product is looked for. */
export const PlantsProtectionSearchSchema = record({
  search: record({
    name: text()
      .optional()
      .label('eagri.codeLists.protectionSearch.name')
      .hint({ placeholder: 'eagri.codeLists.protectionSearch.holder' }),
    crop_id: text().optional().label('eagri.codeLists.protectionSearch.crop'),
    pp_function: text().optional().label('eagri.codeLists.protectionSearch.function'),
    eco: text().optional().label('eagri.codeLists.protectionSearch.eco'),
    active_component: text().optional().label('eagri.codeLists.protectionSearch.substance'),
    waters_2lvl: text()
      .default(WATERS_2LVL_TYPES.NO_RESTRICTIONS)
      .label('eagri.codeLists.protectionSearch.waters')
      .hint({ options: WATERS_2LVL_OPTIONS, firstOption: false }),
    onlyStores: flag().optional(),
  })
    .optional()
    .label('eagri.codeLists.protectionSearch.search'),
  limit: number().default(50).label('eagri.codeLists.protectionSearch.limit'),
  skip: number().default(0).label(''),
})
