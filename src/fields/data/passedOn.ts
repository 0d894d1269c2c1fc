// What becomes of a field's crops, groups and strips when parts or a larger field take its place. Only the server
// divides land, so the geometry that this brings along stays out of the browser.
import type { MultiPolygon, Polygon } from 'geojson'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { effortOf } from '../../core/data/geometry/clip.ts'
import { oturf } from '../../core/data/geometry/index.ts'
import { linesOf } from '../../core/data/geometry/shapes.ts'
import { isAnnual } from '../../crops/data/annualCrops.ts'
import { shareLeft } from '../../crops/data/enteredCrops.ts'
import { Failure, owned, ownedWhere, same } from '../../platform/data.ts'
import { FieldBuffers } from './buffers.ts'
import { archiveCrop, type FieldCrop, FieldCrops, growToo, withParts } from './cropRecords.ts'
import { countsFrom, harvestYear, onNewLand } from './cropReports.ts'
import { hectaresAt, haveAll, partsOfCrops } from './cropsBeside.ts'
import { onOwnLand } from './cropsOnOwnLand.ts'
import { type EndedPart, endOnParts, sumOfHectares } from './endedParts.ts'
import { Fields } from './fieldRecords.ts'
import { type FieldsGroup, FieldsGroups, membersEver, withOutlines, withoutOutlines } from './groupRecords.ts'
import { cropsOnFields, grownByGroup, sowOnFields } from './grownCrops.ts'
import { type Had, type Origin, shareOf } from './landOrigins.ts'
import { left } from './lateCrops.ts'
import { beginningOf, isOfGroup } from './passedOnCrops.ts'
import { mayBeOtherLand } from './sizeChange.ts'
import { validAt } from './validity.ts'
import {
  type Correction,
  type Division,
  hangsOnField,
  hectaresBack,
  type Merger,
  onFieldBack,
  onMerged,
  onOwnParts,
  onParts,
  type Plot,
  type Return,
} from './hangsOnField.ts'

const isDone = ({ valid_to }: FieldCrop, at: Date) => !!valid_to && valid_to <= at

/** The record once its field's hectares are corrected: what was for the whole field still is. */
function keepWhole<M extends { covered_area?: number | undefined }>(record: M, { field, size }: Correction): M {
  const { covered_area } = record
  if (covered_area === undefined || !field.size) return record
  const isOther = mayBeOtherLand(field.size, covered_area)
  if (isOther && covered_area < field.size) return record
  // what is more than all of the field is of a time when it had more
  return { ...record, covered_area: isOther ? Math.max(size, covered_area) : size }
}

const leave = (crop: FieldCrop, at: Date) =>
  FieldCrops.update(withParts(crop), { $set: left(crop, at) }, { multi: true })

/** The crop goes on as if it had never left its field, until the end that it was given on what the field had become. */
function growAgain(crop: FieldCrop, { valid_to }: Pick<FieldCrop, 'valid_to'>): void {
  const end = valid_to ? { $set: { passed_on: false, valid_to } } : undefined
  const open = { $set: { passed_on: false }, $unset: { valid_to: true } }
  FieldCrops.update(withParts(crop), end ?? open, { multi: true })
}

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
 * the crops on a part of it left.
 */
function besideOthers(crop: FieldCrop, there: ReturnType<typeof grownOn>): FieldCrop {
  if (!there) return crop
  const share = shareLeft(crop, there.onField, there.field)
  return share < 1 ? { ...crop, covered_area: Math.min(crop.covered_area ?? Infinity, there.size * share) } : crop
}

const firstHarvest = (crop: FieldCrop) => harvestYear(crop, crop.valid_from)
const lastHarvest = ({ valid_to, passed_on }: FieldCrop) => (valid_to && !passed_on ? yearOf(valid_to) : Infinity)

/** Whether all of its field has the crop, in each harvest of another entry of the same one. */
const hasAllOf = (crop: FieldCrop, other: FieldCrop): boolean =>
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

/** All records that some land has of a crop's harvest, also archived ones. */
function sameHarvestOn(land: readonly Plot[], crop: FieldCrop, { at }: Return): FieldCrop[] {
  // parts that begin with a year have what grows in that
  const passedOn = new Date(at.getTime() + 1)
  const year = harvestYear(crop, passedOn)
  return FieldCrops.find({ land_area_id: { $in: land.map(({ _id }) => _id) }, crop_id: crop.crop_id, parent_id: null })
    .fetch()
    .filter(other => harvestYear(other, passedOn) === year)
}

/** Hectares that a crop had on the fields that became others: what grew on one of them alone is not for its neighbour. */
function hadOfCrop(crop: FieldCrop, what: Return): Had {
  const former = new Map([...what.origins.values()].flat().map(each => [each._id, each]))
  const hectares = new Map<string, number>()
  for (const each of sameHarvestOn([...former.values()], crop, what)) {
    const field = former.get(each.land_area_id!)!
    if (wentOn(each, field)) hectares.set(field._id, (hectares.get(field._id) ?? 0) + (each.covered_area ?? field.size))
  }
  return id => hectares.get(id)
}

/**
 * Whether a crop went on with the land of its field. One that was only planned was archived then; where the field is back, so is a
 * crop that had been there before.
 */
const wentOn = ({ archived, passed_on, created }: FieldCrop, { at, told, isBack }: Origin): boolean =>
  archived ? same(archived, at) : !!passed_on || (isBack && created <= told)

/** Hectares of a crop that are a field's which is there again, by the `records` that it has on what the field had become. */
function grownSince(records: readonly FieldCrop[], { field, parts, meanwhile, origins }: Return, had: Had): number {
  const sizeOf = (id: string) => [...parts, ...meanwhile].find(({ _id }) => _id === id)?.size ?? 0
  return records.reduce((sum, { land_area_id = '', covered_area }) => {
    return sum + (covered_area ?? sizeOf(land_area_id)) * shareOf(field._id, land_area_id, origins, had)
  }, 0)
}

/**
 * The same on all land that the field has again, as some may have been left out. Nothing stands for all of the field. Where the crop
 * went on to a part of nearly as many hectares, it has what it `had` before.
 */
function hectaresAgain(grown: number, { field, parts, origins }: Return, had = 0): number | undefined {
  const { size = 0 } = field
  const land = parts.reduce((sum, part) => sum + (part.size ?? 0) * shareOf(field._id, part._id, origins), 0)
  const hectares = land ? (grown * size) / land : grown
  if (hectares >= size || !mayBeOtherLand(size, hectares)) return undefined
  return had && !mayBeOtherLand(had, hectares) ? had : hectares
}

/** The record of a crop that `stayed` with its field until others took the place of that, or what a new one is to say. */
type CropBack =
  | { stayed: FieldCrop; valid_to: Date | undefined; madeWay: EndedPart[] }
  | { stayed?: undefined; begun: Partial<FieldCrop>; hectares: number | undefined }

/**
 * What a field that is there again has of a crop which stands on what it had become; nothing where it has that already, or the crop
 * is not for it.
 *
 * A of 6 ha with wheat and B of 4 ha with barley had become one field, and are there again. A's own record of wheat has `stayed`
 * and goes on. Barley is not for A. Of mustard that was sown on the joined field since, A has a new record, with its 6 of 10 ha.
 */
function cropBack(crop: FieldCrop, what: Return): CropBack | undefined {
  if (crop.parent_id) return undefined
  const { field, parts, meanwhile } = what
  const isOnParts = ({ land_area_id }: FieldCrop) => parts.some(({ _id }) => _id === land_area_id)
  // what went on has a record on the land where it went, and what a group grew is the group's again
  const isThere = (each: FieldCrop) => !each.archived && (isOnParts(each) || !(each.passed_on || isKeptFromGroup(each)))
  const records = sameHarvestOn([...parts, ...meanwhile], crop, what)
  // of one that all parts have, the first speaks for all
  if (records.find(isThere)?._id !== crop._id) return undefined
  const now = records.filter(isThere)
  const had = hadOfCrop(crop, what)
  const grown = grownSince(now, what, had)
  if (!grown) return undefined

  const stayed = sameHarvestOn([field], crop, what).find(({ archived }) => !archived)
  if (stayed) return stayed.passed_on ? { stayed, ...endsOn(now, crop, what, had) } : undefined
  const { valid_from, show_first_year_in_report } = beginningOf(crop, now)
  return { begun: { valid_from, show_first_year_in_report }, hectares: hectaresAgain(grown, what, had(field._id)) }
}

/** Until when clover stands that is on one field again, and what of it has made way for other crops before. */
function endsOn(records: readonly FieldCrop[], { crop_id, valid_to }: FieldCrop, what: Return, had: Had) {
  const ended = records.filter(each => each.valid_to && !each.passed_on)
  if (isAnnual({ cropId: crop_id }) || !ended.length) return { valid_to, madeWay: [] }
  const last =
    ended.length < records.length ? undefined : new Date(Math.max(...ended.map(each => Number(each.valid_to))))
  const madeWay = ended.flatMap(each => {
    const covered_area = round(grownSince([each], what, had), 2)
    return covered_area && !same(each.valid_to, last) ? { valid_to: each.valid_to!, covered_area } : []
  })
  return { valid_to: last, madeWay }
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
  const goingOn = standing.map(each => besideOthers(each, there))
  return { goingOn: new Map(goingOn.map(each => [each._id, each])), own: partsOfCrops(goingOn, division) }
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

function makeWayOn({ size = 0 }: Plot, { _id, covered_area = size }: FieldCrop, parts: readonly EndedPart[]): void {
  FieldCrops.update(_id, { $set: { covered_area: round(covered_area - sumOfHectares(parts), 2) } })
  endOnParts(FieldCrops.findOne(_id)!, [], parts)
}

hangsOnField({
  collection: FieldCrops,
  by: 'land_area_id',
  divided(entered, division, crops) {
    const { at, field } = division
    if (!goesOn(entered, division)) return
    if (isSecondEntry(entered, crops, at)) return void archiveCrop(entered, at)
    const { goingOn, own: partsOfTheirOwn } = passing(crops, division)
    const crop = goingOn.get(entered._id)!
    const since = onNewLand(crop, at)
    const own = partsOfTheirOwn.get(crop._id)
    if (own) growToo(crop, { land_area_id: own._id, covered_area: undefined, ...since })
    else {
      const parts = onParts([{ land_area_id: field._id, covered_area: crop.covered_area }], division)
      const on_each_part = !!crop.covered_area && (parts.length > 1 || crop.on_each_part)
      for (const part of parts) growToo(crop, { ...part, ...since, on_each_part })
    }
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
    if (!since || !isDone(crop, since)) putRight(crop, correction, crops)
  },
  resized(crop, correction, crops) {
    const { since } = correction
    if (since && !isDone(crop, since)) putRight(crop, correction, crops)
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

/** Whether the field has all of the group's crop by an entry of its own, too: that is what it has kept. */
const isEnteredForField = (ofGroup: FieldCrop, { _id: land_area_id, size = 0 }: Plot): boolean =>
  !mayBeOtherLand(size, ofGroup.covered_area ?? size) &&
  FieldCrops.find({ land_area_id, crop_id: ofGroup.crop_id, archived: null })
    .fetch()
    .some(own => hasAllOf(own, ofGroup))

/**
 * A group has one list of fields for all times. New land in it would take the seasons of the old with it, so that keeps
 * what grew there by the group as crops of its own.
 */
function keepSeasons(group: FieldsGroup, fields: readonly Plot[], at: Date): void {
  const crops = FieldCrops.find({ land_areas_group_id: group._id, archived: null, parent_id: null }).fetch()
  for (const field of Fields.find(owned(fields.map(({ _id }) => _id))).fetch())
    for (const crop of crops) {
      const grown = grownByGroup(crop, group, field, dayOf(at))
      if (!grown || isEnteredForField(grown, field)) continue
      const { valid_to, covered_area } = grown
      const own = { land_areas_group_id: undefined, kept_of: crop._id, land_area_id: field._id, covered_area, valid_to }
      const since = onNewLand(grown, field.valid_from)
      growToo(crop, { ...own, ...since, ...(!isDone(grown, at) && left({ ...grown, ...own, ...since }, at)) })
    }
}

/** Whether it was a group's before its land changed, also where nobody has noted that. */
function isKeptFromGroup(crop: FieldCrop): boolean {
  const groups = FieldsGroups.find(ownedWhere(), withoutOutlines).frozen()
  const had = groups.filter(group => membersEver(group).some(member => member.land_area_id === crop.land_area_id))
  const land_areas_group_id = { $in: had.map(({ _id }) => _id) }
  const grown = FieldCrops.find({ archived: null, parent_id: null, land_areas_group_id }).fetch()
  return grown.some(ofGroup => isOfGroup(crop, ofGroup))
}

/** A group that is given up leaves to its fields what stands on them, for that was sown; its plans go with it. */
export function leaveToFields({ _id }: FieldsGroup, archived: Date): void {
  const standing = { land_areas_group_id: _id, archived: null, parent_id: null, ...validAt(archived) }
  FieldCrops.find(standing).fetch().forEach(sowOnFields)
}

/**
 * Fields that are there again grow the group's crops as its members. What they had kept of these as crops of their own, when
 * they ended, would count the same land a second time.
 */
function takeSeasonsBack({ _id }: FieldsGroup, { field, told }: Return): void {
  const grown = FieldCrops.find({ land_areas_group_id: _id, archived: null, parent_id: null }).fetch()
  const keptSince = { land_area_id: field._id, created: { $gte: told } }
  for (const crop of FieldCrops.find({ ...keptSince, archived: null, parent_id: null }).fetch())
    if (crop.valid_to && grown.some(ofGroup => isOfGroup(crop, ofGroup))) archiveCrop(crop)
}

type Member = { land_area_id: string; covered_area?: number | undefined }

/**
 * What the group consists of from now on, and before. Changes may be told in another order than they happened: the later
 * ones of the former lists take the new land too.
 */
function setMembers(group: FieldsGroup, at: Date, changed: (members: Member[]) => Member[]): void {
  const bare = (members: Member[]) => members.map(({ land_area_id, covered_area }) => ({ land_area_id, covered_area }))
  const { former = [] } = group
  const before = former.filter(({ until }) => until <= at)
  const after = former.filter(({ until }) => until > at)
  // A and B are divided at one moment: with A the group notes that it had both until then, and with B only what A had become
  const noted = before.filter(({ until }) => same(until, at)).flatMap(each => each.land_areas)
  const notedFields = new Set(noted.map(({ land_area_id }) => land_area_id))
  const had = bare(after[0]?.land_areas ?? group.land_areas).filter(member => !notedFields.has(member.land_area_id))
  const then = had.length || !noted.length ? [{ until: at, land_areas: had }] : []
  const members = changed(group.land_areas)
  FieldsGroups.update(group._id, {
    $set: {
      land_areas: withOutlines(members),
      covered_area: FieldsGroups.getGroupCoverage(members),
      former: [...before, ...then, ...after.map(each => ({ ...each, land_areas: bare(changed(each.land_areas)) }))],
    },
  })
}

hangsOnField({
  collection: FieldsGroups,
  by: 'land_areas.land_area_id',
  // each is checked with all of its outlines
  most: { records: 40, characters: 20_000_000, refusal: 'fields.tooManyRecords' },
  divided(group, division) {
    keepSeasons(group, [division.field], division.at)
    setMembers(group, division.at, members => onOwnParts(members, division))
  },
  merged(group, merger) {
    keepSeasons(group, merger.fields, merger.at)
    setMembers(group, merger.at, members => onMerged(members, merger))
  },
  returned(group, what) {
    takeSeasonsBack(group, what)
    // by the latest list that names them
    const had = new Map(membersEver(group).map(each => [each.land_area_id, each.covered_area]))
    const isChanged = !!group.former?.some(({ until, edited }) => edited && until > what.at)
    const before = isChanged ? undefined : had.get(what.field._id)
    setMembers(group, what.at, members =>
      onFieldBack(
        members,
        what,
        id => had.get(id),
        counted => hectaresBack(counted, what, before),
      ),
    )
  },
  correctedTogether(group, corrections) {
    const byField = new Map(corrections.map(correction => [correction.field._id, correction]))
    const right = <M extends Member>(members: readonly M[]) =>
      members.map(member => {
        const correction = byField.get(member.land_area_id)
        return correction ? keepWhole(member, correction) : member
      })
    const land_areas = right(group.land_areas)
    const former = group.former?.map(then => ({ ...then, land_areas: right(then.land_areas) }))
    const covered_area = FieldsGroups.getGroupCoverage(land_areas)
    FieldsGroups.update(group._id, { $set: { land_areas, covered_area, ...(former && { former }) } })
  },
})

type Strip = NonNullable<ReturnType<typeof FieldBuffers.findOne>>

/** The strip as far as it lies on the land; the old field keeps its own. */
function layOn({ _id: _, ...strip }: Strip, { _id: field_id, polygon: land }: Plot): void {
  const polygon = strip.polygon && land ? within(strip.polygon, land) : strip.polygon
  if (polygon !== null) FieldBuffers.insert({ ...strip, field_id, polygon, created: new Date() })
}
const within = (strip: Polygon | MultiPolygon, land: Polygon | MultiPolygon) =>
  oturf.intersect(strip, land)?.geometry ?? null

/** Corners. */
const mostEffort = 100_000

/**
 * Each strip of a field is cut with each part that takes its place, and everybody waits for that. What would take long is
 * refused before, and so is the strip with which it would.
 */
export function mustBeCutSoon(
  fields: readonly Pick<Plot, '_id'>[],
  parts: readonly Plot['polygon'][],
  drawn?: Partial<Strip>,
): void {
  let effort = 0
  const add = ({ polygon, polyline }: Partial<Strip>) => {
    effort += linesOf(polyline).flat().length
    for (const part of parts) {
      effort += effortOf(polygon, part)
      if (effort > mostEffort) throw new Failure(501, 'fields.buffers.tooDetailed')
    }
  }
  if (drawn) add(drawn)
  for (const { _id: field_id } of fields) {
    const others = ownedWhere({ field_id, archived: null, _id: { $ne: drawn?._id } })
    FieldBuffers.find(others, { fields: { polygon: 1, polyline: 1 } })
      .frozen()
      .forEach(add)
  }
}

hangsOnField({
  collection: FieldBuffers,
  by: 'field_id',
  divided: (strip, { parts }: Division) => parts.forEach(part => layOn(strip, part)),
  merged: (strip, { made }: Merger) => layOn(strip, made),
})
