import type { Activity } from '../../activities/data/activities.ts'
import { all } from '../../activities/data/filterQuery.ts'
import { withInput } from '../../activities/data/finderQueries.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { dayOf, type Day } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { falls, type Harvest, latest } from '../../crops/data/harvests.ts'
import { isEntered } from '../../crops/data/meadows.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { FieldCrops } from '../../fields/data/cropRecords.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import { formerOf } from '../../fields/data/lineage.ts'
import { registeredOn } from '../../fields/data/pastLand.ts'
import { currentCaller, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type AreasOnDay, areasOnDay } from '../data/areas.ts'
import { activityRow, type ActivityShare, type FieldAndCrop, inOrder } from '../data/commonRows.ts'
import { createReportRow, type FertilizerReportRow, isOverLimit } from '../data/fertilizerRows.ts'
import { type FertilizersAsked, FieldsFertilizersReportApi } from '../data/fertilizers.ts'
import { workOf } from '../data/activitiesUnderCrops.ts'
import { type Growing, type Stand, standsFor } from '../data/whoseWork.ts'
import { registersFor } from '../data/registers.ts'
import { sownPart } from '../data/sownPart.ts'
import { cropBook, type OnLand, openedBook } from './cropBook.ts'
import { allStandsOf, historyOf } from './landHistory.ts'

const fertilising: Selector = { $or: [withInput('fertilizer'), withInput('pasture', true)] }
/** They tell how much of a field a crop is on. */
const sowing: Selector = { activity_type: ActivityType.PLANTING }

const registers = (works: Iterable<Activity>) =>
  registersFor(works, ids => EagriFertilizersNitro.find(ownedWhere({ _id: { $in: ids } }, true)).frozen())

const wholeBook = ({ activityType, driverId, ...asked }: OnLand<FertilizersAsked>): Promise<FertilizerReportRow[]> =>
  cropBook(
    { ...asked, activityTypes: activityType, driverIds: driverId },
    fertilising,
    (works, areas) => {
      const entries = registers(works)
      const seen = seenWorks()
      return (place, worksOfCrop, shown) => createReportRow(place, worksOfCrop, areas, entries, shown, seen)
    },
    sowing,
  )
answer(FieldsFertilizersReportApi.getReport, wholeBook)
answer(FieldsFertilizersReportApi.getOverview, asked => {
  const over = new Map<FertilizerReportRow['activities'][number], number[]>()
  async function book(of: typeof asked) {
    const rows = await wholeBook(of)
    for (const [i, row] of rows.entries()) if (isOverLimit(row)) for (const work of row.activities) over.set(work, [i])
    return rows
  }
  return openedBook(book, asked, work => ({ hectares: work.coveredAreaHa, overLimit: over.get(work) ?? [] }))
})

/** The history of fields, with the balance of any harvest in it. */
async function balancesOn(
  fields: readonly Readonly<Field>[],
  time: Harvest,
  { omit, isSowing, written }: Writing = {},
) {
  const others = !!omit && { _id: { $ne: omit } }
  const history = await historyOf(fields, time, all({ $or: [fertilising, sowing] }, others), written)
  const areas = areasOnDay(history.lineage.fields)
  const entries = registers(history.works.asked)
  const shown = seenWorks()
  /** `sown` is the sowing that is being written, where its hectares are known. */
  function balance({ growing, harvest, works }: Stand, sown?: Sown): FertilizerReportRow {
    const ofCrop = works.map(standing => workOf(standing, growing.share, true))
    if (sown) ofCrop.push(sowingOf(growing, sown))
    const crop = isEntered(growing.crop) ? growing.crop : undefined
    const place = { field: registeredOn(growing.field, harvest.to), crop, isSowing: isSowing && !sown }
    const row = withoutEmpty(createReportRow(place, ofCrop.sort(inOrder), areas, entries, shown))
    const own = ofCrop.find(({ activity }) => activity === written)
    return own ? { ...row, ofWork: shareCounted(own, place, ofCrop, areas) } : row
  }
  return { ...history, balance }
}

/** What a form has told of its work. */
interface Writing {
  omit?: string | undefined
  isSowing?: boolean | undefined
  /** Of what is spread nothing counts yet: the form itself adds that. */
  written?: Activity | undefined
}

/** What counts of a work, and on how much of its land, as all its goes tell. */
function shareCounted(work: ActivityShare, place: FieldAndCrop, works: readonly ActivityShare[], areas: AreasOnDay) {
  const { part, land, whole = 1 } = work
  const row = activityRow(place.field, work, areas)
  const cropHa = sownPart(place, works, areas).hectaresFor(row, land)
  return { part, whole: row.fieldAreaHa ? (whole * cropHa) / row.fieldAreaHa : whole }
}

interface Sown {
  from_date: Date
  hectares: number
}

/** The sowing as it will be stored: with the others it tells how much of the field the crop is on. */
const sowingOf = ({ crop, field, share }: Growing, { from_date, hectares }: Sown): ActivityShare => ({
  activity: {
    _id: '',
    activity_type: ActivityType.PLANTING,
    from_date,
    to_date: from_date,
    land_areas: [{ land_area_id: field._id, covered_area: hectares }],
    inputs: [{ id: '', input_type: 'crop', input_id: crop.crop_id }],
  } as Activity,
  land: field,
  part: 1,
  whole: share,
})

/** The history of a crop lists what was spread; herds are in the sums alone. */
function withoutEmpty(row: FertilizerReportRow): FertilizerReportRow {
  const activities = row.activities
    .map(activity => ({ ...activity, inputs: activity.inputs.filter(({ dose = 0 }) => dose > 0) }))
    .filter(activity => activity.inputs.length > 0)
  return { ...row, activities }
}

const firstHarvested = (stands: readonly Stand[]) =>
  stands.toSorted((one, other) => (one.harvest.to < other.harvest.to ? -1 : 1))

/** The harvest of a day; else the one that it comes after, or before the first of them that. */
function harvestAt(harvests: readonly Stand[], day: Day): Stand | undefined {
  return (
    harvests.find(({ harvest }) => falls(day, harvest)) ??
    harvests.findLast(({ harvest }) => harvest.to < day) ??
    harvests[0]
  )
}

/** The form adds what is being written as the books will count it. */
const withOfWork = (row: FertilizerReportRow, { growing }: Stand, part = 1): FertilizerReportRow => ({
  ...row,
  ofWork: { part, whole: growing.share * (row.partSown ?? 1) },
})

interface Asked {
  fieldId?: string | undefined
  fieldCropId?: string | undefined
  covered_area?: number | undefined
}

interface Spreading {
  activity_type?: string | undefined
  inputs: readonly { input_type: string; input_id?: string | undefined; input_name?: string | undefined }[]
}

/** The work of a form as it will be stored, but for its doses: they are still being typed. */
const workWritten = (_id: string, from_date: Date, { activity_type, inputs }: Spreading, land: readonly Asked[]) =>
  ({
    _id,
    activity_type,
    from_date,
    to_date: from_date,
    inputs: inputs.map((input, i) => ({ id: `${i}`, ...input, dose: 0 })),
    land_areas: land.map(({ fieldId, covered_area }) => ({ land_area_id: fieldId, covered_area })),
  }) as Activity

async function cropsReport(
  asked: readonly Asked[],
  omit: string | undefined,
  of: Date | undefined,
  isSowing?: boolean,
  spreading?: Spreading,
) {
  currentCaller().unblock() // whoever types on must not wait for it
  const from_date = of ?? new Date()
  const day = dayOf(from_date)
  const crops = FieldCrops.find(owned(asked.flatMap(({ fieldCropId }) => fieldCropId ?? []))).frozen()
  const from = crops.reduce(
    (first, { valid_to }) => (valid_to && dayOf(valid_to) < first ? dayOf(valid_to) : first),
    day,
  )
  const placed = asked.map(({ fieldId, ...given }) => ({
    ...given,
    fieldId: fieldId ?? crops.find(crop => crop._id === given.fieldCropId)?.land_area_id,
  }))
  const fields = Fields.find(owned(placed.flatMap(({ fieldId }) => fieldId ?? []))).frozen()
  // work that is written down late is for what went on with its part of a field that was divided or joined since
  const to = latest([day, ...fields.map(({ valid_from }) => dayOf(valid_from))])!
  const written = spreading && workWritten(omit ?? '', from_date, spreading, placed)
  const writing = { omit, isSowing, written }
  const { cropsOn, standsOn, formerlyFor, lineage, balance } = await balancesOn(fields, { from, to }, writing)
  const known = new Map(fields.map(field => [field._id, field]))
  const work = written ?? { activity_type: ActivityType.FERTILIZING, from_date }
  return placed.map(({ fieldId = '', fieldCropId, covered_area }) => {
    const field = known.get(fieldId)
    const covered = covered_area && covered_area / (field?.size || NaN)
    const sown = isSowing && covered_area ? { from_date, hectares: covered_area } : undefined
    // the page of a field shows what grew on its land before, too
    const grown = fieldCropId ? [fieldId, ...formerOf([fieldId], lineage)].flatMap(id => cropsOn(id)) : []
    const growing = grown.find(({ crop }) => crop._id === fieldCropId)
    if (fieldCropId) {
      const stand = growing && harvestAt(firstHarvested(allStandsOf(growing)), day)
      return stand ? withOfWork(balance(stand), stand) : null
    }
    const [former] = field ? formerlyFor(work, field, covered) : []
    if (former) return balance(former[0])
    if (written && covered) {
      // it was placed among its other goes, and the form tells of the crop that has most of it
      const partOf = ({ works }: Stand) => works.find(({ activity }) => activity === written)?.part ?? 0
      const parts = standsOn(fieldId).map(stand => ({ stand, part: partOf(stand) }))
      const [most] = parts.toSorted((one, other) => other.part - one.part)
      return most?.part ? balance(most.stand) : null
    }
    const [[stand, part] = []] = standsFor(standsOn(fieldId), work, covered)
    return stand ? withOfWork(balance(stand, sown), stand, part) : null
  })
}

answer(FieldsFertilizersReportApi.getCropsReport, ({ fields, omitActivityId, day, isSowing, spreading }) =>
  cropsReport(fields, omitActivityId, day, isSowing, spreading),
)

answer(FieldsFertilizersReportApi.getCropReport, async ({ omitActivityId, day, ...crop }) => {
  try {
    return (await cropsReport([crop], omitActivityId, day))[0] ?? null
  } catch (error) {
    // screens show the balance beside other things, and do without it
    console.error('A nutrient balance could not be made:', error)
    return null
  }
})

answer(FieldsFertilizersReportApi.getFieldReport, async ({ fieldId }) => {
  const always = { from: '1970-01-01', to: dayOf(new Date()) }
  const { cropsOn, balance } = await balancesOn(Fields.find(owned(fieldId)).frozen(), always)
  return firstHarvested(cropsOn(fieldId).flatMap(allStandsOf))
    .reverse()
    .map(stand => balance(stand))
})
