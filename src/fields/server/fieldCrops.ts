/*
 * Serves crops of fields in two ways: `publish` hands over cursors, while `answer` returns
 * finished results. The publications join a selector for the place with one for the time, and
 * fields given by id are widened by `ofFields` to the groups that hold them. Lookups written out
 * for answers are bound to the caller, through `currentCaller().userId` or `ownedWhere`.
 */
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { sortedInCzech } from '../../core/data/czech.ts'
import { currentCaller, ownedWhere } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { cropQuestions, FieldCrops, FieldCropsApi } from '../data/fieldCrops.ts'
import { FieldsGroups } from '../data/fieldsGroups.ts'
import { asList } from '../data/ids.ts'
import { onKeptLand } from '../data/keptLand.ts'
import { cropsGrowing } from '../data/lateCrops.ts'
import { alive, overlapping, validAt } from '../data/validity.ts'
import { cropsCoverages } from './cropsCoverages.ts'
import { FieldCropsService } from './fieldCropsService.ts'

/** The crops of these fields, those that they have through their groups too. */
function ofFields(ids: readonly string[]) {
  // Only the caller's own groups count. Their ids enter the selector as they stand at this call,
  // so it does not follow later changes to a group.
  const groups = FieldsGroups.find(ownedWhere({ 'land_areas.land_area_id': { $in: [...ids] } }), { fields: { _id: 1 } })
  const groupIds = groups.frozen().map(group => group._id)
  return { $or: [{ land_area_id: { $in: [...ids] } }, { land_areas_group_id: { $in: groupIds } }] }
}

const { PUB } = FieldCropsApi
// Named fields go before a group, and a group before all kept land. Only that last case asks for
// `alive`.
publish(PUB.FIELDS_ALL, (fields, group) => {
  const ids = asList(fields)
  if (ids) return FieldCrops.find(ofFields(ids))
  return FieldCrops.find(group ? { land_areas_group_id: group } : { ...alive, ...onKeptLand('land_area_id') })
})
publish(PUB.FIELDS_ALL_LIST, (fields, group, day, since) => {
  const ids = asList(fields)
  const place = ids ? ofFields(ids) : group ? { land_areas_group_id: group } : onKeptLand('land_area_id')
  const time = day ? validAt(day) : since ? overlapping(since) : {}
  // `$and` keeps both conditions whole: `ofFields` brings an `$or`, which spreading would lose to
  // another `$or`. When both are given, `day` wins over `since`.
  return FieldCrops.find({ ...alive, $and: [place, time] })
})
publish(PUB.ONE_BY_ID, id => FieldCrops.find(id))
publish(PUB.ALL_FOR_CROPS, period => {
  // Without a period the whole year counts, up to the last millisecond of 31 December. A period is
  // taken as it comes, with no default for a missing end.
  const { from, to } = period ?? { from: instantAt(yearOf(), 1), to: instantAt(yearOf(), 12, 31, 23, 59, 59, 999) }
  return FieldCrops.find({ ...alive, $and: [onKeptLand('land_area_id', { since: from }), overlapping(from, to)] })
})

const ofField = ({ fieldId, fromDate, toDate }: { fieldId: string; fromDate: Date; toDate: Date }) =>
  FieldCrops.findByLandAreaIdWithGroups(fieldId, fromDate, toDate, currentCaller().userId)
answer(FieldCropsApi.getFieldCropsByDate, asked => ofField(asked).fetch()[0] ?? null)
answer(FieldCropsApi.getFieldCropsByDateAndField, asked => cropsGrowing(asked, currentCaller().userId))
answer(FieldCropsApi.getFieldCropsOptions, () => FieldCropsService.getFieldCropOptions(currentCaller().userId))

answer(cropQuestions.byDate, ({ dateFrom, dateTo }) =>
  FieldCrops.find(
    ownedWhere({ ...alive, ...overlapping(dateFrom, dateTo), ...onKeptLand('land_area_id', { since: dateFrom }) }),
  ).fetch(),
)
answer(cropQuestions.options, () => {
  const crops = new Map<string, { crop_name: string | undefined; crop_id: string }>()
  // The first record of a crop id sets its name, so oats growing on three fields give one option.
  for (const { crop_id, crop_name } of FieldCrops.growing(new Date(), {}, currentCaller().userId))
    if (!crops.has(crop_id)) crops.set(crop_id, { crop_name, crop_id })
  return sortedInCzech([...crops.values()], crop => crop.crop_name)
})
answer(cropQuestions.coverages, cropsCoverages)
