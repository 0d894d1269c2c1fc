import type { Activity } from '../../activities/data/activities.ts'
import { all } from '../../activities/data/filterQuery.ts'
import { withInput } from '../../activities/data/finderQueries.ts'
import { seenWorks } from '../../activities/data/rights.ts'
import { dayOf, type Day } from '../../core/data/dates.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { FieldCrops } from '../../fields/data/cropRecords.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import { currentCaller, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { areasOnDay } from '../data/areas.ts'
import { createReportRow, type FertilizerReportRow } from '../data/fertilizerRows.ts'
import { FieldsFertilizersReportApi } from '../data/fertilizers.ts'
import { falls, type Harvest } from '../data/harvests.ts'
import { registersFor } from '../data/registers.ts'
import { cropBook } from './cropBook.ts'
import { historyOf, type Stand } from './stands.ts'

const fertilising: Selector = { $or: [withInput('fertilizer'), withInput('pasture', true)] }

const registers = (works: Iterable<Activity>) =>
  registersFor(works, ids => EagriFertilizersNitro.find(ownedWhere({ _id: { $in: ids } }, true)).frozen())

answer(FieldsFertilizersReportApi.getReport, ({ activityType, driverId, ...asked }) =>
  cropBook({ ...asked, activityTypes: activityType, driverIds: driverId }, fertilising, (works, areas) => {
    const entries = registers(works)
    return (place, worksOfCrop, shown) => createReportRow(place, worksOfCrop, areas, entries, shown)
  }),
)

/** The history of fields, with the balance of any harvest in it. */
function balancesOn(fields: readonly Readonly<Field>[], time: Harvest, omit?: string) {
  const others = !!omit && { _id: { $ne: omit } }
  const { stands, works, worksOf, lands } = historyOf(fields, time, all(fertilising, others))
  const areas = areasOnDay(lands)
  const entries = registers(works.asked)
  const shown = seenWorks()
  const balance = (stand: Stand) => withoutEmpty(createReportRow(stand, worksOf(stand), areas, entries, shown))
  return { stands, balance }
}

/** The history of a crop lists what was spread; herds are in the sums alone. */
function withoutEmpty(row: FertilizerReportRow): FertilizerReportRow {
  const activities = row.activities
    .map(activity => ({ ...activity, inputs: activity.inputs.filter(({ dose = 0 }) => dose > 0) }))
    .filter(activity => activity.inputs.length > 0)
  return { ...row, activities }
}

/** The harvest of a day; else the one that it comes after, or before the first of them that. */
function harvestAt(harvests: readonly Stand[], day: Day): Stand | undefined {
  return (
    harvests.find(({ harvest }) => falls(day, harvest)) ??
    harvests.findLast(({ harvest }) => harvest.to < day) ??
    harvests[0]
  )
}

/** The crop that work of the day counts for; of several the one that began last. */
function cropAt(stands: readonly Stand[], day: Day): Stand | undefined {
  return stands
    .filter(({ harvest }) => falls(day, harvest))
    .reduce<Stand | undefined>(
      (last, next) => (last && last.crop.valid_from > next.crop.valid_from ? last : next),
      undefined,
    )
}

interface Asked {
  fieldId?: string | undefined
  fieldCropId?: string | undefined
}

function cropsReport(asked: readonly Asked[], omit: string | undefined, of: Date | undefined) {
  currentCaller().unblock() // whoever types on must not wait for it
  const day = dayOf(of ?? new Date())
  const crops = FieldCrops.find(owned(asked.flatMap(({ fieldCropId }) => fieldCropId ?? []))).frozen()
  const from = crops.reduce(
    (first, { valid_to }) => (valid_to && dayOf(valid_to) < first ? dayOf(valid_to) : first),
    day,
  )
  const placed = asked.map(({ fieldId, fieldCropId }) => ({
    ...{ fieldCropId, fieldId: fieldId ?? crops.find(crop => crop._id === fieldCropId)?.land_area_id },
  }))
  const fields = Fields.find(owned(placed.flatMap(({ fieldId }) => fieldId ?? []))).frozen()
  const { stands, balance } = balancesOn(fields, { from, to: day }, omit)
  return placed.map(({ fieldId = '', fieldCropId }) => {
    const onField = stands.get(fieldId) ?? []
    const harvests = onField.filter(({ crop }) => crop._id === fieldCropId)
    const stand = fieldCropId ? harvestAt(harvests, day) : cropAt(onField, day)
    return stand ? balance(stand) : null
  })
}

answer(FieldsFertilizersReportApi.getCropsReport, ({ fields, omitActivityId, day }) =>
  cropsReport(fields, omitActivityId, day),
)

answer(FieldsFertilizersReportApi.getCropReport, ({ omitActivityId, day, ...crop }) => {
  try {
    return cropsReport([crop], omitActivityId, day)[0] ?? null
  } catch (error) {
    // screens show the balance beside other things, and do without it
    console.error('A nutrient balance could not be made:', error)
    return null
  }
})

answer(FieldsFertilizersReportApi.getFieldReport, ({ fieldId }) => {
  const always = { from: '1970-01-01', to: dayOf(new Date()) }
  const { stands, balance } = balancesOn(Fields.find(owned(fieldId)).frozen(), always)
  const latestFirst = (stands.get(fieldId) ?? []).sort((one, other) => (one.harvest.to > other.harvest.to ? -1 : 1))
  return latestFirst.map(balance)
})
