import { randomInt } from 'node:crypto'
import type { Activity } from '../../activities/data/activities.ts'
import { all, picked } from '../../activities/data/filterQuery.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { dayOf } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { countsInReport } from '../../fields/data/cropReports.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import type { Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type AreasOnDay, areasOnDay } from '../data/areas.ts'
import { cropRow, type Place } from '../data/commonRows.ts'
import {
  CropsReportApi,
  CropsReportCsv,
  type CropsReportRow,
  type Ends,
  sownAndHarvested,
} from '../data/cropSequence.ts'
import { ALWAYS } from '../data/harvests.ts'
import type { Growing } from '../data/placing.ts'
import { byCadastralArea, landOf } from './cropBook.ts'
import { grownOn, historyOf } from './stands.ts'

const sowingOrHarvest: Selector = { activity_type: { $in: [ActivityType.PLANTING, ActivityType.HARVESTING] } }

interface Whose {
  eagriUserId?: string | undefined
  customer?: string | undefined
  districts?: readonly string[] | undefined
}

/** The number that the registry knows its user by goes before his name. */
function landOfUser({ eagriUserId, customer, districts }: Whose): Selector[] {
  const [name] = eagriUserId ? [] : picked(customer)
  return [
    name ? { 'land_area.UZIVATEL.OBCHODNIJMENO': name } : {},
    districts?.length ? { 'land_area.district.KUKOD': { $in: [...districts] } } : {},
  ]
}

/** Land as it was on the last day of the crop that the period knows. */
function sequenceRow(place: Place, { sowing, harvest }: Ends, areas: AreasOnDay, until: Date): CropsReportRow {
  const { field, crop } = place
  const day = crop?.valid_to && crop.valid_to < until ? crop.valid_to : until
  return {
    ...cropRow(field, crop),
    ...{ _id: field._id, crop_id: crop?.crop_id },
    ...{
      landAreaHa: areas.getAreaByActivityDate(field, day),
      coveredAreaHa: areas.getFieldAreaByActivityDate(field, day),
    },
    variety: (crop?.varieties ?? []).flatMap(({ variety }) => variety || []).join(', '),
    ...(sowing && { planting_activity_id: sowing._id, fromDate: sowing.from_date, toDate: sowing.to_date }),
    ...(harvest && {
      ...{ harvesting_activity_id: harvest._id, harvestingFromDate: harvest.from_date },
      harvestingToDate: harvest.to_date,
    }),
  }
}

answer(CropsReportApi.report, async asked => {
  const { from = new Date(ALWAYS.from), to = new Date(ALWAYS.to) } = asked
  const now = new Date()
  const until = to < now ? to : now
  const land = landOf(asked, { from: dayOf(from), to: dayOf(to) })
  const fields = Fields.find(all(land, ...landOfUser(asked))).frozen()
  // clover may have been sown years before the period
  const history = await historyOf(fields, { from: ALWAYS.from, to: dayOf(until) }, sowingOrHarvest)
  const areas = areasOnDay(history.lineage.fields)
  const seen = seenWorks()

  const names = new Set(asked.cropNames?.map(name => name.toLowerCase()))
  const isAsked = ({ sowing, harvest }: Ends) =>
    isBetween(sowing, asked.datePlantingFrom, asked.datePlantingTo) &&
    isBetween(harvest, asked.dateHarvestingFrom, asked.dateHarvestingTo)
  // land that was divided or joined meanwhile is listed with what it became
  const former = new Set(fields.map(field => field.previous_field_id))
  const listed = new Set<string | undefined>(fields.map(field => field._id))
  const isLeft = ({ _id, joined_into }: (typeof fields)[number]) => !former.has(_id) && !listed.has(joined_into)

  const isListedLater = ({ field, next }: Growing) =>
    history.lineage
      .became(field._id)
      .reduce((sum, { to: { _id }, given }) => (next.has(_id) && listed.has(_id) ? sum + given : sum), 0) > 0.95

  const rows = fields.flatMap(field => {
    const crops = history.cropsOn(field._id).filter(({ crop }) => countsInReport(crop, from, to))
    if (!crops.length) {
      const isBare = !names.size && isLeft(field) && isAsked({})
      return isBare ? [sequenceRow({ field, crop: undefined }, {}, areas, until)] : []
    }
    return crops.flatMap(growing => {
      const { crop, sown } = growing
      if (isListedLater(growing) || (names.size && !names.has(crop.crop_name?.toLowerCase() ?? ''))) return []
      const ends = sownAndHarvested(worksFor(growing).filter(seen), sown, crop.crop_id)
      return isAsked(ends) ? [sequenceRow({ field, crop }, ends, areas, until)] : []
    })
  })
  return rows.sort(byCadastralArea)
})

/** In order, each once: what was done before a field was divided stands with its parts too. */
function worksFor(growing: Growing): Activity[] {
  const stands = grownOn(growing).flatMap(each => each.stands)
  const works = new Set(stands.flatMap(stand => stand.works.map(({ activity }) => activity)))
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
