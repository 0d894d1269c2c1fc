/*
 * Lays down the shape of an account document, from small records for settings, farm, registry
 * access and sensors up to the profile and then the whole user. The accounts collection takes this
 * schema as its own, and the User type is derived from it, so a change here reaches both the
 * checks and the typing of code that reads users. Many profile parts are free-form; what bounds
 * them here is the size check on the profile as a whole.
 */
import { CompanySchema, EagriSchema } from '../../../core/data/schemas/defs.ts'
import { date, flag, free, list, number, Patterns, record, text, whole } from '../../../platform/data.ts'
import { areLayers, staysSmall } from './profiles.ts'

/**
 * The const assertion keeps the literal type true, which would otherwise widen to boolean.
 */
const hidden = { hidden: true } as const

/**
 * Zero is a valid value for both notify fields, so test them for undefined and not for truthiness.
 * Forms may write these settings only where letUsersWrite lists them one by one: a new field needs
 * its own entry there.
 */
const SettingsSchema = record({
  notifyBeforeNoteDueDate: whole().min(0).max(365).optional().label('notify before note due date'),
  notifyAfterNoteDueDate: whole().min(0).max(365).optional().label('notify after note due date'),
  defaultFilterSets: free().optional(),
  /** He has said that he goes on without fields, as a farm with animals alone does. */
  withoutFields: flag().optional(),
})

/**
 * Unlike the settings, the farm is listed in letUsersWrite as a whole, so a field added here needs
 * no entry of its own.
 */
const FarmSchema = record({
  plantsProduction: text().optional().label('plants production').hint({ rows: 3 }),
  animalsProduction: text().optional().label('animals production').hint({ rows: 3 }),
})

/**
 * The caller can send username and password through saveCuzkCredentials, but not subjectId. What
 * getCuzkCredentials declares to give back leaves the password out.
 */
const CuzkSchema = record({
  username: text().optional(),
  password: text().optional().secret(),
  subjectId: text().optional(),
})

/** Kept while the farm's land is updated from the registry, and gone afterwards. */
const CountersSchema = record({
  landAreasToUpdate: number().optional(),
  landAreasUpdated: number().optional(),
  /** Of the running step; null until the first one has begun. */
  title: text().default(null),
  goToAppEnabled: flag().optional(),
  resetDate: date().optional(),
  lastIncDate: date().optional(),
})

/**
 * Left open for keys beyond those named here.
 */
const SensorDashboardSchema = record({
  usersFirstSensorFlag: flag().optional(),
  tabs: list(free()).optional(),
  sensors: list(text()).optional(),
  overviews: free<Record<string, string[]>>().optional(),
}).open()

/**
 * The language pattern checks form only: "cs" and "en-GB" pass, "EN" and "en-gb" don't. "de"
 * passes too, yet the update hook of the accounts collection refuses it as a new value, while one
 * stored earlier may stay. A country, once given, needs both its name and its two-letter code.
 */
export const UserProfile = record({
  name: text().max(200).optional().label('name'),
  language: text()
    .pattern(/^[a-z]{2}(-[A-Z]{2})?$/)
    .optional(),
  phone: text().max(50).optional(),
  birthday: date().optional(),
  gender: text().allowed(['Male', 'Female']).optional(),
  organization: text()
    .pattern(/^[a-z0-9A-Z .]{3,30}$/)
    .optional(),
  website: text().pattern(Patterns.url).optional(),
  bio: text().optional(),
  country: record({ name: text(), code: text().pattern(/^[A-Z]{2}$/) }).optional(),
  company: CompanySchema.optional(),
  companies: list(CompanySchema).optional(),
  company_branch_id: text().optional(),
  eagri: EagriSchema.optional(),
  cuzk: CuzkSchema.optional(),
  farm: FarmSchema.optional(),
  settings: SettingsSchema.optional(),
  stats: free().optional(),
  hubspot: free().optional(),
  counters: CountersSchema.optional(),
  /** Two corners around the farm's land: the greatest latitude and longitude, then the least. */
  boundaries: list(free<{ lat: number; lng: number }>()).optional(),
  trackerId: text().optional().label('tracker id').hint({ placeholder: '00:AB:CD:EF:FE:FF' }),
  badges: free<Record<string, unknown>>().optional(),
  layers: free<Record<string, boolean>>().check(areLayers).optional(),
  homepage: free<{ path?: string; params?: object; queryParams?: object; routeName?: string }>().optional(),
  import: free().optional(),
  predictions: free().optional(),
  sensors: free().optional(),
  sensors2new: SensorDashboardSchema.optional(),
  activities: free().optional(),
  views: free().optional(),
  machinesSettings: free().optional(),
  fields: free().optional(),
  refueling_user_pairing_key: text().optional(),
  tablesSettings: free<Record<string, string[]>>().optional(),
  custom_attributes: free().optional(),
  integrations: free().optional(),
  role_id: text().optional(),
  scoutPrivateTrack: flag().optional(),
  machine_id: list(text()).optional(),
  mapSettings: free().optional(),
  beta: free().optional(),
  info_email: text().optional(),
})

/**
 * Roles are kept by company id, and only those under the user's current companyId count. With
 * companyId "c1" and roles { c1: ["machine.without_machine"] }, getMachinesFromRoles gives [null],
 * work without a machine; were companyId "c2", it would give an empty list, which means no limit.
 * The order of emails matters, since the first address is the one shown and compared. An absent
 * withoutPassword counts as having a password when the last administrator is looked for.
 */
export const UsersSchema = record({
  _id: text().optional().hint(hidden),
  username: text()
    .pattern(/^[a-z0-9A-Z_]{3,15}$/)
    .optional(),
  emails: list(
    record({ address: text().pattern(Patterns.email).optional().label('email'), verified: flag() }),
  ).optional(),
  createdAt: date(),
  updatedAt: date()
    .optional()
    .onSave(() => new Date()),
  lastLoginAt: date().optional(),
  profile: UserProfile.check(staysSmall).optional(),
  services: free().optional(),
  hubspot: free().optional(),
  ownerId: text().optional(),
  companyOwnerId: text().optional(),
  companyId: text().optional(),
  deleted: date().optional(),
  /** Nobody can sign in yet: a colleague has added him or changed his address, and he has not chosen a password. */
  withoutPassword: flag().optional(),
  /** He had chosen one, which ended with a former address. */
  hadPassword: flag().optional(),
  source: record({
    utm_source: text().optional(),
    utm_medium: text().optional(),
    utm_campaign: text().optional(),
    utm_term: text().optional(),
    utm_content: text().optional(),
  }).optional(),
  roles: free<Record<string, string[]>>().optional(),
  _impersonateToken: text().optional(),
  note: text().optional().label('note').hint({ rows: 3 }),
  status: record({
    lastlogin: record({ date: date().optional(), ipAddr: text().optional() }).optional(),
    userAgent: text().optional(),
    idle: flag().optional(),
    lastActivity: date().optional(),
    online: flag().optional(),
  }).optional(),
  instance: text().optional(),
})
