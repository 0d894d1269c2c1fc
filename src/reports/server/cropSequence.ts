import { randomInt } from 'node:crypto'
import type { Activity } from '../../activities/data/activities.ts'
import { onFields } from '../../activities/data/filterQuery.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { yearOf } from '../../core/data/clock.ts'
import { dayOf, localInstant } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { isSownAnew, yearReaped } from '../../crops/data/annualCrops.ts'
import { ALWAYS, yearIn } from '../../crops/data/harvests.ts'
import { countsFrom, countsInReport } from '../../fields/data/cropReports.ts'
import { isGivenUpBefore } from '../../fields/data/endedFields.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { withFormerLand } from '../../fields/data/lineage.ts'
import { registeredOn } from '../../fields/data/pastLand.ts'
import { alive } from '../../fields/data/validity.ts'
import { matcher, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type AreasOnDay, areasOnDay } from '../data/areas.ts'
import { cropRow, type FieldAndCrop } from '../data/commonRows.ts'
import {
  byFields,
  type CropSequenceAsked,
  CropsReportApi,
  CropsReportCsv,
  type CropsReportRow,
  type Ends,
  sownAndHarvested,
} from '../data/cropSequence.ts'
import type { Growing, Stand } from '../data/whoseWork.ts'
import { periodOf } from '../data/periods.ts'
import { isSownWith, varietiesOf } from '../data/sowings.ts'
import { archivedOnce } from './archivedLand.ts'
import { byCadastralArea, landHadBy, landOf } from './cropBook.ts'
import { isSome, listedLand } from './listedLand.ts'
import { entryOf, grownOn, historyOf, landOn } from './landHistory.ts'

const sowingOrHarvest: Selector = { activity_type: { $in: [ActivityType.PLANTING, ActivityType.HARVESTING] } }

/** The last day of a crop that the period knows. Many are entered to the end of the year, and leave the field in summer. */
const lastDay = ({ crop, last }: Growing, until: Date): Date =>
  new Date(Math.min(...[until, crop.valid_to, last && localInstant(last)].flatMap(day => (day ? Number(day) : []))))

/** A share of the land as it was on a day. */
function sequenceRow(place: FieldAndCrop, share: number, { sowing, harvest }: Ends, areas: AreasOnDay, day: Date) {
  const { field, crop } = place
  const hectares = areas.getFieldAreaByActivityDate(field, day)
  const row: CropsReportRow = {
    ...cropRow(field, crop),
    _id: field._id,
    crop_id: crop?.crop_id,
    landAreaHa: areas.getAreaByActivityDate(field, day),
    coveredAreaHa: hectares && hectares * share,
    ...(isSome(1 - share) && { share }),
    variety: crop ? varietiesOf(crop, sowing).join(', ') : '',
    ...(sowing && { planting_activity_id: sowing._id, fromDate: sowing.from_date, toDate: sowing.to_date }),
    ...(harvest && {
      harvesting_activity_id: harvest._id,
      harvestingFromDate: harvest.from_date,
      harvestingToDate: harvest.to_date,
    }),
  }
  return row
}

/** What was sown in autumn and grew on when its field was divided was not over with that year. */
const asGoingOn = (crop: Growing['crop']) => (crop.passed_on ? { ...crop, valid_to: null } : crop)

const countsIn = (growing: Growing, onField: readonly Growing[], from: Date, to: Date): boolean =>
  countsInReport(growing.crop, from, to) &&
  countsInReport(asGoingOn(growing.crop), from, to) &&
  (lastYearOf(growing, onField) >= yearOf(from) ||
    growing.again.some(year => yearOf(from) <= year && year <= yearOf(to)))

/**
 * The year of a crop's last harvest. Many entries go on until the next crop is sown, though their land is bare since. Clover
 * that was ploughed for maize was that year's crop only if it was cut before.
 */
function lastYearOf(growing: Growing, onField: readonly Growing[]): number {
  const { last, reaped } = growing
  if (!last) return Infinity
  const year = yearReaped(last)
  const isReaped = reaped.some(({ to_date }) => yearIn(dayOf(to_date)) === year)
  const isFollowedInSpring = onField.some(({ sown }) => sown > last && sown < `${year}-07-01`)
  // on land that was divided or joined since it may have begun before
  const first = Math.min(...grownOn(growing).map(({ crop }) => yearOf(countsFrom(asGoingOn(crop)))))
  return Math.max(first, isFollowedInSpring && !isReaped ? year - 1 : year)
}

async function cropSequence(asked: CropSequenceAsked): Promise<CropsReportRow[]> {
  const { from = new Date(ALWAYS.from), to = new Date(ALWAYS.to) } = asked
  const now = new Date()
  const until = to < now ? to : now
  // what grew on the land of a chosen field before that was one is its crop too
  const shares = asked.fieldIds?.length ? withFormerLand(asked.fieldIds) : undefined
  const whose = { ...asked, fieldIds: shares && [...shares.keys()] }
  const ofPeriod = (land: typeof whose) =>
    landOf(land, periodOf({ from, to }), { $or: [alive, { archived: { $gte: from } }] })
  const isListed = matcher(ofPeriod(whose))
  // a crop may have gone on for another firm, and counts there
  const ownLand = ofPeriod({ fieldIds: whose.fieldIds })
  const fields = Fields.find(ownedWhere({ $or: [ownLand, ofPeriod(whose)] }))
    .frozen()
    .filter(field => !isGivenUpBefore(yearOf(from), field))
  const archived = fields.flatMap(field => (field.archived ? field._id : []))
  // clover may have been sown years before the period
  const time = { from: ALWAYS.from, to: dayOf(until) }
  const history = await historyOf(fields, time, {
    $or: [sowingOrHarvest, onFields([...withFormerLand(archived).keys()])],
  })
  const areas = areasOnDay(history.lineage.fields)
  const hadLand = landHadBy(whose)
  const seen = seenWorks()

  const names = new Set(asked.cropNames?.map(name => name.toLowerCase()))
  const isAsked = ({ sowing, harvest }: Ends) =>
    isBetween(sowing, asked.datePlantingFrom, asked.datePlantingTo) &&
    isBetween(harvest, asked.dateHarvestingFrom, asked.dateHarvestingTo)
  const cropsOn = (fieldId: string) =>
    history.cropsOn(fieldId).filter((growing, _, onField) => countsIn(growing, onField, from, to))
  const askedOf = (id: string) => (shares ? (shares.get(id) ?? 0) : 1)
  const listed = listedLand(fields, history.lineage, cropsOn, askedOf, dayOf(from))
  const isThere = ({ field: { archived }, stands }: Growing) => !archived || hasGrown(stands, archived, { from, to })
  const land = await archivedOnce(listed, fields, id => cropsOn(id).filter(isThere))

  const rows = fields.filter(isListed).flatMap(field => {
    const bare = land.bareOn(field._id)
    const isBare = isSome(bare) && !names.size && isAsked({}) && !field.archived && hadLand(field, time.to)
    const crops = cropsOn(field._id).flatMap(growing => {
      const { crop } = growing
      const share = land.grownOn(growing)
      if (!isSome(share) || (names.size && !names.has(crop.crop_name?.toLowerCase() ?? ''))) return []
      if (!isThere(growing)) return []
      const isIt = (seed: string) => isSownWith(crop, seed)
      const entry = { begun: growing.sown, end: crop.valid_to ? dayOf(crop.valid_to) : undefined, isIt }
      const ends = sownAndHarvested(worksFor(growing, from, to).filter(seen), entry)
      const day = lastDay(growing, until)
      const then = landOn(field, day, history.lineage)
      const place = { field: registeredOn(then, dayOf(day)), crop: entryOf(growing) }
      return isAsked(ends) && hadLand(then, day) ? [sequenceRow(place, share, ends, areas, day)] : []
    })
    if (!isBare) return crops
    const row = sequenceRow({ field: registeredOn(field, time.to), crop: undefined }, bare, {}, areas, until)
    // crops are entered to the hundredth of a hectare, and fields measured to the square metre
    return row.coveredAreaHa === undefined || round(row.coveredAreaHa, 2) ? [...crops, row] : crops
  })
  return rows.sort(byCadastralArea)
}
answer(CropsReportApi.report, cropSequence)
answer(CropsReportApi.getSequence, async asked => byFields(await cropSequence(asked)))

const isOfPeriod = ({ harvest }: Stand, from: Date, to: Date): boolean =>
  yearOf(from) <= yearIn(harvest.to) && yearIn(harvest.to) <= yearOf(to)

/**
 * What was entered by mistake was never worked, and what a field was archived with has not been harvested there: a meadow not in
 * this year, whatever it gave before.
 */
const hasGrown = (stands: readonly Stand[], archived: Date, { from, to }: { from: Date; to: Date }) =>
  stands.some(stand => stand.works.length > 0 && stand.harvest.to <= dayOf(archived) && isOfPeriod(stand, from, to))

/**
 * In order, each once: what was done before a field was divided stands with its parts too. Of wheat after wheat each year has its
 * own sowing and harvest.
 */
function worksFor(growing: Growing, from: Date, to: Date): Activity[] {
  const stands = grownOn(growing).flatMap(each => each.stands)
  const isAnew = isSownAnew({ ...growing, cropId: growing.crop.crop_id })
  const ofPeriod = isAnew ? stands.filter(stand => isOfPeriod(stand, from, to)) : []
  const works = new Set((ofPeriod.length ? ofPeriod : stands).flatMap(stand => stand.works.map(each => each.activity)))
  return [...works].sort((one, other) => one.from_date.getTime() - other.from_date.getTime())
}

const isBetween = (work: Ends['sowing'], after: Date | undefined, before: Date | undefined) =>
  (!after || (!!work && work.from_date > after)) && (!before || (!!work && work.to_date < before))

/** The key alone opens the file, so nobody may guess it. */
const newKey = () => Array.from({ length: 40 }, () => randomInt(12).toString(12)).join('')

answer(CropsReportApi.reportCsv, ({ season }) => {
  const hash = newKey()
  CropsReportCsv.insert({ season: String(Math.trunc(season)), hash })
  return hash
})
