/*
 * Turns one filter, given as its type and value, into the text of its chip. Three tables are tried
 * first, for filters told by a count, by a bare label or by a number with its unit; only a type
 * found in none of them reaches the switch. There, names of machines and people are looked up in
 * collections at hand, and periods are written out as dates or by their preset. The wording comes
 * from one text table, whose permitted keys also type the three tables. One type has its answer
 * delivered later through a callback.
 */
import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { type DateLike, writeDate } from '../../core/data/dates.ts'
import { call, type Collection, collections, t, textTable } from '../../platform/data.ts'
import { getPresetDateLabel } from './presets.ts'

const endings = [
  'activities',
  'archived',
  'checkChanges',
  'companies',
  'confirmedAll',
  'confirmedNotAll',
  'contracts',
  'coveredAreaHi',
  'coveredAreaLo',
  'crops',
  'customAttributes',
  'distanceHi',
  'distanceLo',
  'drivers',
  'duration',
  'events',
  'fertilizers',
  'fields',
  'fuel',
  'fuels',
  'fuelStations',
  'gps',
  'implements',
  'inspection',
  'itemMovesTypes',
  'landAreas',
  'lv',
  'machines',
  'machineTypes',
  'manual',
  'plantsProtections',
  'storeItemTypes',
  'swason',
  'transport',
  'users',
] as const
/**
 * A union of exactly the listed keys, so a table below that names a text missing from `endings`
 * does not compile.
 */
type Ending = (typeof endings)[number]
const label = textTable('packages.ui-lib.helpers.filtersHelper.', endings)

/** Filters of several things are told by their number. */
const counted: Record<string, Ending> = {
  users: 'users',
  company_branch: 'companies',
  companyBranches: 'companies',
  machines: 'machines',
  machines_types: 'machineTypes',
  rentals: 'contracts',
  property_sheets: 'lv',
  implements: 'implements',
  landAreas: 'landAreas',
  fields: 'fields',
  drivers: 'drivers',
  fuel_stations: 'fuelStations',
  fuel_types: 'fuel',
  fuels: 'fuels',
  crop: 'crops',
  crops: 'crops',
  itemMovesTypes: 'itemMovesTypes',
  storeItemTypes: 'storeItemTypes',
  fertilizers: 'fertilizers',
  plantsProtections: 'plantsProtections',
}
/**
 * The value of these filters is not read: the chip bears the same label whatever it is.
 */
const switched: Record<string, Ending> = {
  archived: 'archived',
  show_transports: 'transport',
  show_inspection_date: 'inspection',
  show_activities: 'activities',
  show_events: 'events',
  check_changes: 'checkChanges',
}
/**
 * The second entry is written after the value, so `distanceLo` with 500 ends in "500 m". Both
 * bounds of the duration share one label and differ only in this ending.
 */
const measured: Record<string, [Ending, string]> = {
  distanceLo: ['distanceLo', 'm'],
  distanceHi: ['distanceHi', 'm'],
  coveredAreaLo: ['coveredAreaLo', 'ha'],
  coveredAreaHi: ['coveredAreaHi', 'ha'],
  durationLo: ['duration', 'min.'],
  durationHi: ['duration', 'max.'],
}

interface Dates {
  presetDate?: string
  dateFrom?: DateLike
  dateTo?: DateLike
}

/**
 * A missing end leaves the range open: only a first day gives "Od" and that day, only a last one
 * "Do" and that day, neither gives an empty text.
 */
const range = ({ dateFrom, dateTo }: Dates) => {
  const [from, to] = [writeDate(dateFrom), writeDate(dateTo)]
  return from && to ? `${from} - ${to}` : from ? `Od ${from}` : to ? `Do ${to}` : ''
}

/** The label of a filter's chip. A cadastral area's name must be asked for, and goes to `told`. */
export function formatFilterValue(
  { type, value }: { type: string; value?: unknown },
  told?: (error: unknown, result?: unknown) => void,
): string {
  // Two chosen fields give the label and ": 2"; a missing value counts as 0.
  if (counted[type]) return `${label(counted[type])}: ${(value as unknown[] | undefined)?.length ?? 0}`
  if (switched[type]) return label(switched[type])
  if (measured[type]) return `${label(measured[type][0])} ${String(value)} ${measured[type][1]}`
  // Objects, null and the like become an empty text here, so that a chip never shows "[object
  // Object]".
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : ''
  switch (type) {
    case 'activity_type':
    case 'presetDate':
    case 'planned':
      return t(text)
    case 'machine':
      // The collection is looked up by name at each call and may not be registered; then, as for
      // an unknown machine, the label is empty.
      return (
        (collections.get('Kelmora.Machines') as Collection<{ name?: string }> | undefined)?.findOne(text)?.name ?? ''
      )
    case 'driver':
    case 'assigned':
      return getUserName(Users.findOne(text))
    case 'source':
      // Every value but the manual one reads as GPS; `confirmed` below likewise has one value
      // singled out and one label for the rest.
      return label(value === 'activity.filter.manual' ? 'manual' : 'gps')
    case 'confirmed':
      return label(value === 'activity.filter.confirmed_not_filtered' ? 'confirmedAll' : 'confirmedNotAll')
    case 'season':
      return `${label('swason')}: ${text}`
    case 'cadastral_area':
      // The chip is empty at first, because the answer comes only after this function has
      // returned. A caller that passes no `told` never learns the name.
      void call('Orvana_Rentals_GetCadastralAreaByCode', { code: value }, told ?? (() => {}))
      return ''
    case 'date_from_to':
      return range(value ?? {})
    case 'date_preset_or_from_to': {
      const dates: Dates = value ?? {}
      // A named period wins over days held beside it; "custom" means that the days themselves
      // count.
      if (dates.presetDate && dates.presetDate !== 'custom') return getPresetDateLabel(dates.presetDate)
      // Both days are needed here, whereas `date_from_to` also writes a range with one open end.
      return dates.dateFrom && dates.dateTo ? range(dates) : ''
    }
    case 'preset_date':
      return getPresetDateLabel(text)
    case 'customAttributes':
      return `${label('customAttributes')}: ${Object.keys(value ?? {}).length}`
    case 'date':
      return writeDate(value as DateLike)
    default:
      // A type that is not known here shows its raw text or number, without any label.
      return text
  }
}
