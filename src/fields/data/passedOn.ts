// What becomes of a field's crops, groups and strips when parts or a larger field take its place. Only the server
// divides land, so the geometry that this brings along stays out of the browser.
import type { MultiPolygon, Polygon } from 'geojson'
import { oturf } from '../../core/data/geometry/index.ts'
import { FieldBuffers } from './buffers.ts'
import { type FieldCrop, FieldCrops } from './cropRecords.ts'
import { countsFrom } from './cropReports.ts'
import { type FieldsGroup, FieldsGroups, withOutlines } from './fieldsGroups.ts'
import { type Division, hangsOnField, type Merger, onMerged, onParts, type Plot } from './hangsOnField.ts'

/** A new crop like this one, with the crops that it is a mixture of. */
function growToo({ _id, ...same }: FieldCrop, changes: Partial<FieldCrop>): void {
  const parent_id = FieldCrops.insert({ ...same, ...changes, created: new Date() })
  for (const { _id: _, ...part } of FieldCrops.find({ parent_id: _id }).fetch())
    FieldCrops.insert({ ...part, ...changes, covered_area: part.covered_area, parent_id, created: new Date() })
}

const isDone = ({ valid_to }: FieldCrop, at: Date) => !!valid_to && valid_to <= at
/** What was only planned has never been on the old land. */
const leave = (crop: FieldCrop, at: Date) =>
  FieldCrops.update(
    { $or: [{ _id: crop._id }, { parent_id: crop._id }] },
    { $set: crop.valid_from < at ? { valid_to: at, passed_on: true } : { archived: at } },
    { multi: true },
  )

/** From when it grows on the new land. Passed on in autumn, this year's crop would count as one sown for the next. */
const onNewLand = (crop: FieldCrop, at: Date) =>
  crop.valid_from >= at
    ? { valid_from: crop.valid_from }
    : { valid_from: at, show_first_year_in_report: countsFrom(crop) <= at }

hangsOnField({
  collection: FieldCrops,
  by: 'land_area_id',
  divided(crop, division) {
    const { at, field } = division
    if (crop.parent_id || isDone(crop, at)) return
    const since = onNewLand(crop, at)
    const whole = { land_area_id: field._id, covered_area: crop.covered_area }
    for (const part of onParts([whole], division)) growToo(crop, { ...part, ...since })
    leave(crop, at)
  },
  merged(crop, { fields, made, at }) {
    if (crop.parent_id || isDone(crop, at)) return
    const hectares = crop.covered_area ?? fields.find(field => field._id === crop.land_area_id)?.size
    const since = onNewLand(crop, at)
    const { valid_from } = since
    const same = { land_area_id: made._id, crop_id: crop.crop_id, valid_from, archived: null, parent_id: null }
    const grown = FieldCrops.findOne(same)
    if (grown) FieldCrops.update(grown._id, { $inc: { covered_area: hectares ?? 0 } })
    else growToo(crop, { land_area_id: made._id, ...since, covered_area: hectares })
    leave(crop, at)
  },
})

/**
 * A group has one list of fields for all times. New land in it would take the seasons of the old with it, so that keeps
 * what grew there by the group as crops of its own.
 */
function keepSeasons(group: { _id: string; land_areas: Member[] }, fields: readonly Plot[], at: Date): void {
  const crops = FieldCrops.find({ land_areas_group_id: group._id, archived: null, valid_from: { $lt: at } }).fetch()
  for (const { land_area_id, covered_area } of group.land_areas)
    if (fields.some(({ _id }) => _id === land_area_id))
      for (const crop of crops.filter(({ parent_id }) => !parent_id)) {
        const ended = !isDone(crop, at) && { valid_to: at, passed_on: true }
        growToo(crop, { land_areas_group_id: undefined, land_area_id, covered_area, ...ended })
      }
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
  const then = { until: at, land_areas: bare(after[0]?.land_areas ?? group.land_areas) }
  const members = changed(group.land_areas)
  FieldsGroups.update(group._id, {
    $set: {
      land_areas: withOutlines(members),
      covered_area: FieldsGroups.getGroupCoverage(members),
      former: [...before, then, ...after.map(each => ({ ...each, land_areas: bare(changed(each.land_areas)) }))],
    },
  })
}

hangsOnField({
  collection: FieldsGroups,
  by: 'land_areas.land_area_id',
  divided(group, division) {
    keepSeasons(group, [division.field], division.at)
    setMembers(group, division.at, members => onParts(members, division))
  },
  merged(group, merger) {
    keepSeasons(group, merger.fields, merger.at)
    setMembers(group, merger.at, members => onMerged(members, merger))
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

hangsOnField({
  collection: FieldBuffers,
  by: 'field_id',
  divided: (strip, { parts }: Division) => parts.forEach(part => layOn(strip, part)),
  merged: (strip, { made }: Merger) => layOn(strip, made),
})
