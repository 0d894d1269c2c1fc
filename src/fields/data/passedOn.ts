// What becomes of a field's crops, groups and strips when parts or a larger field take its place. Only the server
// divides land, so the geometry that this brings along stays out of the browser.
import type { MultiPolygon, Polygon } from 'geojson'
import { type Day, dayOf, localInstant } from '../../core/data/dates.ts'
import { oturf } from '../../core/data/geometry/index.ts'
import { owned } from '../../platform/data.ts'
import { type Harvest, harvestsOf, isGrassland, yearIn } from '../../reports/data/harvests.ts'
import { FieldBuffers } from './buffers.ts'
import { type FieldCrop, FieldCrops } from './cropRecords.ts'
import { countsFrom, harvestYear } from './cropReports.ts'
import { type Field, Fields } from './fieldRecords.ts'
import { type FieldsGroup, FieldsGroups, membersOn, withOutlines } from './fieldsGroups.ts'
import { type Division, hangsOnField, type Merger, onMerged, onParts, type Plot } from './hangsOnField.ts'

/** A new crop like this one, with the crops that it is a mixture of. */
function growToo({ _id, ...same }: FieldCrop, changes: Partial<FieldCrop>): void {
  const parent_id = FieldCrops.insert({ ...same, ...changes, created: new Date() })
  for (const { _id: _, ...part } of FieldCrops.find({ parent_id: _id }).fetch())
    FieldCrops.insert({ ...part, ...changes, covered_area: part.covered_area, parent_id, created: new Date() })
}

const isDone = ({ valid_to }: FieldCrop, at: Date) => !!valid_to && valid_to <= at
const withParts = ({ _id }: FieldCrop) => ({ $or: [{ _id }, { parent_id: _id }] })

/**
 * What the old land keeps of a crop that goes on. What was only planned has never been there. A crop of one summer still
 * counts in that, though its day of harvest is no longer known here.
 */
const left = (crop: FieldCrop, at: Date): Partial<FieldCrop> =>
  crop.valid_from < at
    ? { valid_to: at, passed_on: true, show_first_year_in_report: countsFrom(crop) <= crop.valid_from }
    : { archived: at }
const leave = (crop: FieldCrop, at: Date) =>
  FieldCrops.update(withParts(crop), { $set: left(crop, at) }, { multi: true })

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
    const there = { land_area_id: made._id, crop_id: crop.crop_id, archived: null, parent_id: null }
    const year = harvestYear({ ...crop, ...since }, at)
    const grown = FieldCrops.find(there)
      .fetch()
      .find(other => harvestYear(other, at) === year)
    if (grown) growTogether(grown, { ...crop, ...since }, hectares)
    else growToo(crop, { land_area_id: made._id, ...since, covered_area: hectares })
    leave(crop, at)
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

/** The crop of a group as it was on one field: in the harvests in which that belonged to the group. */
export function grownByGroup(
  crop: Readonly<FieldCrop>,
  group: Readonly<FieldsGroup>,
  field: Readonly<Field>,
  until: Day,
): FieldCrop | undefined {
  const end = crop.valid_to ? dayOf(crop.valid_to) : undefined
  const all = harvestsOf({ sown: dayOf(crop.valid_from), end, isGrassland: isGrassland(field) }, until)
  const had = all.flatMap(harvest => {
    // a field that took another's place since the crop was entered has left it what was harvested before
    if (crop.created < field.created && harvest.to < dayOf(field.valid_from)) return []
    const day = dayOfGroup(crop, harvest, field)
    const isGivenUp = !!group.archived && group.archived <= day
    const member = !isGivenUp && membersOn(group, day).find(each => each.land_area_id === field._id)
    return member ? [{ harvest, member }] : []
  })
  const [first, last] = [had[0], had.at(-1)]
  if (!first || !last) return undefined
  return {
    ...crop,
    covered_area: last.member.covered_area,
    ...(first.harvest !== all[0] && { valid_from: localInstant(first.harvest.from) }),
    ...(last.harvest !== all.at(-1) && { valid_to: localInstant(last.harvest.to, '23:59:59.999') }),
  }
}

/**
 * Whoever changes a group in autumn means the next season. A crop that is entered later is for the group as it is then, and a
 * field that took the place of another belongs to it from its beginning.
 */
function dayOfGroup({ valid_from, created }: Readonly<FieldCrop>, { to }: Harvest, field: Readonly<Field>): Date {
  const autumn = `${yearIn(to)}-09-01`
  const days = [localInstant(to < autumn ? to : autumn), valid_from, created, field.valid_from]
  return new Date(Math.max(...days.map(day => day?.getTime() ?? 0)))
}

/**
 * A group has one list of fields for all times. New land in it would take the seasons of the old with it, so that keeps
 * what grew there by the group as crops of its own.
 */
function keepSeasons(group: FieldsGroup, fields: readonly Plot[], at: Date): void {
  const crops = FieldCrops.find({ land_areas_group_id: group._id, archived: null, parent_id: null }).fetch()
  for (const field of Fields.find(owned(fields.map(({ _id }) => _id))).fetch())
    for (const crop of crops) {
      const grown = grownByGroup(crop, group, field, dayOf(at))
      if (!grown) continue
      const { valid_from, valid_to, covered_area } = grown
      const own = { land_areas_group_id: undefined, land_area_id: field._id, covered_area, valid_from, valid_to }
      growToo(crop, { ...own, ...(!isDone(grown, at) && left(grown, at)) })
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
