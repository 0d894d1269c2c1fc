// What a field that is there again has of the crops that stand on what it had become.
import { round } from '../../core/data/numbers.ts'
import { isAnnual } from '../../crops/data/annualCrops.ts'
import { ownedWhere, same } from '../../platform/data.ts'
import { type FieldCrop, FieldCrops, withParts } from './cropRecords.ts'
import { harvestYear } from './cropReports.ts'
import { type EndedPart, endOnParts, sumOfHectares } from './endedParts.ts'
import { FieldsGroups, membersEver, withoutOutlines } from './groupRecords.ts'
import { type Plot, type Return } from './hangsOnField.ts'
import { isDrawnFor } from './ownPart.ts'
import { type Had, type Origin, shareOf } from './landOrigins.ts'
import { beginningOf, isOfGroup } from './passedOnCrops.ts'
import { mayBeOtherLand } from './sizeChange.ts'

/** The crop goes on as if it had never left its field, until the end that it was given on what the field had become. */
export function growAgain(crop: FieldCrop, { valid_to }: Pick<FieldCrop, 'valid_to'>): void {
  const end = valid_to ? { $set: { passed_on: false, valid_to } } : undefined
  const open = { $set: { passed_on: false }, $unset: { valid_to: true } }
  FieldCrops.update(withParts(crop), end ?? open, { multi: true })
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
 * went on to a part of nearly as many hectares, it has what it `had` before; if it has all of that part, the line was drawn for it.
 */
function hectaresAgain(
  grown: number,
  { field, parts, origins }: Return,
  had = 0,
  hasAllOfPart = false,
): number | undefined {
  const { size = 0 } = field
  const land = parts.reduce((sum, part) => sum + (part.size ?? 0) * shareOf(field._id, part._id, origins), 0)
  const hectares = land ? (grown * size) / land : grown
  if (hectares >= size || !mayBeOtherLand(size, hectares)) return undefined
  const isOwnPart = hasAllOfPart && mayBeOtherLand(size, had) && isDrawnFor(had, hectares)
  return had && (isOwnPart || !mayBeOtherLand(had, hectares)) ? had : hectares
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
export function cropBack(crop: FieldCrop, what: Return): CropBack | undefined {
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
  const hasAllOfPart = now.every(({ covered_area }) => !covered_area)
  const hectares = hectaresAgain(grown, what, had(field._id), hasAllOfPart)
  return { begun: { valid_from, show_first_year_in_report }, hectares }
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

/** Whether it was a group's before its land changed, also where nobody has noted that. */
function isKeptFromGroup(crop: FieldCrop): boolean {
  const groups = FieldsGroups.find(ownedWhere(), withoutOutlines).frozen()
  const had = groups.filter(group => membersEver(group).some(member => member.land_area_id === crop.land_area_id))
  const land_areas_group_id = { $in: had.map(({ _id }) => _id) }
  const grown = FieldCrops.find({ archived: null, parent_id: null, land_areas_group_id }).fetch()
  return grown.some(ofGroup => isOfGroup(crop, ofGroup))
}

export function makeWayOn(
  { size = 0 }: Plot,
  { _id, covered_area = size }: FieldCrop,
  parts: readonly EndedPart[],
): void {
  FieldCrops.update(_id, { $set: { covered_area: round(covered_area - sumOfHectares(parts), 2) } })
  endOnParts(FieldCrops.findOne(_id)!, [], parts)
}
