import type { Activity } from '../../activities/data/activities.ts'
import { picked } from '../../activities/data/filterQuery.ts'
import { chosen } from '../../activities/data/finderQueries.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { type DateLike, type Day, dayOf, localInstant } from '../../core/data/dates.ts'
import { falls, type Harvest } from '../../crops/data/harvests.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import type { Lineage } from '../../fields/data/lineage.ts'
import { landUserAsked } from '../../fields/data/ownFirms.ts'
import { blockOn, type OnBlock, registeredOn } from '../../fields/data/pastLand.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { currentCaller, matcher, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { turn } from '../../platform/server.ts'
import { type AreasOnDay, areasOnDay, type FieldInBook } from '../data/areas.ts'
import { type CropRow, inOrder, type FieldAndCrop, withWork, type ActivityShare } from '../data/commonRows.ts'
import { cropOverview, type Overview, type Sums } from '../data/overview.ts'
import { countsHere, workOf } from '../data/activitiesUnderCrops.ts'
import type { PlacedWork, Stand } from '../data/whoseWork.ts'
import { periodOf, untilToday } from '../data/periods.ts'
import { shareAsked } from './formerLand.ts'
import { doneSince, endsAfter, entryOf, goesOn, type History, historyOf, landOn } from './landHistory.ts'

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

/** Makes the row of a crop from all works that count for it; `shown` says which of them the reader asked for. */
export type RowOf<Row> = (place: FieldAndCrop, works: ActivityShare[], shown: (activity: Activity) => boolean) => Row

/**
 * A record book of crops: a row for each harvest of a field that the period touches, by cadastral areas. Work that no
 * crop is known for stands in a row of its own, so that nothing done on the land is left out.
 *
 * For example a field has wheat until August 2026 and rape after it. A book of 2026 has a row for each. Whoever asks for one
 * driver reads his works alone, but the sums of the wheat are those of all that it got, also in the autumn before. `which` are the
 * works that the book is about, as those with a fertiliser; `others` are none of its own, but its rows need to know of them.
 */
export async function cropBook<Row extends Pick<CropRow, 'landArea'>>(
  filters: CropBookFilters,
  which: Selector,
  rowsOf: (works: Iterable<Activity>, areas: AreasOnDay) => RowOf<Row>,
  others?: Selector,
): Promise<Row[]> {
  currentCaller().unblock() // whoever waits for a book of many years looks at something else
  const { fieldIds } = filters
  const period = periodOf(filters)
  const time = untilToday(period)
  // work may stand with what its field became after the period, and be written down on one that ended before
  const land = Fields.find(fieldIds?.length ? owned(fieldIds) : ownLand(filters), { fields: { polygon: 0 } }).frozen()
  const history = await historyOf(land, time, others ? { $or: [which, others] } : which)
  const { fields } = history.lineage
  const rowOf = rowsOf(history.works.asked, areasOnDay(fields))
  const asked = askedOf(filters, which, period, history.lineage)
  const rows: Row[] = []
  for (const [i, field] of fields.entries()) {
    for (const { works, listed, ...place } of entriesOn(field, asked, history, time.to)) {
      const activities = new Set(listed.map(({ activity }) => activity))
      rows.push(rowOf(place, works, activity => activities.has(activity)))
    }
    if (i % AT_ONCE === AT_ONCE - 1) await turn()
  }
  return rows.sort(byCadastralArea)
}

/** What the reader of a book has asked for, as questions about its works, fields and crops. */
function askedOf(filters: CropBookFilters, which: Selector, period: Harvest, lineage: Lineage) {
  const shareOf = shareAsked(filters.fieldIds, lineage)
  const [isOfBook, isChosen] = [matcher(which), chosenWorks(filters)]
  const [isOwn, isOfPeriod] = [matcher(ownLand(filters)), matcher(landOf(filters, period))]
  const hadLand = landHadBy(filters)
  const cropNames = new Set(filters.cropNames?.map(name => name.toLowerCase()))
  return {
    period,
    hadLand,
    isForSomeCrops: cropNames.size > 0,
    hasCrop: (crop: FieldAndCrop['crop']) => !cropNames.size || cropNames.has(crop?.crop_name?.toLowerCase() ?? ''),
    hasField: (field: Readonly<Field>) =>
      isOfPeriod(field) && (hadLand(field, period.from) || hadLand(field, period.to)),
    /** Of a field that was divided, and of work on some `land` of it, what belongs to the chosen part. */
    shareOfField: (field: Readonly<Field>, land = field) =>
      shareOf({ land: field, on: field }) ? shareOf({ land, on: field }) : 1,
    hasWork: (work: PlacedWork) =>
      falls(dayOf(work.activity.from_date), period) &&
      shareOf(work) > 0 &&
      isOfBook(work.activity) &&
      isChosen(work.activity),
    /** While the land was another's, it was worked for him; the crop has had it all the same. */
    wasForUs: ({ land, activity }: PlacedWork) => isOwn(land) && hadLand(land, activity.from_date),
  }
}
type Asked = ReturnType<typeof askedOf>

/** What a row of the book tells. */
interface Entry extends FieldAndCrop {
  /** All that counts for the crop: sums are those of the whole harvest, whatever is listed of it. */
  works: ActivityShare[]
  listed: readonly PlacedWork[]
}

/** The entries of a field: its harvests, then what no crop is known for. The book ends on the day `until`. */
function entriesOn(field: Readonly<Field>, asked: Asked, history: History, until: Day): Entry[] {
  const { lineage } = history
  const hasField = asked.hasField(field)
  const endsLater = endsAfter(field, until, lineage.became(field._id))

  const harvests = history.standsOn(field._id).flatMap(stand => {
    const listed = stand.works.filter(work => countsHere(work) && asked.wasForUs(work) && asked.hasWork(work))
    // a crop that grew on when its field was divided or joined is told on the new fields, once the book has come to that
    const isToldHere = endsLater || !goesOn(stand)
    const isOfField = hasField && touches(stand.harvest, asked.period) && isToldHere
    return listed.length || isOfField ? [{ stand, listed, crop: entryOf(stand.growing) }] : []
  })
  const ofCrops = harvests
    .filter(({ crop }) => asked.hasCrop(crop))
    .map(({ stand, listed, crop }): Entry => {
      const works = [...stand.works.filter(countsHere), ...(endsLater ? doneSince(stand, lineage) : [])]
      return {
        crop,
        field: fieldAtHarvest(field, stand, listed, asked, lineage),
        works: sharesOf(works, land => asked.shareOfField(field, land), stand.growing.share),
        listed,
      }
    })
  if (asked.isForSomeCrops) return ofCrops

  const withoutCrop = history.bareOn(field._id).filter(work => countsHere(work) && asked.hasWork(work))
  const listed = withoutCrop.filter(asked.wasForUs)
  const isBare = hasField && !harvests.length && !lineage.became(field._id).length
  if (!isBare && !listed.length) return ofCrops
  const { to } = asked.period
  const bare: Entry = {
    crop: undefined,
    field: onBlockOfWork(registeredOn(field, to), to, listed, asked),
    works: sharesOf(withoutCrop, land => asked.shareOfField(field, land)),
    listed,
  }
  return [...ofCrops, bare]
}

/** The field as the registry had it at a harvest, or at the end of the period if that comes first. */
function fieldAtHarvest(
  field: Readonly<Field>,
  { harvest }: Stand,
  listed: readonly PlacedWork[],
  asked: Asked,
  lineage: Lineage,
): FieldInBook {
  // the register of a year doesn't know what the block has become before the harvest of the next
  const last = harvest.to < asked.period.to ? harvest.to : asked.period.to
  const then = landOn(field, localInstant(last, '23:59:59.999'), lineage)
  return onBlockOfWork(registeredOn(then, last, harvest.to), last, listed, asked)
}

/** What another firm has by now goes by the block that it was on when the one that was asked for worked there at last. */
function onBlockOfWork(field: FieldInBook, day: Day, listed: readonly PlacedWork[], { hadLand }: Asked): FieldInBook {
  if (hadLand(field, day) || !listed.length) return field
  const { land, activity } = listed.reduce((last, work) =>
    work.activity.from_date > last.activity.from_date ? work : last,
  )
  return { ...field, land_area: { ...field.land_area, ...blockOn(land, dayOf(activity.from_date)) } }
}

/** Works as a row tells them of a share of the field, on which the crop may have had a part. */
function sharesOf(
  works: readonly PlacedWork[],
  shareOfField: (land?: Readonly<Field>) => number,
  shareOfCrop?: number,
): ActivityShare[] {
  const whole = shareOfField()
  return works
    .flatMap(work => {
      const part = shareOfField(work.land)
      return part ? scaled(workOf(work, shareOfCrop), part, whole) : []
    })
    .sort(inOrder)
}

export type OnLand<Filters> = Filters & Pick<CropBookFilters, 'ofCustomers'>

/** The book as it is opened. An empty one tells whether that is because it leaves customers' land out. */
export async function openedBook<Filters extends object, W extends { fromDate: Date }, Row extends { activities: W[] }>(
  book: (asked: OnLand<Filters>) => Promise<Row[]>,
  asked: Filters,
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

const scaled = ({ part, whole = 1, ...work }: ActivityShare, ofWork: number, ofField: number): ActivityShare => ({
  ...work,
  part: part * ofWork,
  whole: whole * ofField,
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
