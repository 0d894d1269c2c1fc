// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { currentCaller, type Doc, findUser, GLOBAL_ROLES, type Options, t } from '../../platform/data.ts'
import { CommLog as theCommLog, CommLogSchema } from './commLog.ts'
import { Companies as theCompanies } from './companies.ts'
import { Integrations as theIntegrations } from './integrations.ts'
import { type DeviceKind, ProductMovesHelpers as theProductMovesHelpers } from './productMoves.ts'
import { getUserName, userEmailByUser } from './userNames.ts'
import { currentUser, type User, Users } from './users.ts'

/**
 * What the caller supplies; the time is set by insertNew, and events come later through
 * insertEvent.
 */
type Entry = Omit<Doc<typeof CommLogSchema>, '_id' | 'processed_at' | 'events'>

/**
 * Object.assign adds to the very collection that commLog.ts exports and returns it, so there is
 * still one collection. Only the type seen here knows the added methods. The same holds for the
 * other three objects extended below.
 */
export const CommLog = Object.assign(theCommLog, {
  // Fields are named one by one, so whatever else an untyped caller passes doesn't reach the
  // record.
  insertNew({ step_id, user_id, badges, mail_id, recipient_mail, subject, body }: Entry): string {
    const processed_at = new Date()
    return theCommLog.insert({ step_id, user_id, badges, mail_id, recipient_mail, subject, body, processed_at })
  },
  // Finds the mail by the mail service's id, not by the record's own, so an entry stored without
  // `mail_id` can't be reached this way.
  insertEvent({ mail_id, event }: { mail_id: string; event: Record<string, unknown> }): void {
    theCommLog.update({ mail_id }, { $push: { events: event } })
  },
})

export const Companies = Object.assign(theCompanies, {
  // Looks among the devices of people and of implements alike. The address has to match exactly,
  // upper and lower case included; without a user, a company or an address the answer is false.
  isUsersRegisteredDevice(userId: string | undefined, addr: string | undefined): boolean {
    const companyId = findUser(userId)?.companyId
    const devices = companyId ? theCompanies.findOne(companyId)?.devices : undefined
    return !!addr && [...(devices?.users ?? []), ...(devices?.implements ?? [])].some(device => device.addr === addr)
  },
})

export const Integrations = Object.assign(theIntegrations, {
  // An unknown value gives an empty label instead of an error.
  getTypeOptionLabel(value: string): string {
    const type = theIntegrations.TYPES_ALL.find(each => each.value === value)
    return type ? t(type.label) : ''
  },
})

/**
 * All three expect capitals. Colons are optional after each pair but the last: ID takes 12
 * hexadecimal digits, LoRa 16. GPS takes 8 to 10 letters, digits or dashes.
 */
const DEVICE_REGEXES = {
  ID_REGEX: /^([0-9A-F]{2}:?){5}([0-9A-F]){2}$/,
  LORA_REGEX: /^([0-9A-F]{2}:?){7}([0-9A-F]){2}$/,
  GPS_REGEX: /^[0-9A-Z-]{8,10}$/,
}

/**
 * No code fits two patterns, as the lengths without colons differ (8 to 10, 12, 16) and GPS allows
 * no colon. A new pattern that overlaps would make the order matter, since the first match wins.
 */
const KINDS: readonly [RegExp, DeviceKind][] = [
  [DEVICE_REGEXES.GPS_REGEX, { short: 'GPS', long: 'GPS jednotka', color: 'light-green' }],
  [DEVICE_REGEXES.ID_REGEX, { short: 'ID', long: 'ID čip (osobní nebo agregace)', color: 'lime' }],
  [DEVICE_REGEXES.LORA_REGEX, { short: 'LoRa', long: 'IoT senzor (LoRa DevEUI)', color: 'light-blue' }],
]

export const ProductMovesHelpers = Object.assign(theProductMovesHelpers, {
  DEVICE_REGEXES,
  isComplaint: (type: string | undefined): boolean => type === theProductMovesHelpers.PRODUCT_MOVE_TYPES.COMPLAINT,

  // Capitals are made here, so a code may come as typed. The spread turns "no match" into an empty
  // object and hands out a copy, which keeps KINDS unchanged by callers.
  recognizeDeviceByCode(code: string | undefined): Partial<DeviceKind> {
    const written = code?.toUpperCase() ?? ''
    return { ...KINDS.find(([pattern]) => pattern.test(written))?.[1] }
  },
})

export function getSalesOptions(): { value: string; label: string }[] {
  // Undefined means that the caller may not ask, and gives no options at all. An administrator
  // gets the entry for all sales even when there are no sales people.
  const sales = findSales(currentCaller().userId)
  if (!sales) return []
  const people = sales.map(user => ({ value: user._id, label: user.emails?.[0]?.address ?? '' }))
  return [{ value: '', label: t('packages.users.allSales') }, ...people]
}

/**
 * Anything missing on the way, even the user, counts as a hidden layer.
 */
export function getLayerVisibility(layer: string): boolean {
  return currentUser()?.profile?.layers?.[layer] ?? false
}

export function isOwnerOrIsUserInCompany(user: User, ownerId?: string, companyId?: string): boolean {
  // The company has to be given: otherwise two missing ids would be equal and make strangers
  // colleagues.
  return user._id === ownerId || (!!companyId && user.companyId === companyId)
}

/** "Jana Novotná (jana@farma.cz)" */
export function getUserNameEmail(userId: string | undefined): string {
  const user = Users.findOne(userId)
  const [name, email] = [getUserName(user), userEmailByUser(user)]
  // Where name and address are the same text it is written once; where one is missing the other
  // stands alone.
  return name && email && name !== email ? `${name} (${email})` : name || email
}

/** Sales staff, for those who administer the service. */
export function findSales(userId: string | undefined, options: Options = {}) {
  // Judges the person whose id is passed, who needn't be the caller. Others than administrators
  // get undefined, which differs from a search that finds nobody.
  const roles = userId ? Users.findOne(userId)?.roles?.[GLOBAL_ROLES] : undefined
  return roles?.includes('admins') ? Users.find({ [`roles.${GLOBAL_ROLES}`]: 'sales' }, options) : undefined
}
