import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import type { Selector } from '../../platform/data.ts'
import { all, drivenBy, live, onFields, picked, unset } from './filterQuery.ts'

export const FOREVER = new Date(3000, 0, 1)

type Ids = string | readonly string[] | null | undefined
type Chosen = readonly { _id: string }[] | null | undefined

/** What a report asks of the work it lists. */
export interface ReportFilters {
  activityType?: Ids
  department?: string | null | undefined
  machine?: string | null | undefined
  /** Takes precedence over the single one. */
  machines?: readonly string[] | null | undefined
  drivers?: Ids
  inputs?: Chosen
}

const only = (...paths: string[]) => Object.fromEntries(paths.map(path => [path, 1 as const]))
const tracked = ['land_area_id', 'covered_area', 'duration', 'from', 'to', 'visited_at', 'visits', 'full_area']
const area = [...tracked, 'scout_area_last_update'].map(key => `land_areas.${key}`)

/** What record books need of a work, and what its GPS unit has told of each field. */
export const SCOUT = only(
  ...area,
  'from_date',
  'to_date',
  'activity_type',
  'inputs',
  ...['tilling_from_date', 'tilling_to_date'].map(key => `activity_data.${key}`),
)
export const BY_DATES = only(
  ...area,
  'activity_type',
  'driver_id',
  'machine_id',
  'machine',
  'from_date',
  'to_date',
  'coworkers',
  'shifts',
  'private_track',
  'inputs',
  'fuel',
  'machine_repair_hours',
  'machine_repair_price',
  'price',
  'price_vat',
  'implements',
  'distance',
  'activity_data.store_item_id',
  'activity_data.product_name',
  'activity_data.crop_id',
)
export const inOrder = { from_date: 1, to_date: 1 } as const

/** A planned task counts once it is done. */
export const notPlanned: Selector = { $or: [{ planned: unset }, { planned: true, done: true }] }
export const confirmed: Selector = { is_not_confirmed: unset }
/** Work that its people are paid for. A drive that somebody has marked as his private one is none. */
export const paid: Selector = all({ private_track: unset }, live, confirmed, notPlanned)

export const onGroups = (ids: Ids): Selector => onFields(picked(ids), 'land_areas_groups.land_areas_group_id')

const among = (field: string, ids: Ids): Selector | false => {
  const chosen = picked(ids)
  return chosen.length > 0 && { [field]: { $in: [...chosen] } }
}

export const driversOf = (ids: Ids): Selector | false => picked(ids).length > 0 && drivenBy(picked(ids))

export const begunIn = (from: Date, end: Date = FOREVER): Selector => ({ from_date: { $gte: from, $lte: end } })

/** Longer than anybody's merged records last. */
const YEAR = 366 * 86_400_000

/** Records that began before the range, and were merged from works of which some may have begun in it. */
export const mergedBefore = (from: Date): Selector => ({
  shifts: { $exists: true },
  from_date: { $gte: new Date(from.getTime() - YEAR), $lt: from },
  to_date: { $gte: from },
})

/** At work at some moment of the range. */
export const overlapping = (from: Date, to: Date): Selector => ({ from_date: { $lte: to }, to_date: { $gte: from } })

export const chosen = (filters: ReportFilters): Selector =>
  all(
    among('department_id', filters.department),
    among('activity_type', filters.activityType),
    among('machine_id', filters.machines?.length ? filters.machines : filters.machine),
    driversOf(filters.drivers),
    !!filters.inputs?.length && { 'inputs.input_id': { $in: filters.inputs.map(input => input._id) } },
  )

const implied: Readonly<Record<string, string>> = {
  fertilizer: ActivityType.FERTILIZING,
  protection: ActivityType.SPRAYING,
  crop: ActivityType.PLANTING,
}

/** Records with such an input, and those of the type that has one by its nature. */
export function withInput(type: string, grazingToo = false): Selector {
  // most records have none at all, which is known sooner than that a text stands nowhere in them
  const held = { inputs: { $exists: true }, 'inputs.input_type': type }
  const code = type === 'pasture' && grazingToo ? ActivityType.PASTURING : implied[type]
  return code ? { $or: [{ activity_type: code }, held] } : held
}

export interface OverviewFilter {
  dateFrom: Date
  dateTo: Date
  activityType?: string | null | undefined
  activityTypeWithTransport?: boolean | null | undefined
  drivers?: readonly string[] | null | undefined
  fields?: readonly string[] | null | undefined
  confirmed?: unknown
}
