import { dayOf, endOfDay } from '../../core/data/dates.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { clashLater, clashOf, type FieldCrop, FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { mayHaveCrops } from '../../fields/data/endedFields.ts'
import { Fields } from '../../fields/data/fields.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { keptByFields, ownRecord } from '../../fields/data/grownCrops.ts'
import { goOnWithLand, lastDay, wasJoined, wentOnAs } from '../../fields/data/lateCrops.ts'
import { FieldCropsSchema } from '../../fields/data/schemas/fieldCrops.ts'
import { takenBy } from '../../fields/data/takenPlace.ts'
import { overlapping } from '../../fields/data/validity.ts'
import { Failure, owned, ownedAlive, ownedWhere, same, type Selector } from '../../platform/data.ts'
import { answer, inTurns, transact } from '../../platform/server.ts'
import { endBefore } from '../data/clashes.ts'
import { type ChangedCrop, CropPlanApi, type FollowingCrop, type SentCrop } from '../data/cropPlan.ts'
import { asSeen, SAID_OF_CROP, sownBy, wholeCrop } from '../data/edits.ts'
import { endInstead } from '../data/endInstead.ts'
import { standBeside } from '../data/enteredCrops.ts'

/** What fails has written nothing, so the others stay. */
function refusalOf(work: () => unknown): string | null {
  try {
    transact(work)
    return null
  } catch (fault) {
    if (fault instanceof Failure) return fault.reason ?? String(fault.error)
    throw fault
  }
}

const ANSWERS = Object.keys(FieldCropsSchema.fields.nitro.fields)
/** What is absent would stay, and a crop chosen anew has nothing of the one before. */
const filledUp = (names: readonly string[], values: object = {}) =>
  Object.fromEntries(names.map(name => [name, (values as Record<string, unknown>)[name] ?? null]))

function endOf(stored: FieldCrop, cropId: string | undefined): Date | null | undefined {
  if (!cropId) return stored.valid_to
  const cropName = EagriCrops.findOne(ownedWhere({ _id: cropId }, true))?.['lpi:NAZEV']
  return endInstead(stored, { cropId, cropName }, otherThan(besideOf(stored._id)))
}

/** What was said, upon the crop as it is now: a colleague may have changed the rest since it was ticked. */
function upon({ _id: asked, said, before, ...period }: ChangedCrop): SentCrop {
  const _id = ownRecord(asked)
  const stored = FieldCrops.findOne(ownedAlive(_id))
  if (!stored) throw new Failure(404, 'common.notFound')
  const { valid_from = stored.valid_from, valid_to = endOf(stored, said.crop_id) } = period
  const crop = wholeCrop(sownBy(said, stored), { valid_from, valid_to: valid_to ?? undefined }, _id)
  return { ...crop, ...filledUp(SAID_OF_CROP, crop), nitro: filledUp(ANSWERS, crop.nitro), valid_to, _id, before }
}

/** What stands beside a stored crop, on other parts of its field. */
function besideOf(_id: string): string[] {
  const crop = FieldCrops.findOne(ownedAlive(_id))
  const field = Fields.findOne(ownedAlive(crop?.land_area_id ?? []))
  if (!crop || !field) return []
  const there = ownedWhere({ archived: null, parent_id: null, land_area_id: field._id, _id: { $ne: _id } })
  const others = FieldCrops.find(there).fetch()
  return others.filter(other => standBeside(crop, other, field)).map(other => other._id)
}
const otherThan = (ids: readonly string[]): Selector => ({ $nor: [{ _id: { $in: ids } }] })

function follow({ follows, before, ...crop }: FollowingCrop): void {
  const former = FieldCrops.findOne(ownedAlive(follows))
  if (!former) throw new Failure(404, 'common.notFound')
  const { land_area_id, land_areas_group_id } = former
  const valid_to = dayOf(crop.valid_to) === dayOf(former.valid_to) ? lastDay(former) : crop.valid_to
  const end = endOfDay(endBefore(former, crop.valid_from))
  const isOver = former.valid_to && former.valid_to < end
  const beside = besideOf(follows)
  FieldCropsApi.createOrUpdateFieldsCrop.here({ _id: follows, valid_to: isOver ? former.valid_to : end, before })
  const next = { ...crop, valid_to, land_area_id, land_areas_group_id }
  if (!beside.length) return void FieldCropsApi.createOrUpdateFieldsCrop.here({ ...next, alone: true })
  // it has the former one's part of the field
  const place = { land_area_id, valid_from: crop.valid_from, valid_to: valid_to ?? undefined }
  const other = clashOf(place, otherThan(beside))
  if (other) throw takenBy(other)
  FieldCropsApi.createOrUpdateFieldsCrop.here({ ...next, covered_area: former.covered_area })
}

function save(crop: SentCrop | ChangedCrop | FollowingCrop): void {
  if ('follows' in crop) follow(crop)
  else FieldCropsApi.createOrUpdateFieldsCrop.here({ ...('said' in crop ? upon(crop) : crop), alone: true })
}

function remove(_id: string, before: Readonly<Record<string, unknown>> | undefined): void {
  const crop = FieldCrops.findOne(ownedAlive(_id))
  if (crop && before && !same(asSeen(crop), before))
    throw new Failure('common.changedMeanwhile', 'crops.removing.changedMeanwhile')
  FieldCropsApi.removeFieldsCrop.here({ _id })
}

/** On land that has gone meanwhile nothing grows, and what a colleague has sown or lengthened there since stays alone. */
function mustHavePlace({ _id, land_area_id, land_areas_group_id, ...crop }: FieldCrop): void {
  const isThere = land_area_id
    ? mayHaveCrops(land_area_id)
    : FieldsGroups.find(ownedAlive(land_areas_group_id ?? [])).count()
  if (!isThere) throw new Failure(404, 'common.notFound')
  const { valid_from, valid_to, archived, stood_beside } = crop
  const there = { _id, land_area_id, land_areas_group_id, valid_from, valid_to }
  const other = FieldCropsApi.hasCrop.here(there) ?? clashLater(there)
  // as on the parts of a field
  if (other && !(stood_beside && other.created < archived!)) throw takenBy(other)
}

/** The crop with what was deleted by that on the land that it had gone on with. */
const deletedWith = (crop: FieldCrop): FieldCrop[] => [
  crop,
  ...keptByFields(crop, crop.archived),
  ...wentOnAs(crop, crop.archived!).flatMap(deletedWith),
]

/** What stood beside a crop on a part of a divided field has got its land when that was deleted, and gives it back. */
function giveLandBack({ _id, land_area_id = '', covered_area = 0, valid_from, valid_to }: FieldCrop): void {
  const there = { archived: null, parent_id: null, land_area_id, on_each_part: true, _id: { $ne: _id } }
  const others = FieldCrops.find(ownedWhere({ ...there, ...overlapping(valid_from, valid_to) })).fetch()
  const have = others.reduce((sum, other) => sum + (other.covered_area ?? 0), 0)
  const free = (Fields.findOne(owned(land_area_id))?.size ?? Infinity) - covered_area
  if (have > free)
    for (const other of others)
      FieldCrops.update(other._id, { $set: { covered_area: ((other.covered_area ?? 0) * free) / have } })
}

function putBack(_id: string): void {
  const crop = FieldCrops.findOne(ownedWhere({ _id, archived: { $ne: null } }))
  if (!crop) throw new Failure(404, 'common.notFound')
  const all = deletedWith(crop)
  all.forEach(mustHavePlace)
  for (const each of all) FieldCrops.update(each._id, { $set: { archived: null } })
  for (const each of all) if (each.on_each_part && each.land_area_id) giveLandBack(each)
  goOnWithLand(all.filter(each => !each.passed_on && wasJoined(each)))
}

answer(CropPlanApi.save, crops => transact(() => crops.map(crop => refusalOf(() => save(crop)))))
answer(CropPlanApi.follow, crop => transact(() => follow(crop)))
answer(CropPlanApi.remove, (ids, seen) => transact(() => ids.map((_id, i) => refusalOf(() => remove(_id, seen?.[i])))))
answer(CropPlanApi.putBack, ids => transact(() => ids.map(_id => refusalOf(() => putBack(_id)))))

/** Signs of the crops that may be in the way: somebody could ask thousands of times for the same long one. */
const MOST_FOUND = 30_000_000
answer(CropPlanApi.findOverlays, async crops => {
  const found: (FieldCrop | null)[] = []
  let length = 0
  for await (const crop of inTurns(crops)) {
    const overlay = (clashOf(crop) && clashOf(crop, otherThan(crop._id ? besideOf(crop._id) : []))) ?? null
    length += JSON.stringify(overlay).length
    if (length > MOST_FOUND) throw new Failure(413, 'common.tooManyRecords')
    found.push(overlay)
  }
  return found
})
