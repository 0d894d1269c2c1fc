import type { Activity } from '../../activities/data/activities.ts'
import { picked } from '../../activities/data/filterQuery.ts'
import { chosen } from '../../activities/data/finderQueries.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { dayOf, localInstant } from '../../core/data/dates.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { matcher, ownedWhere, type Selector } from '../../platform/data.ts'
import { type AreasOnDay, areasOnDay } from '../data/areas.ts'
import type { CropRow, Place, Work } from '../data/commonRows.ts'
import { falls, type Harvest } from '../data/harvests.ts'
import { historyOf, type Stand } from './stands.ts'

type Texts = readonly string[] | undefined

export interface CropBookFilters {
  from?: Date | undefined
  to?: Date | undefined
  fieldIds?: Texts
  cropNames?: Texts
  eagriUserId?: string | undefined
  customer?: string | undefined
  districts?: Texts
  activityTypes?: Texts
  department?: string | undefined
  machineId?: string | undefined
  machinesIds?: Texts
  driverIds?: Texts
  inputItems?: readonly { _id?: string | undefined }[] | undefined
}

/** Makes the row of a crop from all works that count for it; `shown` says which of them the reader asked for. */
export type RowOf<Row> = (place: Place, works: Work[], shown: (activity: Activity) => boolean) => Row

export const ALWAYS: Harvest = { from: '1970-01-01', to: '2999-12-31' }

/**
 * A record book of crops: a row for each harvest of a field that the period touches, by cadastral areas. Work that no
 * crop is known for stands in a row of its own, so that nothing done on the land is left out.
 */
export function cropBook<Row extends Pick<CropRow, 'landArea'>>(
  filters: CropBookFilters,
  which: Selector,
  rowsOf: (works: Iterable<Activity>, areas: AreasOnDay) => RowOf<Row>,
): Row[] {
  const { from, to, cropNames } = filters
  const period = { from: from ? dayOf(from) : ALWAYS.from, to: to ? dayOf(to) : ALWAYS.to }
  const fields = Fields.find(landOf(filters, period)).frozen()
  const today = dayOf(new Date())
  const { stands, works, worksOf, lands } = historyOf(
    fields,
    { from: period.from, to: period.to < today ? period.to : today },
    which,
  )
  const rowOf = rowsOf(works.asked, areasOnDay(lands))

  const passes = chosenWorks(filters)
  const shown = (activity: Activity) => falls(dayOf(activity.from_date), period) && passes(activity)
  const names = new Set(cropNames?.map(name => name.toLowerCase()))
  const isOfPeriod = ({ harvest }: Stand) => harvest.from <= period.to && harvest.to >= period.from
  const passed = passedWork([...stands.values()].flat(), worksOf)
  const rows = fields.flatMap(field => {
    const onField = stands.get(field._id) ?? []
    const crops = onField.filter(isOfPeriod)
    const cropRows = crops
      .filter(({ crop, passedOn }) => !passedOn && (!names.size || names.has(crop.crop_name?.toLowerCase() ?? '')))
      .map(stand => rowOf(stand, worksOf(stand), shown))
    const rest = works.on(field._id).flatMap((activity): Work[] => {
      const day = dayOf(activity.from_date)
      const part = 1 - (passed.get(idOf(field, activity)) ?? 0)
      const isBare = part > 0.05 && !onField.some(({ harvest }) => falls(day, harvest))
      return isBare && shown(activity) ? [{ activity, land: field, part }] : []
    })
    if (names.size || (crops.length && !rest.length)) return cropRows
    return [...cropRows, rowOf({ field, crop: undefined }, rest, shown)]
  })
  return rows.sort(byCadastralArea)
}

const idOf = (land: Place['field'], activity: Activity) => `${land._id} ${activity._id}`

/**
 * How much of a work on former land stands with the crops of what that land became. Whoever divides a field from a past
 * day has written later work down on the whole.
 */
function passedWork(stands: readonly Stand[], worksOf: (stand: Stand) => Work[]): Map<string, number> {
  const passed = new Map<string, number>()
  for (const stand of stands) {
    if (stand.passedOn || stand.grownOn.length < 2) continue
    for (const { activity, land, part } of worksOf(stand)) {
      if (land._id === stand.field._id) continue
      const id = idOf(land, activity)
      passed.set(id, (passed.get(id) ?? 0) + ((stand.field.size || 0) * part) / (land.size || Infinity))
    }
  }
  return passed
}

/** The farm's own land of the time: what it works for customers, they record themselves. */
export function landOf(
  { fieldIds, eagriUserId }: Pick<CropBookFilters, 'fieldIds' | 'eagriUserId'>,
  { from, to }: Harvest,
): Selector {
  return ownedWhere({
    ...alive,
    ...overlapping(localInstant(from), localInstant(to, '23:59:59.999')),
    'land_area.customer': { $ne: 1 },
    ...(fieldIds?.length && { _id: { $in: [...fieldIds] } }),
    ...(eagriUserId && { 'land_area.UZIVATEL.IDUZIVATELE': eagriUserId }),
  })
}

/** A work passes if one of its fields is the customer's, and one in the districts. */
function chosenWorks(filters: CropBookFilters): (activity: Activity) => boolean {
  const matches = matcher(
    chosen({
      ...{ activityType: filters.activityTypes, department: picked(filters.department)[0], drivers: filters.driverIds },
      ...{ machine: filters.machineId, machines: filters.machinesIds },
      inputs: filters.inputItems?.flatMap(({ _id }) => (_id ? { _id } : [])),
    }),
  )
  const conditions: Selector[] = []
  const [customer] = picked(filters.customer)
  if (customer) conditions.push({ 'land_area.UZIVATEL.OBCHODNIJMENO': customer })
  if (filters.districts?.length) conditions.push({ 'land_area.district.KUKOD': { $in: [...filters.districts] } })
  const places = conditions.map(condition => {
    const found = Fields.find(ownedWhere(condition), { fields: { _id: 1 } }).frozen()
    return new Set(found.map(field => field._id))
  })
  const seen = seenWorks()
  return activity =>
    seen(activity) &&
    matches(activity) &&
    places.every(ids => activity.land_areas?.some(area => ids.has(area.land_area_id)))
}

export function byCadastralArea(one: Pick<CropRow, 'landArea'>, other: Pick<CropRow, 'landArea'>): number {
  if (one.landArea === other.landArea) return 0
  if (!one.landArea || !other.landArea) return one.landArea ? -1 : 1
  return one.landArea < other.landArea ? -1 : 1
}
