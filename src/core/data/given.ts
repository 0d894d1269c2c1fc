// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import {
  copy,
  currentCaller,
  findUser,
  GLOBAL,
  GLOBAL_ROLES,
  number,
  Patterns,
  publicSettings,
  t,
  text,
  userIsInGroup,
  whole,
} from '../../platform/data.ts'
import { SensorsConfigs } from '../../sensors/data/channels.ts'
import { instantAt } from './clock.ts'
import {
  type DateLike,
  dayOf,
  differenceInSecondsNormalized,
  endOfDay,
  readDay,
  startOfDay,
  writeDate,
} from './dates.ts'
import { FieldHelpers as theFieldHelpers } from './fieldHelpers.ts'
import { createVarietiesString, getFullName, getLandAreaName, type NamedField } from './fieldNames.ts'
import { __localizedNumber, type Amount, formatDurationDayDiff, formatHectares } from './formatting.ts'
import { Fuel as theFuel } from './fuel.ts'
import { ProductQualityApi as theProductQualityApi, type QualityProperty } from './grain.ts'
import { names, OrvApi as theOrvApi } from './methodNames.ts'
import { Nitro2016 as theNitro2016 } from './nitrateLimits.ts'
import { readNumber, round } from './numbers.ts'
import { isOpenEnd } from './registry.ts'
import { SchemaDefs as theSchemaDefs } from './schemas/defs.ts'
import { windDirBearing } from './sensors/wind.ts'
import { Nitro2016Data } from './tables/nitrateLimits.ts'
import type { TrackRecord } from './tracks/records.ts'
import { Units as theUnits } from './units.ts'
import type { WorkOnLand } from './workedArea.ts'

export const Fuel = Object.assign(theFuel, {
  getFuelLabel: (value: string | null | undefined): string =>
    theFuel.getFuelOptions().find(option => option.value === value)?.text ?? '',
})

export const ProductQualityApi = Object.assign(theProductQualityApi, {
  /** Where the values stand in the record that carries them. */
  propertiesToFormFields: (names: readonly QualityProperty[]) => names.map(name => `product_quality.${name}` as const),
})

const CEREAL_CROPS: readonly number[] = [
  100, 101, 102, 103, 104, 105, 106, 107, 108, 109, 110, 111, 112, 114, 423, 433, 434, 449, 96, 97, 98, 99, 472,
]

function erosionCategoryLabel(code: string | null | undefined): string {
  if (code === '1') return t('packages.farm-lib.Nitro2016.erosionCategories.high')
  if (code === '2') return t('packages.farm-lib.Nitro2016.erosionCategories.mild')
  if (code === '3') return t('packages.farm-lib.Nitro2016.erosionCategories.notEndangered')
  return ''
}

export const Nitro2016 = Object.assign(theNitro2016, {
  CEREAL_CROPS,
  isCerealCrop: (cropId: string | number): boolean => CEREAL_CROPS.includes(Number.parseInt(String(cropId), 10)),
  /** The main field crops. */
  getNitroCropIds: (): string[] => [...new Set(Nitro2016Data.appendix3tab4.flatMap(row => row.crop_ids))],
  erosionCategoryLabel,
  fields: Object.assign(theSchemaDefs.fields, {
    companyAddress: () => ({
      name: text().optional(),
      id: text(),
      vat: text().optional(),
      street: text().optional(),
      city: text().optional(),
      zip: text().optional(),
      web: text().optional(),
    }),
  }),
})

export const SchemaDefs = Object.assign(theSchemaDefs, {
  hiddenId: () => text().optional().hint({ hidden: true }),
  optionalNumber: (label: string) => whole().min(0).max(100).default(100).optional().label(label),
  optionalDecimal: (label: string) => number().min(0.01).optional().label(label),
  optionalString: (label: string) => text().optional().label(label),
})

const two = (number: number) => String(number).padStart(2, '0')

export const DateTimeHelpers = {
  /** Every quarter of an hour, and the day's last minute, which reaches to its last second. */
  getTimeValues(): { label: string; value: string }[] {
    const quarters = Array.from({ length: 24 * 4 }, (_, i) => `${two(Math.floor(i / 4))}:${two((i % 4) * 15)}`)
    return [...quarters.map(time => ({ label: time, value: time })), { label: '23:59', value: '23:59:59' }]
  },

  /** The last thirty days, as a form for a period starts with. */
  getFromToTodayDoc() {
    const now = new Date()
    const monthAgo = new Date(now.getTime() - 30 * 86_400_000)
    return { from: startOfDay(monthAgo), to: endOfDay(now), from_time: '00:00', to_time: '23:59' }
  },

  getSeasonRangeDates(year: number) {
    return { startOfYear: instantAt(year, 1), endOfYear: endOfDay(`${year}-12-31`) }
  },
}

function relativeUnitConversion(from: string, to: string, value: number): number | undefined {
  if (from === to) return value
  if (![from, to].every(unit => theUnits.RELATIVE_UNIT_VALUES.includes(unit))) return undefined
  return theUnits.absoluteUnitConversion(theUnits.getAbsoluteUnit(from), theUnits.getAbsoluteUnit(to), value)
}

export const Units = Object.assign(theUnits, {
  relativeUnitConversion,
  /** To the millimetre. */
  metersToKilometersFixed: (meters: number): number => Number((meters / 1_000).toFixed(6)),
})

const hectares = (size: number | string) => `${formatHectares(size)} ha`

interface Listed<D> {
  find(selector: { _id: { $in: string[] } }): { fetch(): readonly D[] }
}
type Crops = Parameters<typeof getFullName>[4]

export const FieldHelpers = Object.assign(theFieldHelpers, {
  /** Each standstill keeps its first record. */
  removeZeroSpeeds<T extends TrackRecord>(records: readonly T[]): T[] {
    return records.filter((record, i) => i === 0 || record.speed !== 0 || records[i - 1]?.speed !== 0)
  },

  getLPISCodeName(field: NamedField | null | undefined): string {
    if (!field?.size) return ''
    const { name, land_area } = field
    return `${hectares(field.size)} ${name ? ` ${name} ` : ''}${land_area?.ZKOD ?? ''} ${land_area?.CTVEREC ?? ''}`
  },

  /** All fields of an activity, a line each. */
  getFullNameNoGroups(
    landAreas: WorkOnLand['land_areas'],
    fields: Listed<NamedField>,
    fieldCrops: Crops,
    from?: DateLike,
    to?: DateLike,
  ): string {
    const ids = (landAreas ?? []).flatMap(({ land_area_id }) => land_area_id ?? [])
    const lines = fields
      .find({ _id: { $in: ids } })
      .fetch()
      .map(field => {
        const crop = field._id && fieldCrops.findByLandAreaIdWithGroups(field._id, from, to).fetch()[0]?.crop_name
        const parts = [
          Number(field.size) ? hectares(field.size!) : '',
          getLandAreaName(field),
          field.land_area?.KULTURANAZEV,
          field.name,
          crop && `- ${crop}`,
        ]
        return `${parts.filter(Boolean).join(' ')}\n`
      })
    return lines.join('') || t('packages.farm-lib.FieldHelpers.selectArealOrParcel')
  },

  /** Under which name the harvest of a crop is stored. */
  createFieldCropStoreItemName(crop: { crop_name?: string | null; varieties?: unknown }): string {
    const varieties = createVarietiesString(crop.varieties)
    return (crop.crop_name ?? '') + (varieties && ` (${varieties})`)
  },

  getFirstFieldIdFromActivity(activity: WorkOnLand): string | null | undefined {
    const { land_areas, land_areas_groups } = activity
    return land_areas?.length ? land_areas[0]?.land_area_id : land_areas_groups?.[0]?.land_areas_group_id
  },

  sensorIconClass(key: string | null | undefined): string {
    if (/^temp[1-4]$/.test(key ?? '')) return 'fa fa-thermometer-half lightgrey-text'
    if (/^hum[1-4]$/.test(key ?? '')) return 'fa fa-tint lightgrey-text'
    return ''
  },

  /** Of rain and wet leaves there is none here, though screens show theirs. */
  sensorUnit(key: string | null | undefined): string {
    if (key?.startsWith('temp')) return '°C'
    if (key?.startsWith('hum')) return '%'
    if (!key || key === 'rainVolume' || key === 'leafWetness') return ''
    return SensorsConfigs.getConfig(key)?.unit ?? ''
  },
})

type Rule = (value: string | null | undefined) => true | string

/** Rules for inputs that check what is typed. */
export const OrvValidators = {
  /** In spite of the name an empty input passes. */
  emailRequired: [
    value =>
      !value ||
      Patterns.emailWithTLD.test(value) ||
      t('packages.ui-users.components.FormNotificationSettings.rules.invalidEmail'),
  ] as readonly Rule[],
}
export const inStagingSettings = (): boolean => publicSettings.environment === 'staging'
export const inDevelopmentSettings = (): boolean => publicSettings.environment === 'development'

export const isAdmin = (userId = currentCaller().userId): boolean =>
  findUser(userId)?.roles?.[GLOBAL_ROLES]?.includes(GLOBAL.ADMINS) ?? false
export const isSales = (): boolean => userIsInGroup('sales')
export const isDevs = (): boolean => userIsInGroup('devs')

const ORVANA_VERSION = '0.1.0'

/** The release number of the program, as people are asked for it when they call for help. */
export const orvanaVersion = (): string => ORVANA_VERSION
/** Pascals, as sensors measure them, in hectopascals. */
export function formatPressure(pascals: Amount): string {
  const pressure = typeof pascals === 'string' ? readNumber(pascals) : pascals
  return typeof pressure === 'number' ? __localizedNumber(pressure / 100, { maximumFractionDigits: 1 }) : ''
}
export const toFixed = (value: Amount, decimals: number): string =>
  __localizedNumber(value, { minimumFractionDigits: decimals, maximumFractionDigits: decimals })

/** The year of a validity's end; what still holds belongs to this year. */
export const formatDateYear = (end: DateLike): string => writeDate(isOpenEnd(end) ? new Date() : end, 'yyyy')

/** The day, "yyyy-MM-dd", of a typed "5. 3. 2021" or of what a calendar handed over; nothing for what is no day. */
export function parseDate(text: DateLike): string | null {
  if (typeof text !== 'string' || !/^\s*\d+\s*\./.test(text)) return dayOf(text) || null
  const typed = text
    .split('.')
    .map(part => part.trim().padStart(2, '0'))
    .join('.')
  const day = readDay(typed)
  return day && writeDate(day) === typed ? day : null // 31 February is no day
}

export const formatDurationDay = (from: DateLike, to: DateLike): string =>
  from && to ? formatDurationDayDiff(differenceInSecondsNormalized(to, from)) : ''

/** A multiple of the step: the nearest one above zero, where halves go down, and the one towards zero below it. */
export function roundTo(value: number, step: number): number {
  const rest = value % step
  return rest <= step / 2 ? value - rest : value + step - rest
}

/** Grouped by thousands, with separators of one's own: "1,234.5". Without a count of places there are two, or none. */
export function formattedNumber(
  value: number,
  places?: number,
  decimalSeparator?: string,
  groupSeparator = ',',
): string {
  if (!Number.isFinite(value)) throw new TypeError('number is not valid')
  const [whole = '', decimals] = String(round(value, places || (String(value).includes('.') ? 2 : 0))).split('.')
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, () => groupSeparator)
  return decimals === undefined ? grouped : grouped + (decimalSeparator || '.') + decimals
}

/** The low byte of every character: turns what a file writer gives as binary text into the file's bytes. */
export const toArrayBuffer = (text: string): ArrayBuffer =>
  Uint8Array.from({ length: text.length }, (_, i) => text.charCodeAt(i)).buffer

/** The value as a pattern that finds just this text. */
export const escapeRegex = (value: string | number): string => String(value).replace(/[.*+?=^!:${}()|[\]/\\]/g, '\\$&')

export const isTempSensor = (channel: string | null | undefined): boolean => !!channel?.startsWith('temp')
export const isHumSensor = (channel: string | null | undefined): boolean => !!channel?.startsWith('hum')

/** The icon of a grade on the Beaufort scale. */
export const windSpeedClass = (grade: number | null | undefined): string =>
  typeof grade === 'number' ? `wi-wind-beaufort-${grade}` : ''

/** No method answers to these: the server does the work by itself, or another method does it. */
const withoutMethod = {
  Calendar: { EventsApi: names('Calendar_Events_', 'Save', 'Delete', 'FindById') },
  Dynacrop: {
    DynacropApi: names(
      'Orvana_Dynacrop_',
      'DownloadObservations',
      'FetchAvailableObservations',
      'AdminTotalFieldsCount',
      'AdminTotalObservationsCount',
      'AdminTotalZonationsCount',
      'AdminUsersCount',
      'AdminCoveredArea',
      'AdminDeleteAllFields',
    ),
  },
  Eagri: {
    HarmfulOrganismsApi: names('Orvana_Eagri_', 'UpdateAllHarmfulOrganismsEnumeration', 'GetHarmfulOrganismsInfo'),
  },
  Ekosoft: { EkosoftApi: names('Ekosoft_Ekosoft_', 'GenerateMaintenance') },
  FieldsBackups: { FieldsBackupsApi: names('Orvana_FieldsBackup_', 'CreateBackup') },
  Refueling: {
    Cron: names('Orvana_RefuelingCron_', 'EvotechImport', 'FuelomatImport', 'ProcessRefueling'),
    RefuelingApi: names(
      'Orvana_Refueling_',
      'ResetCompaniesRefueling',
      'ResetCompanyRefueling',
      'EvotechInitialImport',
    ),
  },
  Stores: { Cron: names('Orvana_StoresCron_', 'ScheduledMoves') },
  Users: { UserApi: names('Orvana_User_', 'SetUserLanguage') },
}

type Names = Record<string, Record<string, Record<string, string>>>
const allNames: Names = copy(theOrvApi)
for (const [area, groups] of Object.entries(withoutMethod as Names))
  for (const [group, more] of Object.entries(groups)) Object.assign(((allNames[area] ??= {})[group] ??= {}), more)

export const OrvApi = allNames as typeof theOrvApi & typeof withoutMethod

export function windDirClass(direction: string | null | undefined): string {
  const bearing = windDirBearing(direction)
  return bearing && `wi wi-wind wi-middle from-${bearing}-deg`
}
