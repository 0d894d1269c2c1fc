// What becomes of a field's crops when parts or a larger field take its place, or its hectares are put right.
import { shareSown } from '../../activities/data/sownHectares.ts'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { isAnnual } from '../../crops/data/annualCrops.ts'
import { isRestOf } from '../../crops/data/cropEnds.ts'
import { entered } from '../../crops/data/whoseHarvest.ts'
import { lastDayStanding, shareLeft } from '../../crops/data/enteredCrops.ts'
import { Failure, owned, ownedWhere } from '../../platform/data.ts'
import { archiveCrop, type FieldCrop, FieldCrops, growToo, withParts } from './cropRecords.ts'
import { countsFrom, harvestYear, onNewLand } from './cropReports.ts'
import { cropBack, growAgain, makeWayOn } from './cropsBack.ts'
import { hectaresAt, haveAll, partsOfCrops } from './cropsBeside.ts'
import { onOwnLand } from './cropsOnOwnLand.ts'
import { Fields } from './fieldRecords.ts'
import { FieldsGroups, withoutOutlines } from './groupRecords.ts'
import { cropsOnFields } from './grownCrops.ts'
import { type Correction, type Division, hangsOnField, type Plot } from './hangsOnField.ts'
import { onParts } from './listedFields.ts'
import { left } from './lateCrops.ts'
import { mayBeOtherLand } from './sizeChange.ts'

export const isDone = ({ valid_to }: FieldCrop, at: Date) => !!valid_to && valid_to <= at

/** The record once its field's hectares are corrected: what was for the whole field still is. */
export function keepWhole<M extends { covered_area?: number | undefined }>(record: M, { field, size }: Correction): M {
  const { covered_area } = record
  if (covered_area === undefined || !field.size) return record
  const isOther = mayBeOtherLand(field.size, covered_area)
  if (isOther && covered_area < field.size) return record
  // what is more than all of the field is of a time when it had more
  return { ...record, covered_area: isOther ? Math.max(size, covered_area) : size }
}

const leave = (crop: FieldCrop, at: Date) =>
  FieldCrops.update(withParts(crop), { $set: left(crop, at) }, { multi: true })

/** A field with all that grew there when it was divided or joined, also by its groups. */
function grownOn(fieldId: string | undefined, crops: readonly FieldCrop[], at: Date) {
  const field = Fields.findOne(owned(fieldId ?? []))
  if (!field?.size) return undefined
  const groups = FieldsGroups.find(
    ownedWhere({ archived: null, 'land_areas.land_area_id': field._id }),
    withoutOutlines,
  )
  const byGroups = { archived: null, parent_id: null, land_areas_group_id: { $in: groups.map(({ _id }) => _id) } }
  const own = crops.filter(other => other.land_area_id === field._id && !other.parent_id)
  const ofYear = [...own, ...FieldCrops.find(byGroups).fetch()].filter(
    other => !isDone(other, instantAt(yearOf(at), 1)),
  )
  return { field, size: field.size, onField: cropsOnFields(ofYear, new Map([[field._id, field]]), dayOf(at)) }
}

/**
 * The crop with the hectares that it had when its field was divided or joined: one that was entered for all of the field had what
 * it was sown on there, and no more than the crops on a part of it left.
 */
function besideOthers(crop: FieldCrop, there: ReturnType<typeof grownOn>): FieldCrop {
  if (!there) return crop
  const share = Math.min(shareLeft(crop, there.onField, there.field), shareSown(crop, there.field) ?? 1)
  return share < 1 ? { ...crop, covered_area: Math.min(crop.covered_area ?? Infinity, there.size * share) } : crop
}

const firstHarvest = (crop: FieldCrop) => harvestYear(crop, crop.valid_from)
const lastHarvest = ({ valid_to, passed_on }: FieldCrop) => (valid_to && !passed_on ? yearOf(valid_to) : Infinity)

/** Whether all of its field has the crop, in each harvest of another entry of the same one. */
export const hasAllOf = (crop: FieldCrop, other: FieldCrop): boolean =>
  crop.crop_id === other.crop_id &&
  !crop.covered_area &&
  !crop.parent_id &&
  firstHarvest(crop) <= firstHarvest(other) &&
  lastHarvest(crop) >= lastHarvest(other)

/**
 * Of a crop that was entered twice for its field the first entry goes on. On new land both would be put right, or deleted,
 * together.
 */
function isSecondEntry(crop: FieldCrop, crops: readonly FieldCrop[], at: Date): boolean {
  if (crop.covered_area) return false
  const [first] = crops
    .filter(each => each.land_area_id === crop.land_area_id && !isDone(each, at) && hasAllOf(each, crop))
    .sort((one, other) => Number(one.valid_from) - Number(other.valid_from))
  return first !== crop
}

/** Each crop of a field is told by itself: what takes all of them to answer is worked out with the first. */
function onceForAll<W, R>(answer: (crops: readonly FieldCrop[], what: W) => R) {
  const known = new WeakMap<readonly FieldCrop[], R>()
  return (crops: readonly FieldCrop[], what: W): R => {
    if (!known.has(crops)) known.set(crops, answer(crops, what))
    return known.get(crops)!
  }
}

const grownOnEach = onceForAll((crops, at: Date) => {
  mustGoOnSoon(crops.filter(crop => !crop.parent_id && !isDone(crop, at)).length)
  const fields = new Set(crops.map(crop => crop.land_area_id))
  return new Map([...fields].map(id => [id, grownOn(id, crops, at)]))
})

/** Crops that go on at once, each on every part: everybody waits meanwhile. Sixty fields that are planned for ten years have as many. */
const MOST_GOING_ON = 600
function mustGoOnSoon(entries: number): void {
  if (entries > MOST_GOING_ON) throw new Failure(413, 'fields.tooManyRecords')
}

/** Refuses a list of a block's fields for which too much would go on: one field after the other becomes another, while everybody waits. */
export function mustPassOnSoon(former: readonly Plot[], made: readonly Plot[], at: Date): void {
  const ids = former.map(({ _id }) => _id)
  const there = { archived: null, parent_id: null, land_area_id: { $in: ids } }
  const standing = FieldCrops.find(ownedWhere(there))
    .fetch()
    .filter(crop => !isDone(crop, at))
  mustGoOnSoon(standing.length * Math.max(1, made.length / former.length))
  // a group is changed once for all that become one, and otherwise for each of its fields
  const withThem = ownedWhere({ archived: null, 'land_areas.land_area_id': { $in: ids } })
  const members = FieldsGroups.find(withThem, withoutOutlines).map(group => group.land_areas)
  const changed = members.flat().filter(({ land_area_id }) => ids.includes(land_area_id))
  mustGoOnSoon(changed.length * Math.min(1, made.length / former.length))
}

const goesOn = (crop: FieldCrop, { at }: Division) => !crop.parent_id && !isDone(crop, at)
/** The crops that pass to the parts, with their hectares, and the parts that some have for themselves. */
const passing = onceForAll((crops, division: Division) => {
  const there = grownOn(division.field._id, crops, division.at)
  const standing = crops.filter(each => goesOn(each, division))
  mustGoOnSoon(standing.length * division.parts.length)
  const goingOn = new Map(standing.map(each => [each._id, besideOthers(each, there)]))
  const sown = new Map(
    standing.flatMap(each => {
      const share = there && shareSown(each, there.field)
      return share ? [[each._id, round(there.size * share, 4)] as const] : []
    }),
  )
  return { goingOn, sown, own: partsOfCrops(standing, division, ({ _id }) => goingOn.get(_id)?.covered_area) }
})
const standingOn = onceForAll((crops, correction: Correction) => {
  const beside = crops.filter(({ land_area_id, parent_id }) => land_area_id === correction.field._id && !parent_id)
  return { beside, hectaresThen: hectaresAt(beside), ownLand: onOwnLand(beside, correction) }
})

/**
 * The former hectares of what stands for years, as each year is a harvest: lucerne that is measured to have 5 ha since 2026, and had 6
 * before, had 1.2 `times` as many `until` the end of 2025.
 */
function measuredBefore({ measured = [], ...crop }: FieldCrop, since: Date, times: number): FieldCrop['measured'] {
  const newYear = instantAt(yearOf(since), 1)
  if (crop.parent_id || isAnnual({ cropId: crop.crop_id }) || countsFrom(crop) >= newYear) return undefined
  const until = new Date(Number(newYear) - 1)
  const before = measured.map(each => ({ ...each, times: each.times * times }))
  return before.some(each => each.until >= until) ? before : [...before, { until, times }]
}

/** Hectares of a crop once its field has others: what had all of it, alone or beside others, still has. */
function hectaresNow(crop: FieldCrop, correction: Correction, crops: readonly FieldCrop[]): number | undefined {
  const { covered_area: had = 0 } = crop
  const { size: before = 0 } = correction.field
  const { beside, hectaresThen, ownLand } = standingOn(crops, correction)
  // crops that had all of the field between them still have, each its share
  if (mayBeOtherLand(before, had) && !crop.parent_id && haveAll(crop, beside, before, hectaresThen))
    return ownLand.get(crop._id) ?? (had * correction.size) / before
  return crop.was_on_part ? had : keepWhole(crop, correction).covered_area
}

/** Whether a crop has the land that is measured `since` a day: by what is there, also that is counted which has made way before. */
const isMeasured = (crop: FieldCrop, since: Date, crops: readonly FieldCrop[]): boolean =>
  !(crop.valid_to && lastDayStanding(crop) <= since) ||
  (!!crop.covered_area &&
    crops.some(rest => {
      const isOnLand = rest.land_area_id === crop.land_area_id && !!rest.covered_area && !isDone(rest, since)
      return isOnLand && isRestOf(entered(crop), entered(rest))
    }))

function putRight(crop: FieldCrop, correction: Correction, crops: readonly FieldCrop[]): void {
  const { field, size, since } = correction
  const { covered_area: had } = crop
  if (!had || !field.size) return
  const isPart = mayBeOtherLand(field.size, had)
  const isLessThan = (hectares: number) => had < hectares && mayBeOtherLand(hectares, had)
  const covered_area = hectaresNow(crop, correction, crops)
  // this correction may be the mistake, and be put right itself
  const was_on_part = covered_area === had && isLessThan(field.size) && !isLessThan(size)
  const measured = isPart && since && covered_area ? measuredBefore(crop, since, had / covered_area) : undefined
  if (was_on_part || measured || covered_area !== had)
    FieldCrops.update(crop._id, {
      $set: { ...(was_on_part ? { was_on_part } : { covered_area }), ...(measured && { measured }) },
    })
}

hangsOnField({
  collection: FieldCrops,
  by: 'land_area_id',
  divided(entered, division, crops) {
    const { at, field } = division
    if (!goesOn(entered, division)) return
    if (isSecondEntry(entered, crops, at)) return void archiveCrop(entered, at)
    const { goingOn, sown, own: partsOfTheirOwn } = passing(crops, division)
    const crop = goingOn.get(entered._id)!
    const since = onNewLand(crop, at)
    const own = partsOfTheirOwn.get(crop._id)
    if (own) for (const part of own) growToo(crop, { land_area_id: part._id, covered_area: undefined, ...since })
    else {
      const parts = onParts([{ land_area_id: field._id, covered_area: crop.covered_area }], division)
      const on_each_part = !!crop.covered_area && (parts.length > 1 || crop.on_each_part)
      for (const part of parts) growToo(crop, { ...part, ...since, on_each_part })
    }
    // who corrects these hectares later says what the other parts have
    const covered_area = sown.get(crop._id)
    if (covered_area) FieldCrops.update(crop._id, { $set: { covered_area } })
    leave(crop, at)
  },
  merged(entered, { fields, made, at }, crops) {
    if (entered.parent_id || isDone(entered, at)) return
    if (isSecondEntry(entered, crops, at)) return void archiveCrop(entered, at)
    const crop = besideOthers(entered, grownOnEach(crops, at).get(entered.land_area_id))
    const hectares = crop.covered_area ?? fields.find(field => field._id === crop.land_area_id)?.size
    const since = onNewLand(crop, at)
    const there = { land_area_id: made._id, crop_id: crop.crop_id, archived: null, parent_id: null }
    const year = harvestYear({ ...crop, ...since }, at)
    const grown = FieldCrops.find(there)
      .fetch()
      .find(other => harvestYear(other, at) === year)
    if (grown) growTogether(grown, { ...crop, ...since }, hectares)
    else growToo(crop, { land_area_id: made._id, ...since, covered_area: hectares })
    leave(crop, at)
  },
  returned(crop, what) {
    const back = cropBack(crop, what)
    if (back?.stayed) {
      growAgain(back.stayed, back)
      if (back.madeWay.length) makeWayOn(what.field, back.stayed, back.madeWay)
    } else if (back) growToo(crop, { land_area_id: what.field._id, ...back.begun, covered_area: back.hectares })
  },
  corrected(crop, correction, crops) {
    const { since } = correction
    if (!since || isMeasured(crop, since, crops)) putRight(crop, correction, crops)
  },
  resized(crop, correction, crops) {
    const { since } = correction
    if (since && isMeasured(crop, since, crops)) putRight(crop, correction, crops)
  },
})

/** What is harvested in one year is one crop on the joined land, though its parts may have been entered from other days. */
function growTogether(grown: FieldCrop, crop: FieldCrop, hectares = 0): void {
  const [first] = [grown, crop].sort((one, other) => one.valid_from.getTime() - other.valid_from.getTime())
  const { valid_from, show_first_year_in_report } = first!
  const ends = [grown, crop].flatMap(({ valid_to }) => valid_to?.getTime() ?? [])
  const isOpen = ends.length < 2
  const times = {
    $set: { valid_from, show_first_year_in_report, ...(!isOpen && { valid_to: new Date(Math.max(...ends)) }) },
    ...(isOpen && { $unset: { valid_to: true } }),
  }
  FieldCrops.update(withParts(grown), times, { multi: true })
  FieldCrops.update(grown._id, { $inc: { covered_area: hectares } })
}
