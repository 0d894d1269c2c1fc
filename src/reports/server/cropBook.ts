import type { Activity } from '../../activities/data/activities.ts'
import { picked } from '../../activities/data/filterQuery.ts'
import { chosen } from '../../activities/data/finderQueries.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { type DateLike, type Day, dayOf, localInstant } from '../../core/data/dates.ts'
import { falls, type Harvest } from '../../crops/data/harvests.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import { landUserAsked } from '../../fields/data/ownFirms.ts'
import { blockOn, type OnBlock, registeredOn } from '../../fields/data/pastLand.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { currentCaller, matcher, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { turn } from '../../platform/server.ts'
import { type AreasOnDay, areasOnDay, type FieldInBook } from '../data/areas.ts'
import { type CropRow, inOrder, type FieldAndCrop, withWork, type ActivityShare } from '../data/commonRows.ts'
import { cropOverview, type Overview, type Sums } from '../data/overview.ts'
import { type Stand, type Standing, standsHere, workOf } from '../data/activitiesUnderCrops.ts'
import { periodOf, untilToday } from '../data/periods.ts'
import { shareAsked } from './formerLand.ts'
import { doneSince, endsAfter, entryOf, goesOn, historyOf, landOn } from './landHistory.ts'

type Texts = readonly string[] | undefined

export interface CropBookFilters {
  from?: Date | undefined
  to?: Date | undefined
  fieldIds?: Texts
  cropNames?: Texts
  eagriUserId?: string | undefined
  /** In place of the farm's own land. */
  ofCustomers?: boolean | undefined
  customer?: string | undefined
  districts?: Texts
  activityTypes?: Texts
  department?: string | undefined
  machineId?: string | undefined
  machinesIds?: Texts
  driverIds?: Texts
  inputItems?: readonly { _id?: string | undefined }[] | undefined
}

/** A field as the registry has it on a day. */
interface Place {
  field: FieldInBook
  day: Day
}

/** Makes the row of a crop from all works that count for it; `shown` says which of them the reader asked for. */
export type RowOf<Row> = (place: FieldAndCrop, works: ActivityShare[], shown: (activity: Activity) => boolean) => Row

/**
 * A record book of crops: a row for each harvest of a field that the period touches, by cadastral areas. Work that no
 * crop is known for stands in a row of its own, so that nothing done on the land is left out.
 */
export async function cropBook<Row extends Pick<CropRow, 'landArea'>>(
  filters: CropBookFilters,
  which: Selector,
  rowsOf: (works: Iterable<Activity>, areas: AreasOnDay) => RowOf<Row>,
): Promise<Row[]> {
  currentCaller().unblock() // whoever waits for a book of many years looks at something else
  const { fieldIds, cropNames } = filters
  const period = periodOf(filters)
  const time = untilToday(period)
  // work may stand with what its field became after the period, and be written down on one that ended before
  const asked = Fields.find(fieldIds?.length ? owned(fieldIds) : ownLand(filters), { fields: { polygon: 0 } }).frozen()
  const { lineage, works, standsOn, bareOn } = await historyOf(asked, time, which)
  const rowOf = rowsOf(works.asked, areasOnDay(lineage.fields))

  const passes = chosenWorks(filters)
  const shown = (activity: Activity) => falls(dayOf(activity.from_date), period) && passes(activity)
  const shareOf = shareAsked(fieldIds, lineage)
  const isListed = (standing: Standing) => shareOf(standing) > 0
  const names = new Set(cropNames?.map(name => name.toLowerCase()))
  const [isOwn, isOfPeriod] = [matcher(ownLand(filters)), matcher(landOf(filters, period))]
  const hadLand = landHadBy(filters)

  /** What another firm has by now goes by the block that it was on when the one that was asked for worked there at last. */
  function placeOf({ field, day }: Place, ours: readonly Standing[]): FieldInBook {
    if (hadLand(field, day) || !ours.length) return field
    const { land, activity } = ours.reduce((one, each) =>
      each.activity.from_date > one.activity.from_date ? each : one,
    )
    return { ...field, land_area: { ...field.land_area, ...blockOn(land, dayOf(activity.from_date)) } }
  }

  function rowsOn(field: Readonly<Field>): Row[] {
    const isThere = isOfPeriod(field) && (hadLand(field, period.from) || hadLand(field, period.to))
    const endsLater = endsAfter(field, time.to)
    /** Sums are those of the whole harvest, whatever is listed of it. */
    function row({ crop, ...place }: FieldAndCrop & Place, standings: readonly Standing[], stand?: Stand) {
      const here = standings.filter(standsHere)
      // while the land was another's, it was worked for him; the crop has had it all the same
      const isOurs = (each: Standing) =>
        isOwn(each.land) && hadLand(each.land, each.activity.from_date) && isListed(each)
      const ours = here.filter(each => isOurs(each) && shown(each.activity))
      const listed = new Set(ours.map(each => each.activity))
      // of a field that was divided, what belongs to the chosen part
      const asked = shareOf({ land: field, on: field }) || 1
      const later = stand && endsLater ? doneSince(stand, lineage) : []
      const works = () =>
        [...here, ...later].map(standing => scaled(workOf(standing, stand?.growing.share), asked)).sort(inOrder)
      return {
        crop,
        isEmpty: !listed.size,
        make: () => rowOf({ field: placeOf(place, ours), crop }, works(), work => listed.has(work)),
      }
    }
    const crops = standsOn(field._id).flatMap(stand => {
      const { to: harvested } = stand.harvest
      // the register of a year doesn't know what the block has become before the harvest of the next
      const last = harvested < period.to ? harvested : period.to
      const then = landOn(field, localInstant(last, '23:59:59.999'), lineage)
      const place = { field: registeredOn(then, last, harvested), day: last, crop: entryOf(stand.growing) }
      const ofCrop = row(place, stand.works, stand)
      return !ofCrop.isEmpty || (isThere && touches(stand.harvest, period) && (endsLater || !goesOn(stand)))
        ? [ofCrop]
        : []
    })
    const named = names.size ? crops.filter(({ crop }) => names.has(crop?.crop_name?.toLowerCase() ?? '')) : crops
    const bare = row(
      { field: registeredOn(field, period.to), day: period.to, crop: undefined },
      names.size ? [] : bareOn(field._id).filter(each => isListed(each) && shown(each.activity)),
    )
    const isBare = isThere && !names.size && !crops.length && !lineage.became(field._id).length
    return [...named, ...(isBare || !bare.isEmpty ? [bare] : [])].map(each => each.make())
  }
  const rows: Row[] = []
  for (const [i, field] of lineage.fields.entries()) {
    rows.push(...rowsOn(field))
    if (i % AT_ONCE === AT_ONCE - 1) await turn()
  }
  return rows.sort(byCadastralArea)
}

export type OnLand<Asked> = Asked & Pick<CropBookFilters, 'ofCustomers'>

/** The book as it is opened. An empty one tells whether that is because it leaves customers' land out. */
export async function openedBook<Asked extends object, W extends { fromDate: Date }, Row extends { activities: W[] }>(
  book: (asked: OnLand<Asked>) => Promise<Row[]>,
  asked: Asked,
  sumsOf: (work: Row['activities'][number]) => Sums,
): Promise<Overview<Row[]>> {
  const opened = cropOverview(await book(asked), sumsOf)
  if (opened.answer.length || opened.months) return opened
  const theirs = withWork(await book({ ...asked, ofCustomers: true }))
  return theirs.length ? { ...opened, isForCustomers: true } : opened
}

/** Fields between the turns of others. */
const AT_ONCE = 25

const touches = (harvest: Harvest, period: Harvest) => harvest.from <= period.to && harvest.to >= period.from

const scaled = ({ part, whole = 1, ...work }: ActivityShare, share: number): ActivityShare => ({
  ...work,
  part: part * share,
  whole: whole * share,
})

type Whose = Pick<CropBookFilters, 'fieldIds' | 'eagriUserId' | 'ofCustomers' | 'customer' | 'districts'>

const userAsked = ({ eagriUserId, customer }: Whose) => landUserAsked(picked(customer)[0], eagriUserId)

/** Whether land was of the user asked for on a day, or nobody was. */
export function landHadBy(whose: Whose): (field: Readonly<OnBlock>, day: DateLike) => boolean {
  const user = userAsked(whose)
  return (field, day) => !user || user.had(field, day)
}

/**
 * What the farm works for customers, they record themselves, unless somebody asks for one of them by name. Archived land is
 * there too: what was done on it has been done, and stands in the books until somebody archives the work itself. So is what a
 * user has had at any time.
 */
function ownLand(whose: Whose): Selector {
  const { eagriUserId, ofCustomers, districts } = whose
  const user = userAsked(whose)
  return ownedWhere({
    ...user?.ever,
    ...((!user || eagriUserId) && { 'land_area.customer': ofCustomers ? 1 : { $ne: 1 } }),
    ...(districts?.length && { 'land_area.district.KUKOD': { $in: [...districts] } }),
  })
}

/** The farm's own land of the time. */
export const landOf = ({ fieldIds, ...whose }: Whose, { from, to }: Harvest, kept: Selector = alive): Selector => ({
  $and: [
    ownLand(whose),
    kept,
    overlapping(localInstant(from), localInstant(to, '23:59:59.999')),
    fieldIds?.length ? { _id: { $in: [...fieldIds] } } : {},
  ],
})

export function chosenWorks(filters: CropBookFilters): (activity: Activity) => boolean {
  const matches = matcher(
    chosen({
      activityType: filters.activityTypes,
      department: picked(filters.department)[0],
      drivers: filters.driverIds,
      machine: filters.machineId,
      machines: filters.machinesIds,
      inputs: filters.inputItems?.flatMap(({ _id }) => (_id ? { _id } : [])),
    }),
  )
  const seen = seenWorks()
  return activity => seen(activity) && matches(activity)
}

export function byCadastralArea(one: Pick<CropRow, 'landArea'>, other: Pick<CropRow, 'landArea'>): number {
  if (one.landArea === other.landArea) return 0
  if (!one.landArea || !other.landArea) return one.landArea ? -1 : 1
  return one.landArea < other.landArea ? -1 : 1
}
