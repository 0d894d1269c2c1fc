/*
 * Turns the filters in force into chips, short labels with an icon. `chipsOf` skips empty lists
 * and hands other values to the function that `tellers` keeps under the filter's name; those look
 * up users, machines and implements, and mostly fall back to the name of the kind when nothing is
 * found. A filter without a teller, or with an empty label, leaves no chip. The three filters of
 * the period are read together by `periodText` and come first as one chip. Values that narrow
 * nothing must be left out by the caller, since several tellers have no words for them.
 */
import { getUserName } from '../../../accounts/data/userNames.ts'
import { Users } from '../../../accounts/data/users.ts'
import { ActivityFilters as F } from '../../../activities/data/tables/activityFilters.ts'
import type { DateLike } from '../../../core/data/dates.ts'
import { formatDatesFromTo } from '../../../core/data/formatting.ts'
import { MImplements } from '../../../machines/data/implements.ts'
import { Machines } from '../../../machines/data/machines.ts'
import { t, textTable } from '../../../platform/data.ts'
import type { FilterChip, Filters } from '../../../widgets/data/filters.ts'
import { getPresetDateLabel } from '../../../widgets/data/presets.ts'

const text = textTable('packages.ui-activities.components.FiltersToolbar.', [
  'formatFilterValues.allGroup',
  'formatFilterValues.animalsGroup',
  'formatFilterValues.archived',
  'formatFilterValues.bussinesTrack',
  'formatFilterValues.confirmed.all',
  'formatFilterValues.confirmed.discarded',
  'formatFilterValues.coveredAreaHi',
  'formatFilterValues.coveredAreaLo',
  'formatFilterValues.crops',
  'formatFilterValues.distanceHi',
  'formatFilterValues.distanceLo',
  'formatFilterValues.durationHi',
  'formatFilterValues.durationLo',
  'formatFilterValues.fields',
  'formatFilterValues.gpsOnly',
  'formatFilterValues.implements',
  'formatFilterValues.machines',
  'formatFilterValues.manualOnly',
  'formatFilterValues.multipleActivities',
  'formatFilterValues.noDriver',
  'formatFilterValues.noType',
  'formatFilterValues.onlyTransports',
  'formatFilterValues.plantsGroup',
  'formatFilterValues.privateTrack',
  'formatFilterValues.showTransports',
  'formatFilterValues.withoutMachine',
  'labels.aggregations',
  'labels.machines',
  'labels.othersCount',
])

/** Who or what has been deleted, or isn't shown to this person, goes by its kind: the list is narrowed all the same. */
const kind = textTable('widgets.filters.', ['assigned', 'driver', 'machine'])

/**
 * The icon may be missing, as it is for `confirmed`; an empty label means no chip.
 */
type Told = [label: string, icon?: string]

/**
 * Apart from the code for works without a type, the code is itself the key of its text.
 */
const typeName = (code: unknown) =>
  code === F.WITHOUT_ACTIVITY_TYPE ? text('formatFilterValues.noType') : t(String(code))
const person = (id: unknown) => getUserName(Users.findOne(String(id)))
const driverName = (id: unknown) =>
  id === F.WITHOUT_DRIVER ? text('formatFilterValues.noDriver') : person(id) || kind('driver')
/**
 * An unknown machine gives an empty string, not a text, so that `machine` and `named` can put the
 * kind in its place.
 */
const machineName = (id: unknown) => Machines.findOne(String(id))?.name ?? ''

/** The first one by its name, the others by their number. */
function several(value: unknown, nameOf: (value: unknown) => string, others: (name: string, count: number) => string) {
  // For ['pšenice', 'řepka', 'hrách'] the first is 'pšenice' and two remain, which gives 'pšenice
  // a 2 další'. One value is named without a count, and an empty list gives an empty label.
  const [first, ...rest] = value as unknown[]
  if (first === undefined) return ''
  return rest.length ? others(nameOf(first), rest.length) : nameOf(first)
}
/** Whose name isn't known here goes by the name of the kind. */
const named = (name: string, kind: string, others: string, count: number) =>
  name ? [name, count > 0 && others].filter(Boolean).join(' ') : kind

/**
 * The keys must equal the names of the filters, because `chipsOf` finds the teller by name. A
 * filter added without an entry here still narrows the list but shows no chip.
 */
const tellers: Record<string, (value: unknown) => Told> = {
  activityType: value => [typeName(value), 'check'],
  multipleActivityTypes: value => [
    several(value, typeName, (type, count) => text('formatFilterValues.multipleActivities', { type, count })),
    'check',
  ],
  machine: value => [machineName(value) || kind('machine'), 'settings'],
  machines(value) {
    const [first, ...rest] = value as string[]
    const count = rest.length
    // Only when it is chosen alone does this code have words of its own. With
    // ['activity.filter.without_machine', 'm1'] the count is 1, no machine is found under the
    // code, and the label becomes the kind, 'Stroje'.
    if (!count && first === F.WITHOUT_MACHINE) return [text('formatFilterValues.withoutMachine'), 'settings']
    const others = text('formatFilterValues.machines', { count })
    return [named(machineName(first), text('labels.machines'), others, count), 'settings']
  },
  implements(value) {
    const [first, ...rest] = value as string[]
    const count = rest.length
    // This text is made even for a count of 0; `named` then leaves it out.
    const others = text('formatFilterValues.implements', { count })
    return [named(MImplements.findOne(first)?.name ?? '', text('labels.aggregations'), others, count), 'device_hub']
  },
  fields: value => [text('formatFilterValues.fields', { count: (value as unknown[]).length }), 'dashboard'],
  driver: value => [driverName(value), 'person'],
  multipleDrivers: value => [
    several(value, driverName, (type, count) => text('formatFilterValues.multipleActivities', { type, count })),
    'person',
  ],
  planned: value => [t(String(value)), 'alarm'],
  assigned: value => [person(value) || kind('assigned'), 'assignment_ind'],
  // Whatever isn't `MANUAL` reads as GPS only, so a value that stands for both sources must not
  // get this far.
  source: value =>
    value === F.MANUAL
      ? [text('formatFilterValues.manualOnly'), 'pan_tool']
      : [text('formatFilterValues.gpsOnly'), 'location_on'],
  archived: () => [text('formatFilterValues.archived'), 'archive'],
  // A value of `false` would read as transports shown, so it too has to be dropped beforehand.
  showTransports: value => [
    text(value === F.ONLY_TRANSPORTS ? 'formatFilterValues.onlyTransports' : 'formatFilterValues.showTransports'),
    'near_me',
  ],
  confirmed: value => [
    text(value === F.NOT_CONFIRMED ? 'formatFilterValues.confirmed.discarded' : 'formatFilterValues.confirmed.all'),
  ],
  userConfirmed: value => [t(String(value)), 'how_to_reg'],
  distanceLo: distance => [text('formatFilterValues.distanceLo', { distance }), 'insert_invitation'],
  distanceHi: distance => [text('formatFilterValues.distanceHi', { distance }), 'insert_invitation'],
  // The number is put in as it was typed, without parsing: '1,5' gives 'Plocha od 1,5 ha'.
  coveredAreaLo: area => [text('formatFilterValues.coveredAreaLo', { area }), 'texture'],
  coveredAreaHi: area => [text('formatFilterValues.coveredAreaHi', { area }), 'texture'],
  durationLo: duration => [text('formatFilterValues.durationLo', { duration }), 'alarm'],
  durationHi: duration => [text('formatFilterValues.durationHi', { duration }), 'alarm'],
  crops: value => [
    several(value, String, (name, count) => text('formatFilterValues.crops', { name, count })),
    'icon-plodiny',
  ],
  customer: value => [String(value), 'business'],
  customers: value => [
    several(value, String, (name, count) => `${name} ${text('labels.othersCount', { count })}`),
    'business',
  ],
  privateTrack: value =>
    value === F.PRIVATE_TRACK
      ? [text('formatFilterValues.privateTrack'), 'person']
      : [text('formatFilterValues.bussinesTrack'), 'business_center'],
  activityGroup: value =>
    value === F.GROUP.PLANTS
      ? [text('formatFilterValues.plantsGroup'), 'view_quilt']
      : value === F.GROUP.ANIMALS
        ? [text('formatFilterValues.animalsGroup'), 'pets']
        : [text('formatFilterValues.allGroup'), 'work'],
}

/**
 * The chip of a period bears the name 'presetDate' alone, but closing it has to put back all three
 * of these, or the dates would go on narrowing the list.
 */
export const PERIOD = ['presetDate', 'dateFrom', 'dateTo'] as const

/** A period is one filter, whether it has a name or was set by hand. */
function periodText({ presetDate, dateFrom, dateTo }: Filters): string {
  // 'custom' marks days set by hand, which have no name, so the label then consists of the days
  // only.
  const name = typeof presetDate === 'string' && presetDate !== 'custom' ? getPresetDateLabel(presetDate) : ''
  const [from, to] = [dateFrom, dateTo] as DateLike[]
  // With a first day the range is formatted from it, even if the last is missing. A last day alone
  // is passed as both ends to get it written as one moment, as in 'do 31.05.2025 23:59'.
  const days = from
    ? formatDatesFromTo(from, to)
    : to
      ? t('reports.filters.until', { day: formatDatesFromTo(to, to) })
      : ''
  return [name, days].filter(Boolean).join(' - ')
}

/** What the filters in force say of themselves. The farm's own attributes have chips of their own. */
export function chipsOf(selected: Filters): FilterChip[] {
  const chips = Object.entries(selected).flatMap<FilterChip>(([name, value]) => {
    // Without this check an emptied list would still speak: `fields` would count 0 and `machines`
    // would show its kind.
    const isEmptyList = Array.isArray(value) && !value.length
    // An unknown filter, such as `presetDate` or `customAttributes`, has no teller and ends up
    // with the empty label, which the next line drops.
    const [label = '', icon] = (!isEmptyList && tellers[name]?.(value)) || []
    return label ? [{ name, label, icon }] : []
  })
  const label = periodText(selected)
  return label ? [{ name: 'presetDate', label, icon: 'date_range' }, ...chips] : chips
}
